/*
 * Draws the outsides of hangars and pillboxes as faces grouped by material. Walls follow the
 * mapped footprint, while a hangar's vault and doors follow the rectangle around it. Feet are set
 * from low ground and upper parts from the highest corner, so a slope lengthens the walls without
 * tilting the building. Small offsets keep layered faces from flickering against each other.
 */
import type { Material } from 'three';
import { edgesOf, type Polyline, rangeInclusive, scaleAbout, segmentsOf, signedArea } from '../../../core/plan';
import type { MergedShapes } from '../../../scene/blocks/geometry/merged-shapes';
import { BOTH_SIDES } from '../../../scene/blocks/geometry/scene-objects';
import type { GroundHeight } from '../../../scene/contracts/scene-model';
import { createRectangleCoordinates } from '../rectangle-frame';
import { addWall, atHeight, type WallBottom } from '../sheets';
import { GROUND_BELOW_M } from '../site';
import type { FacilityRecord } from './data';

export type FacilityMaterials = Record<'roof' | 'wall' | 'dark' | 'seam', Material>;
/** `lowestGround` and `highestGround` are the heights of the terrain below the corners of the footprint. */
export type FacilityPlot = {
  record: FacilityRecord;
  lowestGround: number;
  /**
   * Eaves, doors and roofs are measured from here, so the uphill corner does not bury them.
   */
  highestGround: number;
  heightAt: GroundHeight;
};

// Estimated by eye. `eaveShare` and the positions of the embrasures are shares of the building's height, `halfShare` is
// a share of its width.
const VAULT = { minCoverage: 0.9, eaveShare: 0.75, maxRisePerHeight: 0.25, maxRisePerWidth: 0.18, strips: 12 };
const RIBS = { firstM: 3, spacingM: 6, widthM: 0.1, aboveM: 0.035 };
const DOORS = { halfShare: 0.4, sillM: 0.2, belowEaveM: 0.4, outM: 0.025 };
/**
 * `outM` exceeds that of the doors by 0.03 m, which keeps the strips in front of the door panel.
 */
const DIVISIONS = { minSpacingM: 3, leaves: 12, widthM: 0.08, marginM: 0.02, outM: 0.055 };
const PLINTH = { scale: 1.1, sunkM: 0.15, topM: 0.09 };
const SLAB = { scale: 1.08, thickM: 0.25 };
/**
 * The slight enlargement puts the dark faces just outside the wall: 1 cm for a wall 5 m from the
 * centre.
 */
const EMBRASURE = { scale: 1.002, from: 0.7, to: 0.79 };

/**
 * A record without a coverage counts as 0 and gets a flat roof. One above the limit must also have
 * a four-cornered `rectangle`, because the vault is built on it.
 */
export const isVaulted = ({ kind, rectangle_coverage: coverage = 0 }: FacilityRecord): boolean =>
  kind === 'hangar' && coverage > VAULT.minCoverage;

export function drawHangar(shapes: MergedShapes, plot: FacilityPlot, materials: FacilityMaterials): void {
  const { record, lowestGround, highestGround } = plot;
  const eave = highestGround + record.height * (isVaulted(record) ? VAULT.eaveShare : 1);
  // The drawn ground lies lower than the terrain's height, so walls that began at `lowestGround`
  // would leave a gap at that corner.
  addWalls(shapes, record.points, lowestGround - GROUND_BELOW_M, eave, materials.wall);
  if (isVaulted(record)) addVault(shapes, plot, eave, materials);
  else shapes.surface(record.points, eave, materials.roof);
}

export function drawPillbox(shapes: MergedShapes, plot: FacilityPlot, { roof, wall, dark }: FacilityMaterials): void {
  const { record, lowestGround, highestGround, heightAt } = plot;
  const { points, center, height } = record;
  const top = highestGround + height;
  const scaleFootprint = (factor: number) => scaleAbout(points, center, factor);
  addWalls(shapes, points, lowestGround, top, wall);

  const plinth = scaleFootprint(PLINTH.scale);
  // Each corner follows its own terrain height and goes deeper than the drawn ground. The plinth
  // surrounds the main walls and hides their feet, which are not sunk.
  addWalls(shapes, plinth, ([x, z]) => heightAt(x, z) - PLINTH.sunkM, highestGround + PLINTH.topM, wall);
  shapes.surface(plinth, highestGround + PLINTH.topM, wall);

  shapes.slab(scaleFootprint(SLAB.scale), top - SLAB.thickM, top, roof);

  // For a height of 3 m the opening runs from 2.1 to 2.37 m, below the slab's underside at 2.75 m.
  // Under about 1.2 m of height the two would overlap.
  const [sill, lintel] = [highestGround + EMBRASURE.from * height, highestGround + EMBRASURE.to * height];
  // Scaling by a positive factor keeps the direction of the ring, so this also holds for the
  // enlarged outline.
  const isClockwise = signedArea(points) > 0;
  edgesOf(scaleFootprint(EMBRASURE.scale)).forEach((edge, i) => {
    const hasEmbrasure = i % 2 === 0; // every second wall
    if (hasEmbrasure) addWall(shapes, edge, isClockwise, sill, lintel, dark);
  });
}

function addWalls(shapes: MergedShapes, ring: Polyline, bottom: WallBottom, top: number, material: Material): void {
  const isClockwise = signedArea(ring) > 0;
  for (const edge of edgesOf(ring)) addWall(shapes, edge, isClockwise, bottom, top, material);
}

/** Adds a barrel roof with ribs over the hangar's rectangle, and closed doors in both gables. */
function addVault(
  { quad }: MergedShapes,
  { record: { rectangle = [], door_side, height }, highestGround }: FacilityPlot,
  eave: number,
  { roof, dark, seam }: FacilityMaterials,
): void {
  // `along` runs from gable to gable. If side 0 is 50 m long, its neighbour 30 m, and `door_side`
  // is 0, the length is 30 and the width 50, so the ridge spans the short way.
  const { length, width, pointAt: planPointAt } = createRectangleCoordinates(rectangle, door_side);
  const pointAt = (along: number, across: number, y: number) => atHeight(planPointAt(along, across), y);
  // With a height of 8 m and a width of 30 m, the rise is the smaller of 2 and 5.4. Added to eaves
  // at 6 m, this brings the crown to exactly 8 m. At a width of 10 m it is 1.8, and the crown
  // stays at 7.8 m.
  const rise = Math.min(VAULT.maxRisePerHeight * height, VAULT.maxRisePerWidth * width);
  const archSegments = segmentsOf(
    rangeInclusive(0, 1, 1 / VAULT.strips).map((share) => ({
      across: width * (share - 0.5),
      y: eave + rise * Math.sin(Math.PI * share),
    })),
  );
  // The order of the corners makes the faces visible from above; swapping `start` and `end` would
  // turn them over.
  const addArchedStrip = (start: number, end: number, lift: number, material: Material) => {
    for (const [from, to] of archSegments) {
      quad(
        pointAt(start, from.across, from.y + lift),
        pointAt(start, to.across, to.y + lift),
        pointAt(end, to.across, to.y + lift),
        pointAt(end, from.across, from.y + lift),
        material,
      );
    }
  };
  addArchedStrip(-length / 2, length / 2, 0, roof);
  // Counted from one end only: a length of 20 m gets ribs at 3, 9 and 15 m, which leaves 5 m at
  // the far end.
  for (let along = RIBS.firstM - length / 2; along < length / 2; along += RIBS.spacingM) {
    addArchedStrip(along - RIBS.widthM / 2, along + RIBS.widthM / 2, RIBS.aboveM, seam);
  }

  // The doors take up 80% of the width. The eaves must be more than 0.6 m above the highest
  // ground, or the lintel would not be above the sill.
  const [halfDoor, sill, lintel] = [DOORS.halfShare * width, highestGround + DOORS.sillM, eave - DOORS.belowEaveM];
  for (const end of BOTH_SIDES) {
    // `end` turns both axes, so the second gable is the first one rotated by half a turn, not
    // mirrored. That keeps the faces of both visible from outside.
    const gablePoint = (gableDistance: number, across: number, y: number) =>
      pointAt(end * (length / 2 + gableDistance), end * across, y);
    const addPanel = (gableDistance: number, from: number, to: number, low: number, high: number, material: Material) =>
      quad(
        gablePoint(gableDistance, to, low),
        gablePoint(gableDistance, from, low),
        gablePoint(gableDistance, from, high),
        gablePoint(gableDistance, to, high),
        material,
      );
    // The walls stop at the eaves, so these faces close the gap up to the arch. At its outer ends
    // they narrow to triangles.
    for (const [from, to] of archSegments) {
      quad(
        gablePoint(0, to.across, eave),
        gablePoint(0, from.across, eave),
        gablePoint(0, from.across, from.y),
        gablePoint(0, to.across, to.y),
        roof,
      );
    }
    addPanel(DOORS.outM, -halfDoor, halfDoor, sill, lintel, dark);
    const { minSpacingM, leaves, widthM, marginM, outM } = DIVISIONS;
    // Up to a width of 36 m the strips are 3 m apart. Beyond that the spacing grows, to 4 m at 48
    // m, so their number stops rising.
    for (const across of rangeInclusive(-halfDoor, halfDoor, Math.max(minSpacingM, width / leaves))) {
      addPanel(outM, across - widthM / 2, across + widthM / 2, sill + marginM, lintel - marginM, seam);
    }
  }
}
