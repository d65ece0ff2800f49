/*
 * Builds the pieces at both ends of the domestic terminal: a triangular roof that tapers towards
 * the international terminal, and a wing under an arched roof at the far end. Both sample a sine
 * curve into sections and join neighbouring sections with quads. Faces are gathered in one sheet
 * per material, and each sheet is finished after its last face. The divisions rely on limits set
 * by the appearance checks, such as a bay count above zero.
 */
import { Group } from 'three';
import { evenlySpaced, lerpPlanPoint, type PlanPoint, segmentsOf } from '../../../core/plan';
import type { Point } from '../../../scene/blocks/geometry/merged-shapes';
import { atHeight, createSheet, lowerPoint, type Sheet } from '../sheets';
import type { ComplexRecord, DomesticRecord, TerminalParameters } from './appearance';
import { DOMESTIC_BASE_M, type DomesticMaterials } from './domestic-roof';

const SECTIONS = 16;
const SLAB_M = 0.18;
const PANE = { widthM: 3.2, frameM: 0.07 };

/**
 * Adds the short piece of roof beyond the domestic terminal's four full bays. It covers the low flat roof between the
 * terminals, as far as the corner of the international terminal's roof.
 */
export function addShortRoof(
  group: Group,
  { points: [farCorner, apronCorner, roadCorner], height, roof_study: { bays, eave_height_m: eave } }: DomesticRecord,
  parameters: TerminalParameters,
  materials: DomesticMaterials,
): void {
  const apex: PlanPoint = [parameters.roof_start_road_m, parameters.roof_plan_width_m / 2];
  const bayLength = (apronCorner[0] - farCorner[0]) / bays;
  // Measures how far the apex reaches into a fifth bay. With bays of 40 m, a road corner at -130
  // and an apex at -100, the share is 0.75.
  const shareOfBay = (apex[0] - roadCorner[0]) / bayLength;
  // The negated form also rejects NaN, which a test for values outside the range would let
  // through.
  if (!(shareOfBay > 0 && shareOfBay < 1)) throw new Error('Short domestic roof must be a partial bay');
  const sections = evenlySpaced(0, 1, SECTIONS).map((t) => {
    // Follows the first quarter of a sine wave only as far as the share allows: at 0.75 the apex
    // reaches about 92% of the rise from eave to ridge.
    const y = DOMESTIC_BASE_M + eave + (height - eave) * Math.sin((Math.PI / 2) * shareOfBay * t);
    return {
      roadEdge: atHeight(lerpPlanPoint(roadCorner, apex, t), y),
      deckEdge: atHeight(lerpPlanPoint(apronCorner, apex, t), y),
    };
  });

  const roof = createSheet(group, 'Estimated domestic short fifth roof', materials.roof);
  const walls = createSheet(group, 'Estimated domestic short roof walls', materials.wall);
  const underside = (point: Point) => lowerPoint(point, SLAB_M);
  const addFascia = (from: Point, to: Point) => roof.quad(underside(from), from, to, underside(to));
  for (const [near, far] of segmentsOf(sections)) {
    roof.quad(near.roadEdge, far.roadEdge, far.deckEdge, near.deckEdge);
    // Runs the opposite way round from the quad above, so that this face points down.
    roof.quad(underside(near.deckEdge), underside(far.deckEdge), underside(far.roadEdge), underside(near.roadEdge));
    // The two edges are walked in opposite directions, which keeps the winding consistent around
    // the triangle.
    for (const [from, to] of [
      [far.roadEdge, near.roadEdge],
      [near.deckEdge, far.deckEdge],
    ]) {
      addFascia(from, to);
      walls.addVerticalFace(underside(from), underside(to), parameters.rear_deck_height_m);
    }
  }
  // Closes the slab at its wide end, without a wall below. The apex needs no such face, because
  // both edges meet there.
  addFascia(sections[0].roadEdge, sections[0].deckEdge);
  roof.finish();
  walls.finish();
  group.userData.shortRoof = {
    estimated: true,
    triangle: [roadCorner, apronCorner, apex],
    phase: shareOfBay,
    exposedFlatTriangle: [apronCorner, [parameters.roof_start_apron_m, -parameters.roof_plan_width_m / 2], apex],
  };
}

/** Adds the low, narrow wing with a barrel roof at the far end of the terminal. It is open towards the terminal. */
export function addEndExtension(parent: Group, complex: ComplexRecord, materials: DomesticMaterials): void {
  const {
    north_x_m: outerX,
    apron_z_m: apronZ,
    road_z_m: roadZ,
    eave_height_m: eave,
    ...end
  } = complex.domestic_extension;
  const [[apronX, apronCornerZ], , , [roadX, roadCornerZ]] = complex.domestic.points;
  /** Returns the point at this z where the extension meets the terminal's end wall, which runs obliquely. */
  const innerPoint = (z: number): PlanPoint => [
    apronX + ((z - apronCornerZ) * (roadX - apronX)) / (roadCornerZ - apronCornerZ),
    z,
  ];
  const group = new Group();
  group.name = 'Estimated narrow domestic end extension';
  parent.add(group);
  const [roof, wall, glazing] = (['roof', 'wall', 'glazing'] as const).map((key) =>
    createSheet(group, `Domestic end extension ${key}`, materials[key]),
  );

  // The sine is 0 at both ends, so the arch starts and ends at eave height and peaks in the
  // middle.
  const arch = evenlySpaced(0, 1, SECTIONS).map(
    (t): Point => [outerX, eave + end.roof_rise_m * Math.sin(Math.PI * t), apronZ + (roadZ - apronZ) * t],
  );
  for (const [from, to] of segmentsOf(arch)) {
    // Each inner point keeps the height of its outer one, so the roof is level along x although
    // the end wall cuts it obliquely.
    roof.quad(from, to, atHeight(innerPoint(to[2]), to[1]), atHeight(innerPoint(from[2]), from[1]));
    wall.addVerticalFace(to, from, 0);
  }
  const sides: [PlanPoint, PlanPoint][] = [
    [[outerX, apronZ], innerPoint(apronZ)],
    [innerPoint(roadZ), [outerX, roadZ]],
  ];
  for (const [from, to] of sides) {
    const addPanel = (sheet: Sheet, start: number, stop: number, foot: number, top: number) =>
      sheet.addVerticalFace(
        atHeight(lerpPlanPoint(from, to, start), top),
        atHeight(lerpPlanPoint(from, to, stop), top),
        foot,
      );
    const { window_bottom_m: sill, window_top_m: lintel } = end;
    const span = Math.abs(to[0] - from[0]);
    // The oblique wall gives the two sides different spans, so the frame's width is converted to a
    // share for each side.
    const frameShare = PANE.frameM / span;
    addPanel(wall, 0, 1, 0, sill);
    addPanel(wall, 0, 1, lintel, eave);
    // A span of 25 m gives 8 panes of about 3.1 m. The minimum of 1 matters for spans under 1.6 m,
    // which would round to no panes and leave a hole.
    for (const [start, stop] of segmentsOf(evenlySpaced(0, 1, Math.max(1, Math.round(span / PANE.widthM))))) {
      addPanel(wall, start, start + frameShare, sill, lintel);
      addPanel(glazing, start + frameShare, stop - frameShare, sill, lintel);
      addPanel(wall, stop - frameShare, stop, sill, lintel);
    }
  }
  for (const sheet of [roof, wall, glazing]) sheet.finish();
}
