/*
 * Builds an enclosed walkway as a tube along the polyline `linkPoints`, taking the floor's height
 * at each point from the entry of `linkHeights` with the same index. Floor and roof come from one
 * slab routine with different offsets, and each side wall is a solid threaded through one
 * cross-section per point. Piers, ribs and windows follow segment by segment, with heights
 * interpolated between a segment's ends. Since points and heights are paired by index throughout,
 * both arrays must stay equally long and in the same order.
 */
import { type BufferGeometry, type Group, type Material, MathUtils, type Object3D } from 'three';
import { distance, offsetPolyline, type PlanPoint, planLinesOfSegments, segmentsOf } from '../../../core/plan';
import type { Point } from '../../../scene/blocks/geometry/merged-shapes';
import { addGroup, BOTH_SIDES } from '../../../scene/blocks/geometry/scene-objects';
import { buildSlabUnderRibbon } from '../../../scene/blocks/geometry/slab';
import { buildRibbonGeometry } from '../../../scene/blocks/geometry/surface-geometry';
import { createBeamBatch } from '../kit/instances';
import { addBox, addSolid, quadCorners, triangleGeometry } from '../kit/meshes';
import { evenlySpacedWithMaxGap, type Quad } from '../kit/profiles';
import { findPierPosition } from '../landside/footings';
import { kaohsiungLandsideLayout } from '../landside/layout-table';
import type { KaohsiungMaterials } from '../materials';
import { domesticGlass, doubleSidedCopy } from './materials';

// Metres. Heights are measured from the walkway's floor, those of piers and footings from the ground.
const FLOOR = { width: 4.6, top: 0, thickness: 0.35 };
/**
 * The underside lies at 3.1 − 0.16 = 2.94, so the walls, which reach 3.02, end inside the roof
 * slab and leave no slit.
 */
const ROOF = { width: 4.9, top: 3.1, thickness: 0.16 };
const OVERHANG_M = 0.3;
/**
 * The outer width equals that of the floor, which puts the wall's outer face flush with the
 * floor's edge. The wall is (4.6 − 4.35) / 2 = 0.125 thick.
 */
const WALL = { outerWidth: 4.6, innerWidth: 4.35, foot: 0.02, head: 3.02 };
/**
 * A pier's foot at 0.07 is below the footing's head at 0.22, so the two overlap.
 */
const PIER = { spacing: 14, minDistance: 4, foot: 0.07, section: 0.7 };
const FOOTING = { foot: 0.02, head: 0.22, section: 1.3 };
const RIB = { halfWidth: 2.4, y: 3.12, section: 0.1 };
/**
 * With a depth of 0.08, a window centred at 2.34 reaches from 2.30 to 2.38 and so sits on the
 * wall's outer face at 4.6 / 2 = 2.3.
 */
const WINDOW = { minWallLength: 10, size: [1.4, 0.75, 0.08], across: 2.34, y: 2.1 } as const;

const { linkPoints, linkHeights } = kaohsiungLandsideLayout;

/** Builds the enclosed walkway on piers that leads from the domestic terminal up to the international one. */
export function buildCoveredLink(parent: Object3D, materials: KaohsiungMaterials): Group {
  const group = addGroup(parent, 'domestic-international-covered-link', {
    accuracy:
      'Enclosed elevated tube beside the source ramp, matching its estimated floor profile; columns and section are photo-based estimates',
  });
  addSlab(group, 'interterminal-link-floor', FLOOR, materials.concrete);
  addSlab(group, 'interterminal-link-opaque-roof', ROOF, materials.roof);
  // Both sides list their corners in the same order although they mirror each other, and both end
  // caps share one order too. Some faces therefore wind the other way, and a single-sided material
  // would hide them.
  const wall = doubleSidedCopy(materials.building);
  for (const side of BOTH_SIDES) addSolid(group, 'interterminal-link-enclosed-side', buildSideWall(side), wall);
  addSupportsAndWindows(group, materials);
  return group;
}

function addSlab(group: Object3D, name: string, slab: typeof FLOOR, material: Material): void {
  const segments = planLinesOfSegments(linkPoints);
  const last = segments.at(-1)!;
  const extendedLine = [segments[0].toWorld(-OVERHANG_M), ...linkPoints, last.toWorld(last.length + OVERHANG_M)];
  // The line gains one point at each end, so the heights must gain one as well, or every height
  // would move to the wrong point. Repeating the end values keeps the overhangs level.
  const floorHeights = [linkHeights[0], ...linkHeights, linkHeights.at(-1)!];
  const slabTops = floorHeights.map((floor) => floor + slab.top);
  const ribbon = buildRibbonGeometry(extendedLine, slab.width, slabTops);
  addSolid(group, name, buildSlabUnderRibbon(ribbon, 0, slab.thickness), material);
  ribbon.dispose();
}

/**
 * Returns a side wall of the walkway: with `side` 1 the one to the right of its direction, with −1 the one to the left.
 */
function buildSideWall(side: -1 | 1): BufferGeometry {
  const outerLine = offsetPolyline(linkPoints, (side * WALL.outerWidth) / 2);
  const innerLine = offsetPolyline(linkPoints, (side * WALL.innerWidth) / 2);
  // Relies on `offsetPolyline` returning one point per input point. The corners go round the
  // section's edge, as `buildSolidThrough` joins each corner to the one after it.
  const crossSections = linkHeights.map((floor, i) => {
    const [[outerX, outerZ], [innerX, innerZ]] = [outerLine[i], innerLine[i]];
    const [foot, head] = [floor + WALL.foot, floor + WALL.head];
    return [
      [outerX, foot, outerZ],
      [outerX, head, outerZ],
      [innerX, head, innerZ],
      [innerX, foot, innerZ],
    ] satisfies Quad;
  });
  return buildSolidThrough(crossSections);
}

/** Returns a solid whose sides connect the corners of each cross-section to the same corners of the next one. */
function buildSolidThrough(crossSections: readonly Quad[]): BufferGeometry {
  const sides = segmentsOf(crossSections).flatMap(([section, nextSection]) =>
    section.flatMap((corner, i) => {
      // Wraps from the last corner to the first, which closes the tube: four quads for each pair
      // of neighbouring sections.
      const next = (i + 1) % section.length;
      return quadCorners(corner, nextSection[i], nextSection[next], section[next]);
    }),
  );
  const [firstEnd, lastEnd] = [crossSections[0], crossSections.at(-1)!];
  return triangleGeometry([...sides, ...quadCorners(...firstEnd), ...quadCorners(...lastEnd)]);
}

function addSupportsAndWindows(group: Object3D, materials: KaohsiungMaterials): void {
  const piers = createBeamBatch(group, materials.concrete);
  const ribs = createBeamBatch(group, materials.building);
  const pierPositions: PlanPoint[] = [];
  planLinesOfSegments(linkPoints).forEach(({ length, yaw, toWorld }, i) => {
    const floorAt = (along: number) => MathUtils.lerp(linkHeights[i], linkHeights[i + 1], along / length);
    function linkPoint(along: number, across: number, y: number): Point {
      const [x, z] = toWorld(along, across);
      return [x, y, z];
    }
    // The rib is added before a pier is sought, so it stays even where the pier is left out.
    for (const ribAlong of evenlySpacedWithMaxGap(0, length, PIER.spacing)) {
      const ribY = floorAt(ribAlong) + RIB.y;
      ribs.beam(linkPoint(ribAlong, -RIB.halfWidth, ribY), linkPoint(ribAlong, RIB.halfWidth, ribY), RIB.section);
      // The rib's place is only the wish. The pier may stand elsewhere on this segment, or nowhere
      // if the result is undefined.
      const along = findPierPosition(ribAlong, [0, length], FOOTING.section, (pierAlong) => [toWorld(pierAlong)]);
      if (along === undefined) continue;
      const position = toWorld(along);
      // The list spans all segments. Where two segments meet, both can propose the same point, and
      // the distance of 0 drops the second pier.
      if (pierPositions.some((otherPier) => distance(otherPier, position) < PIER.minDistance)) continue;
      pierPositions.push(position);
      // The pier ends at the underside of the floor slab, 0.35 below the floor at its own position
      // rather than at the rib's.
      piers.beam(linkPoint(along, 0, PIER.foot), linkPoint(along, 0, floorAt(along) - FLOOR.thickness), PIER.section);
      piers.beam(linkPoint(along, 0, FOOTING.foot), linkPoint(along, 0, FOOTING.head), FOOTING.section);
    }
    // Leaves only this segment's callback; later segments are still built. A segment of exactly 10
    // m gets no windows.
    if (length <= WINDOW.minWallLength) return;
    for (const sign of BOTH_SIDES) {
      const centre = linkPoint(length / 2, sign * WINDOW.across, floorAt(length / 2) + WINDOW.y);
      addBox(group, 'interterminal-link-small-window', WINDOW.size, centre, yaw, domesticGlass(materials));
    }
  });
  piers.finish('interterminal-link-piers');
  ribs.finish('interterminal-link-roof-ribs');
}
