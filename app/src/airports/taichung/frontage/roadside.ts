/*
 * Adds the details along the carriageways: lane paint, median kerbs, shrubs and the vertical faces
 * of raised surfaces. Lane lines go to the shared `street.paint` and become visible only when the
 * caller merges that list, while the other parts are added to `root` directly. Everything takes
 * its height from `heightAt` plus a small lift, so it follows the terrain. Paint, median kerbs and
 * shrubs are left out below the elevated roads.
 */
import { type Material, SphereGeometry } from 'three';
import {
  boundsOf,
  type PlanPoint,
  pointInPolygonSet,
  range,
  resample,
  segmentsOf,
  signedArea,
} from '../../../core/plan';
import { mergeAndDispose } from '../../../scene/blocks/geometry/join-geometries';
import { addSurface, BOTH_SIDES } from '../../../scene/blocks/geometry/scene-objects';
import type { SlicedBuild } from '../../../scene/blocks/geometry/sliced-build';
import { addInstances, atHeight, createSheet, placementMatrix } from '../sheets';
import { GROUND_BELOW_M } from '../site';
import { drapeRibbon } from '../surroundings/draping';
import { type Carriageway, createStreetLine, distanceToPolygonSetEdges, STREET_Y, type Street } from './street';

/**
 * Dashes of 6 m every 16 m leave gaps of 10 m.
 */
const DASHES = { firstM: 8, spacingM: 16, lengthM: 6, width: 0.13 };
/**
 * Pieces of 3.9 m every 4 m look like an unbroken line, but each can be left out on its own.
 */
const EDGE_LINES = { firstM: 1, spacingM: 4, lastM: 3, lengthM: 3.9, width: 0.12, insetM: 0.2, kerbToleranceM: 0.45 };
const KERB = { pieceM: 5, width: 0.18 };
/**
 * The sphere is 0.48 m high above and below its centre, so with a lift of 0.6 a shrub's lowest
 * point is 0.12 m above the ground height.
 */
const SHRUBS = { insetM: 2, spacingM: 4, max: 120, liftM: 0.6, size: [0.65, 0.48, 0.65] as const };

/**
 * Paints dashes along the centre of a road, and lines along its edges, except where other pavement adjoins the road.
 */
export function* paintLanesInSlices(street: Street, { points, width }: Carriageway): SlicedBuild<void> {
  const { geometry, heightAt, isUnderDeck, paint } = street;
  const { length, pointAt } = createStreetLine(points);
  const isOpenPavement = (point: PlanPoint) =>
    pointInPolygonSet(geometry.pavement_union, ...point) && !isUnderDeck(point);
  // An edge line runs 0.2 m inside the road's edge. Where nothing adjoins, the outline of the
  // joined pavement is about that near, within the tolerance of 0.45. At a junction the outline
  // lies farther away, so the piece is dropped.
  const isAtKerb = (point: PlanPoint) =>
    isOpenPavement(point) && distanceToPolygonSetEdges(geometry.pavement_union, point) < EDGE_LINES.kerbToleranceM;
  function addLine(
    startAlong: number,
    style: { lengthM: number; width: number },
    across: number,
    canPaint: typeof isOpenPavement,
  ): void {
    // Only the two ends are tested, not the stretch between them.
    const ends = [startAlong, startAlong + style.lengthM].map((along) => pointAt(along, across).position);
    if (ends.every(canPaint))
      paint.push(drapeRibbon({ points: ends, width: style.width }, heightAt, STREET_Y.lanePaint));
  }
  // A road of 50 m gets dashes from 8, 24 and 40, the last of which ends at 46.
  for (const from of range(DASHES.firstM, length - DASHES.firstM, DASHES.spacingM))
    addLine(from, DASHES, 0, isOpenPavement);
  for (const side of BOTH_SIDES) {
    for (const from of range(EDGE_LINES.firstM, length - EDGE_LINES.lastM, EDGE_LINES.spacingM)) {
      addLine(from, EDGE_LINES, side * (width / 2 - EDGE_LINES.insetM), isAtKerb);
      yield;
    }
  }
}

/** Builds the kerbs around the planted median, and its shrubs. */
export function addMedianKerbsAndShrubs(street: Street, materials: Record<'stone' | 'planting', Material>): void {
  const { root, geometry, heightAt, isUnderDeck } = street;
  // Takes the outer ring of each polygon only, so holes get no kerb here.
  const outlines = geometry.median.map(([outline]) => outline);
  // Short pieces let the kerb follow the ground, and only the pieces that touch a deck's strip are
  // lost.
  const kerbs = outlines
    .flatMap((ring) => segmentsOf(resample(ring, KERB.pieceM)))
    .filter((ends) => !ends.some(isUnderDeck))
    .map((points) => drapeRibbon({ points, width: KERB.width }, heightAt, STREET_Y.kerb));
  if (kerbs.length > 0) addSurface(root, 'Estimated low median kerbs', mergeAndDispose(kerbs), materials.stone);

  const { insetM, spacingM, max, liftM, size } = SHRUBS;
  // Lays a grid over the bounding box of each outline, then keeps the points that are on the
  // median. A box from 0 to 20 gives 2, 6, 10, 14 and 18. The limit applies after the filter, so
  // the first 120 usable points stay and later parts of the median may get none.
  const shrubs = outlines
    .map((ring) => boundsOf(ring))
    .flatMap(([minX, maxX, minZ, maxZ]) =>
      range(minX + insetM, maxX, spacingM).flatMap((x) =>
        range(minZ + insetM, maxZ, spacingM).map((z): PlanPoint => [x, z]),
      ),
    )
    .filter((point) => pointInPolygonSet(geometry.median, ...point) && !isUnderDeck(point))
    .slice(0, max)
    .map((point) => placementMatrix(atHeight(point, heightAt(...point) + liftM)));
  addInstances(
    root,
    'Estimated separator shrubs',
    new SphereGeometry(1, 6, 4).scale(...size),
    materials.planting,
    shrubs,
  );
}

/** Adds the vertical sides of the raised pavements and of the median, which would otherwise seem to float. */
export function addKerbFaces({ root, geometry, heightAt }: Street, stone: Material): void {
  const faces = createSheet(root, 'Estimated kerb faces', stone);
  for (const [surface, lift] of [
    [geometry.sidewalks, STREET_Y.sidewalk],
    [geometry.median, STREET_Y.median],
  ] as const) {
    for (const rings of surface) {
      rings.forEach((ring, index) => {
        const tops = ring.map((point) => atHeight(point, heightAt(...point) + lift));
        // Faces are visible from the left of the line on which they stand, so outlines must run clockwise, seen from
        // above, and holes counter-clockwise.
        const isClockwise = signedArea(ring) > 0;
        // The first ring of a polygon is its outline, and the others are holes.
        const isOutline = index === 0;
        // Reverses the new array from `map`, so the shared geometry keeps its order.
        if (isClockwise !== isOutline) tops.reverse();
        // Subtracting the lift gives the ground height at the lower end: tops of 10.2 and 10.5
        // with a lift of 0.2 give 10.0. The face then reaches `GROUND_BELOW_M` deeper, so that no
        // gap opens on a slope.
        for (const [from, to] of segmentsOf(tops))
          faces.addVerticalFace(from, to, Math.min(from[1], to[1]) - lift - GROUND_BELOW_M);
      });
    }
  }
  faces.finish().castShadow = false;
}
