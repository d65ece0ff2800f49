/*
 * Builds three kinds of landmark from plan outlines: towers on a podium, exhibition halls and
 * station halls. Each builder derives heights from the ground level and adds its parts to the
 * caller's `shapes`, sorted by material; finishing `shapes` is left to the caller. The station
 * hall also collects its lower glass walls separately and finishes those itself. Its roof height
 * is a function of the plan position, which the columns and the roof sheets share, so that they
 * meet.
 */
import type { BufferGeometry, Group } from 'three';
import { TessellateModifier } from 'three/addons/modifiers/TessellateModifier.js';
import { boundsCentre, distance, edgesOf, lerpPlanPoint, type Polyline, scaleAbout } from '../../../core/plan';
import type { GroundHeight } from '../../contracts/scene-model';
import { createMergedShapes, type MergedShapes } from '../geometry/merged-shapes';
import { buildPolygonGeometry } from '../geometry/surface-geometry';
import type { ContextFeature } from './context-landmarks';
import type { LandmarkMaterials } from './landmark-materials';

const STOREY_M = 3.8;
const PODIUM_M = 6;
const TOWERS = {
  'station-hotel': { scale: 0.93, finSpacingM: 3.2, finWidthM: 0.48, finMaterial: 'stone' },
  'station-office': { scale: 0.96, finSpacingM: 5.4, finWidthM: 0.29, finMaterial: 'silver' },
} as const;

/** Builds a glass tower on a podium, with floor slabs and vertical fins. */
export function buildStationTower(
  shapes: MergedShapes,
  materials: LandmarkMaterials,
  feature: ContextFeature,
  ground: number,
): void {
  const { points, levels = 1 } = feature;
  // The cast hides unknown kinds from the compiler: a `kind` that is not a key of `TOWERS` makes
  // this destructuring throw.
  const { scale, finSpacingM, finWidthM, finMaterial } = TOWERS[feature.kind as keyof typeof TOWERS];
  const { glass, silver } = materials;
  const middle = boundsCentre(points);
  const tower = scaleAbout(points, middle, scale);
  // The podium is not part of this height. With 10 levels on ground 0, the tower runs from 6 m to
  // 44 m.
  const towerHeight = levels * STOREY_M;
  const towerBottom = ground + PODIUM_M;
  shapes.slab(points, ground, towerBottom, glass);
  shapes.slab(tower, towerBottom, towerBottom + towerHeight, glass);
  const floorSlab = scaleAbout(tower, middle, 1.013);
  // `<=` adds one slab more than there are levels. The last one closes the top and is thicker,
  // 0.85 m instead of 0.36 m.
  for (let level = 0; level <= levels; level += 1) {
    const bottom = towerBottom + STOREY_M * level - 0.22;
    shapes.slab(floorSlab, bottom, bottom + (level === levels ? 0.85 : 0.36), silver);
  }
  for (const [from, to] of edgesOf(tower)) {
    // Rounding up keeps the gaps at or below `finSpacingM`: an edge of 10 m at 3.2 m gets 4 fins,
    // 2.5 m apart. The share `i / finCount` never reaches 1, since the next edge places the fin at
    // the shared corner.
    const finCount = Math.ceil(distance(from, to) / finSpacingM);
    for (let i = 0; i < finCount; i += 1) {
      const [x, z] = lerpPlanPoint(from, to, i / finCount);
      shapes.box(finWidthM, towerHeight, 0.38, x, towerBottom + towerHeight / 2, z, materials[finMaterial]);
    }
  }
}

const EXHIBITIONS = {
  gallery: { windowHeightM: 2.3, sillShare: 0.61, roofTopScale: 0.7, roof: 'green' },
  museum: { windowHeightM: 3.2, sillShare: 0.24, roofTopScale: 0.44, roof: 'redTile' },
} as const;

/** Builds a pale hall with a band of windows and a hipped roof. */
export function buildExhibitionHall(
  shapes: MergedShapes,
  materials: LandmarkMaterials,
  feature: ContextFeature,
  ground: number,
): void {
  const { points, height = 10 } = feature;
  const { windowHeightM, sillShare, roofTopScale, roof } = EXHIBITIONS[feature.kind as keyof typeof EXHIBITIONS];
  const middle = boundsCentre(points);
  // A gallery 10 m high has its windows from 6.1 m to 8.4 m above the ground, a museum of that
  // height from 2.4 m to 5.6 m.
  const sillY = ground + sillShare * height;
  shapes.slab(points, ground, ground + height - 0.16, materials.exhibitWall);
  // Slightly larger than the walls, so the glass lies in front of them instead of inside.
  shapes.slab(scaleAbout(points, middle, 1.012), sillY, sillY + windowHeightM, materials.glass);

  const eaves = scaleAbout(points, middle, 1.03);
  const roofTop = scaleAbout(points, middle, roofTopScale);
  const eavesY = ground + height;
  const topY = eavesY + 3.4;
  eaves.forEach(([x, z], corner) => {
    const next = (corner + 1) % eaves.length;
    // Both outlines are scaled from `points`, so equal indexes are the same corner, and each quad
    // joins an eaves edge to the matching edge of the roof top.
    const [[nextX, nextZ], [topX, topZ], [nextTopX, nextTopZ]] = [eaves[next]!, roofTop[corner]!, roofTop[next]!];
    shapes.quad(
      [x, eavesY, z],
      [nextX, eavesY, nextZ],
      [nextTopX, topY, nextTopZ],
      [topX, topY, topZ],
      materials[roof],
    );
  });
  // The sloping sides leave a hole in the middle, which this flat surface closes.
  shapes.surface(roofTop, topY, materials[roof]);
}

const PLATFORM_M = 6.4;
const WALL_M = 0.23;
const COLUMN = { everyM: 9, sizeM: 0.68, nearPortalM: 0.55 };
/** Maximum edge length of the roof's triangles, so that they follow the arch. */
const ROOF_STEP_M = 5;
/**
 * Indexes into `strips`, both inclusive.
 */
const GLASS_STRIPS = { first: 6, last: 8 };
/** The roof arches across the tracks and is tilted. Its edges lie `edgeBelowTop` below the hall's `height`. */
const STATION_ROOF_M = { archRise: 5, tilt: 1.8, edgeBelowTop: 6 };
type RoofHeight = (x: number, z: number) => number;

/** Builds a station hall with an arched roof. At platform level it is open where tracks pass through. */
export function buildStationHall(
  shapes: MergedShapes,
  group: Group,
  materials: LandmarkMaterials,
  feature: ContextFeature,
  heightAt: GroundHeight,
): void {
  const { points, crossAxis: angleAcross = 0, portals = [], strips = [] } = feature;
  const isHighSpeed = feature.kind === 'hsr-hall';
  const height = isHighSpeed ? 30.15 : 24;
  const [middleX, middleZ] = boundsCentre(points);
  const ground = heightAt(middleX, middleZ);
  const platform = ground + PLATFORM_M;

  const getDistanceAcross = (x: number, z: number) =>
    (x - middleX) * Math.cos(angleAcross) + (z - middleZ) * Math.sin(angleAcross);
  const distancesAcross = points.map(([x, z]) => getDistanceAcross(x, z));
  const firstEdgeM = Math.min(...distancesAcross);
  // If the outline has no extent across the tracks, the width would be 0 and the shares below
  // would be NaN; 1 prevents that.
  const stationWidthM = Math.max(...distancesAcross) - firstEdgeM || 1;
  const getShareOfWidth = (x: number, z: number) => (getDistanceAcross(x, z) - firstEdgeM) / stationWidthM;
  const higherSide = isHighSpeed ? 1 : -1;
  // For a hall of 24 m on ground 0 that is not high-speed, the roof is at 18.9 m at share 0, 23 m
  // in the middle and 17.1 m at share 1. The high-speed hall tilts the other way.
  const roofAt: RoofHeight = (x, z) => {
    const share = getShareOfWidth(x, z);
    const arch = STATION_ROOF_M.archRise * Math.sin(Math.PI * share);
    const tilt = STATION_ROOF_M.tilt * (share - 0.5) * higherSide;
    return ground + height - STATION_ROOF_M.edgeBelowTop + arch + tilt;
  };
  // Uses the lowest of the given places and the hall's own ground, less 0.15 m, so that no gap
  // opens under a wall or column where the terrain falls away.
  const footAt = (...places: Polyline) => Math.min(ground, ...places.map(([x, z]) => heightAt(x, z))) - 0.15;

  // The top is 7 m below `height` above the ground, because the platform's 6.4 m is part of the
  // 13.4 m. It matches the minimum column top below.
  shapes.slab(points, platform, platform + height - 13.4, materials.glass);
  // A separate collection, so that shadows can be turned off for these panels alone.
  const panels = createMergedShapes(group);
  edgesOf(points).forEach(([from, to], side) => {
    const length = distance(from, to);
    // A portal names its edge by index, so `edgesOf` must keep the order of `points`. Start and
    // end are shares of that edge. `findWallSections` needs them sorted by start.
    const openings = portals
      .filter(([edge]) => edge === side)
      .map(([, start, end]) => ({ start, end }))
      .sort((a, b) => a.start - b.start);
    // A positive turn about the y axis takes +x towards -z, hence the swapped order of the z
    // values.
    const turn = Math.atan2(from[1] - to[1], to[0] - from[0]);
    for (const { start, end } of findWallSections(openings)) {
      const width = (end - start) * length;
      // Also drops sections of zero or negative width, which come from portals at a corner or
      // overlapping portals.
      if (width < 0.05) continue;
      const foot = footAt(lerpPlanPoint(from, to, start), lerpPlanPoint(from, to, end));
      const [x, z] = lerpPlanPoint(from, to, (start + end) / 2);
      panels.box(width, platform - foot, WALL_M, x, (platform + foot) / 2, z, materials.glass, turn);
    }

    const columns = Math.ceil(length / COLUMN.everyM);
    const margin = COLUMN.nearPortalM / length;
    for (let i = 0; i < columns; i += 1) {
      const share = i / columns;
      const [x, z] = lerpPlanPoint(from, to, share);
      // Columns in a portal, or within 0.55 m of one, start at platform level and leave the tracks
      // below free. The others reach the terrain.
      const isOpen = openings.some(({ start, end }) => share > start - margin && share < end + margin);
      const foot = isOpen ? platform : footAt([x, z]);
      const top = Math.max(ground + height - 7, roofAt(x, z));
      shapes.box(COLUMN.sizeM, top - foot, COLUMN.sizeM, x, (top + foot) / 2, z, materials.silver);
    }
  });
  for (const facade of panels.finish()) {
    facade.name = 'Platform-level facade';
    facade.castShadow = false;
  }

  strips.forEach((strip, index) => {
    shapes.add(createRoofSheet(strip, roofAt), materials.silver);
    if (isHighSpeed || index < GLASS_STRIPS.first || index > GLASS_STRIPS.last) return;
    // Three waves across the width, 0.5 m to 2.5 m above the silver roof, so the glass never cuts
    // through it.
    const wavyRoofAt: RoofHeight = (x, z) => roofAt(x, z) + 1.5 + Math.cos((getShareOfWidth(x, z) - 0.5) * 6 * Math.PI);
    shapes.add(createRoofSheet(strip, wavyRoofAt), materials.glass);
  });
}

type Stretch = { start: number; end: number };

/** Returns the sections of a wall between its openings, as shares of the wall's length. */
function findWallSections(openings: readonly Stretch[]): Stretch[] {
  // Openings at 0.2–0.4 and 0.6–0.7 give the sections 0–0.2, 0.4–0.6 and 0.7–1. Without openings
  // the result is the whole wall, 0–1.
  const sections: Stretch[] = [];
  let lastOpeningEnd = 0;
  for (const { start, end } of openings) {
    sections.push({ start: lastOpeningEnd, end: start });
    // An opening may end inside an earlier, longer one; the maximum keeps the wall from starting
    // again too early.
    lastOpeningEnd = Math.max(lastOpeningEnd, end);
  }
  return [...sections, { start: lastOpeningEnd, end: 1 }];
}

function createRoofSheet(outline: Polyline, roofAt: RoofHeight): BufferGeometry {
  // The flat outline must be divided before it is raised: only vertices can move, so large
  // triangles would cut straight through the arch. The second argument limits the number of
  // passes.
  const sheet = new TessellateModifier(ROOF_STEP_M, 12).modify(buildPolygonGeometry([[outline]], 0));
  const position = sheet.getAttribute('position');
  for (let vertex = 0; vertex < position.count; vertex += 1) {
    position.setY(vertex, roofAt(position.getX(vertex), position.getZ(vertex)));
  }
  // Needed after the move, because the flat sheet's normals ignore the slope of the arch.
  sheet.computeVertexNormals();
  return sheet;
}
