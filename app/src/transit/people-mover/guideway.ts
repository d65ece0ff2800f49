/*
 * Builds the static scenery of one route: two parallel guideways with handrails, piers and a
 * platform near each end. Beams are cross-sections swept along the path by `extrudeGuidewayBands`,
 * which gets its corners from `pointBesidePath`. Shapes are collected for a group first, and
 * `finish` is called once all of them have been added. Heights are relative to the running
 * surface, except those of the piers, which stand on y = 0.
 */
import { Group, type Material } from 'three';
import { createMergedShapes, type MergedShapes, type Point } from '../../scene/blocks/geometry/merged-shapes';
import type { TrackPoint } from '../kit/network-data';
import { type SampledPath, type TrackPath, trackYaw } from '../kit/track-path';
import { apmMaterials } from './materials';
import { type ApmRoute, type ApmStop, STOP_INSET_M } from './routes';

/** Distance between a route's centre line and the middle of each of its two guideways. */
export const GUIDEWAY_OFFSET_M = 2.25;
const SIDES = [-1, 1];
/**
 * Along a path of 100 m, piers would stand at 22, 52 and 82 m, since the last one may be at 85 m
 * at most.
 */
const PIERS = { firstM: 22, everyM: 30, beforeEndM: 15, minHeightM: 1.5 };
const POST_EVERY_M = 7;
const STRAIGHT_M = 0.0005;

/**
 * Cross-section of equal beams along a route. `centreOffsets` are the distances of the beams' middles to the right of
 * the route's centre line, and `bottom` and `top` heights above the running surface.
 */
type Beams = { centreOffsets: number[]; width: number; bottom: number; top: number };

/**
 * Turns offsets from the middle of a guideway into offsets from the route's centre line. For
 * example, 0.94 becomes -1.31 and 3.19.
 */
const onBothGuideways = (...offsets: number[]): number[] =>
  offsets.flatMap((offset) => SIDES.map((side) => side * GUIDEWAY_OFFSET_M + offset));
/**
 * Each deck reaches from 0.42 to 4.08 m beside the centre line, which leaves a gap of 0.84 m
 * between the two. The handrails at 4.09 m follow the outer edges.
 */
const DECKS: Beams = { centreOffsets: onBothGuideways(0), width: 3.66, bottom: -0.96, top: -0.16 };
const RUNNING_SURFACES: Beams = { centreOffsets: onBothGuideways(-0.94, 0.94), width: 0.46, bottom: -0.16, top: 0 };
const GUIDE_RAILS: Beams = { centreOffsets: onBothGuideways(0), width: 0.16, bottom: -0.16, top: 0.12 };
const HANDRAILS: Beams = { centreOffsets: [-4.09, 4.09], width: 0.1, bottom: 0.76, top: 0.86 };

/**
 * Returns the point `toRight` metres to the right of a path, facing increasing distance, and `up` metres above it.
 */
export function pointBesidePath(
  path: SampledPath,
  distance: number,
  toRight: number,
  up: number,
  into?: TrackPoint,
): TrackPoint {
  // At yaw 0 the path runs towards +x, so its right is +z. The sine and cosine below turn that
  // direction with the path.
  const yaw = trackYaw(path, distance, 0.5);
  const point = path.sample(distance, into);
  point[0] += toRight * Math.sin(yaw);
  point[1] += up;
  point[2] += toRight * Math.cos(yaw);
  return point;
}

/** Returns the distances along a path at which it starts, bends and ends. The beams are straight in between. */
function distancesOfEndsAndBends({ points, distances }: TrackPath): number[] {
  // A point halfway between its neighbours gives 0 on all axes. Unevenly spaced points on a
  // straight line count as bends too, which only adds a ring.
  const isBend = (i: number) =>
    points[i].some((value, axis) => Math.abs(points[i - 1][axis] + points[i + 1][axis] - 2 * value) > STRAIGHT_M);
  // The ends are tested first, because `isBend` reads the points on both sides.
  return distances.filter((_, i) => i === 0 || i === points.length - 1 || isBend(i));
}

function extrudeGuidewayBands(
  shapes: MergedShapes,
  path: TrackPath,
  { centreOffsets, width, bottom, top }: Beams,
  material: Material,
): void {
  const ringDistances = distancesOfEndsAndBends(path);
  for (const centreOffset of centreOffsets) {
    const left = centreOffset - width / 2;
    const right = centreOffset + width / 2;
    const corners = [
      [left, bottom],
      [right, bottom],
      [right, top],
      [left, top],
    ];
    const rings: Point[][] = ringDistances.map((distance) =>
      corners.map(([toRight, up]) => pointBesidePath(path, distance, toRight, up)),
    );
    // `slice(1)` shifts the index by one, so `rings[i]` is the ring before `ring`. Each pair is
    // joined by four quads, one for each side of the beam.
    rings.slice(1).forEach((ring, i) => {
      for (let k = 0; k < 4; k++) shapes.quad(rings[i][k], ring[k], ring[(k + 1) % 4], rings[i][(k + 1) % 4], material);
    });
    // Caps close both ends of the beam. The last ring is reversed so that its cap faces the
    // opposite way to the first.
    for (const [a, b, c, d] of [rings[0], rings.at(-1)!.toReversed()]) shapes.quad(a, b, c, d, material);
  }
}

export function buildApmGuideway(path: TrackPath<ApmRoute>): Group {
  const { concrete, dark, steel } = apmMaterials;
  const beamGroup = new Group();
  beamGroup.name = 'APM parallel guideways';
  const beams = createMergedShapes(beamGroup);
  extrudeGuidewayBands(beams, path, DECKS, concrete);
  extrudeGuidewayBands(beams, path, RUNNING_SURFACES, dark);
  extrudeGuidewayBands(beams, path, GUIDE_RAILS, steel);
  beams.finish();

  const guideway = new Group().add(beamGroup);
  guideway.name = `${path.id} guideway · descending T2 approach`;
  const details = createMergedShapes(guideway);
  addHandrails(details, path);
  addPiers(details, path);
  details.finish();

  path.stops.forEach((stop, end) => {
    // Index 0 is the start of the path and any other index its end, so a route must have exactly
    // two stops.
    const distance = end === 0 ? STOP_INSET_M : path.length - STOP_INSET_M;
    const platform = buildStop(stop);
    platform.position.fromArray(path.sample(distance));
    platform.rotation.y = trackYaw(path, distance, 3);
    guideway.add(platform);
  });
  return guideway;
}

function addHandrails(shapes: MergedShapes, path: TrackPath): void {
  const { steel } = apmMaterials;
  extrudeGuidewayBands(shapes, path, HANDRAILS, steel);
  for (let distance = 0; distance <= path.length; distance += POST_EVERY_M) {
    // Posts reach from 0.2 m below the running surface to 0.86 m above it. Their feet are thus
    // sunk into the deck and their tops level with the handrail.
    for (const z of HANDRAILS.centreOffsets)
      shapes.box(0.09, 1.06, 0.09, ...pointBesidePath(path, distance, z, 0.33), steel);
  }
}

function addPiers(shapes: MergedShapes, path: TrackPath): void {
  const { concrete } = apmMaterials;
  for (let distance = PIERS.firstM; distance <= path.length - PIERS.beforeEndM; distance += PIERS.everyM) {
    const [x, height, z] = path.sample(distance);
    // The crossbeam's underside is 1.49 m below the path. At the minimum height of 1.5 m it just
    // clears the ground, and any lower it would sink in.
    if (height < PIERS.minHeightM) continue;
    const yaw = trackYaw(path, distance);
    // The column stands on y = 0 and ends inside the crossbeam. At a path height of 11 m, it is
    // 10.1 m tall and centred at 5.05 m.
    shapes.box(1.35, height - 0.9, 1.35, x, (height - 0.9) / 2, z, concrete, yaw);
    shapes.box(1.6, 0.7, 8.45, x, height - 1.14, z, concrete, yaw); // crossbeam
  }
}

function buildStop({ id, name, isInsideTerminal }: ApmStop): Group {
  const { concrete, white, steel, stationGlass, blue } = apmMaterials;
  const stop = new Group();
  stop.name = name;
  stop.userData = { apmStation: id, embedded: isInsideTerminal };
  const shapes = createMergedShapes(stop);
  if (!isInsideTerminal) shapes.box(29, 0.35, 10.1, 0, 4.4, 0, white); // roof
  // In the stop's own coordinates, x runs along the track and z across it, so both sides mirror
  // each other.
  for (const side of SIDES) {
    shapes.box(28, 0.45, 1.08, 0, 0.25, side * 4.49, concrete);
    for (const x of [-12, -4, 4, 12]) shapes.box(0.18, 4.3, 0.18, x, 2.15, side * 4.88, steel);
    shapes.box(26, 2, 0.08, 0, 2.2, side * 4.88, stationGlass);
    shapes.box(26, 0.3, 0.12, 0, 3.4, side * 4.88, blue);
  }
  shapes.finish();
  return stop;
}
