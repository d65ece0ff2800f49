import { Group, type Material } from 'three';
import { createMergedShapes, type MergedShapes, type Point } from '../../scene/blocks/geometry/merged-shapes';
import type { TrackPoint } from '../kit/network-data';
import { type SampledPath, type TrackPath, trackYaw } from '../kit/track-path';
import { apmMaterials } from './materials';
import { type ApmRoute, type ApmStop, STOP_INSET_M } from './routes';

/** Distance between a route's centre line and the middle of each of its two guideways. */
export const GUIDEWAY_OFFSET_M = 2.25;
const SIDES = [-1, 1];
const PIERS = { firstM: 22, everyM: 30, beforeEndM: 15, minHeightM: 1.5 };
const POST_EVERY_M = 7;
const STRAIGHT_M = 0.0005;

/**
 * Cross-section of one or more equal beams along a route. `middles` are distances to the right of its centre line, and
 * `bottom` and `top` heights above the running surface.
 */
type Beams = { middles: number[]; width: number; bottom: number; top: number };

const onBothGuideways = (...offsets: number[]): number[] =>
  offsets.flatMap((offset) => SIDES.map((side) => side * GUIDEWAY_OFFSET_M + offset));
const DECKS: Beams = { middles: onBothGuideways(0), width: 3.66, bottom: -0.96, top: -0.16 };
const RUNNING_SURFACES: Beams = { middles: onBothGuideways(-0.94, 0.94), width: 0.46, bottom: -0.16, top: 0 };
const GUIDE_RAILS: Beams = { middles: onBothGuideways(0), width: 0.16, bottom: -0.16, top: 0.12 };
const HANDRAILS: Beams = { middles: [-4.09, 4.09], width: 0.1, bottom: 0.76, top: 0.86 };

/**
 * Returns the point `right` metres to the right of a line, seen towards increasing distance, and `up` metres above it.
 */
export function besideLine(
  path: SampledPath,
  distance: number,
  right: number,
  up: number,
  into?: TrackPoint,
): TrackPoint {
  const yaw = trackYaw(path, distance, 0.5);
  const point = path.sample(distance, into);
  point[0] += right * Math.sin(yaw);
  point[1] += up;
  point[2] += right * Math.cos(yaw);
  return point;
}

/** Returns the distances of a line's ends and bends. Between them a beam needs no further corners. */
function findBends({ points, distances }: TrackPath): number[] {
  const isBend = (i: number) =>
    points[i].some((value, axis) => Math.abs(points[i - 1][axis] + points[i + 1][axis] - 2 * value) > STRAIGHT_M);
  return distances.filter((_, i) => i === 0 || i === points.length - 1 || isBend(i));
}

function extrudeGuidewayBands(
  shapes: MergedShapes,
  path: TrackPath,
  { middles, width, bottom, top }: Beams,
  material: Material,
): void {
  const bendDistances = findBends(path);
  for (const middle of middles) {
    const left = middle - width / 2;
    const right = middle + width / 2;
    const corners = [
      [left, bottom],
      [right, bottom],
      [right, top],
      [left, top],
    ];
    const rings: Point[][] = bendDistances.map((distance) =>
      corners.map(([side, up]) => besideLine(path, distance, side, up)),
    );
    rings.slice(1).forEach((ring, i) => {
      for (let k = 0; k < 4; k++) shapes.quad(rings[i][k], ring[k], ring[(k + 1) % 4], rings[i][(k + 1) % 4], material);
    });
    for (const [a, b, c, d] of [rings[0], rings.at(-1)!.toReversed()]) shapes.quad(a, b, c, d, material);
  }
}

export function buildApmGuideway(path: TrackPath<ApmRoute>): Group {
  const { concrete, dark, steel } = apmMaterials;
  const guideways = new Group();
  guideways.name = 'APM parallel guideways';
  const beams = createMergedShapes(guideways);
  extrudeGuidewayBands(beams, path, DECKS, concrete);
  extrudeGuidewayBands(beams, path, RUNNING_SURFACES, dark);
  extrudeGuidewayBands(beams, path, GUIDE_RAILS, steel);
  beams.finish();

  const group = new Group().add(guideways);
  group.name = `${path.id} guideway · descending T2 approach`;
  const shapes = createMergedShapes(group);
  addHandrails(shapes, path);
  addPiers(shapes, path);
  shapes.finish();

  path.stops.forEach((stop, end) => {
    const distance = end === 0 ? STOP_INSET_M : path.length - STOP_INSET_M;
    const platform = buildStop(stop);
    platform.position.fromArray(path.sample(distance));
    platform.rotation.y = trackYaw(path, distance, 3);
    group.add(platform);
  });
  return group;
}

function addHandrails(shapes: MergedShapes, path: TrackPath): void {
  const { steel } = apmMaterials;
  extrudeGuidewayBands(shapes, path, HANDRAILS, steel);
  for (let distance = 0; distance <= path.length; distance += POST_EVERY_M) {
    for (const z of HANDRAILS.middles) shapes.box(0.09, 1.06, 0.09, ...besideLine(path, distance, z, 0.33), steel);
  }
}

function addPiers(shapes: MergedShapes, path: TrackPath): void {
  const { concrete } = apmMaterials;
  for (let distance = PIERS.firstM; distance <= path.length - PIERS.beforeEndM; distance += PIERS.everyM) {
    const [x, height, z] = path.sample(distance);
    if (height < PIERS.minHeightM) continue;
    const yaw = trackYaw(path, distance);
    shapes.box(1.35, height - 0.9, 1.35, x, (height - 0.9) / 2, z, concrete, yaw);
    shapes.box(1.6, 0.7, 8.45, x, height - 1.14, z, concrete, yaw); // crossbeam
  }
}

function buildStop({ id, name, embedded }: ApmStop): Group {
  const { concrete, white, steel, stationGlass, blue } = apmMaterials;
  const stop = new Group();
  stop.name = name;
  stop.userData = { apmStation: id, embedded };
  const shapes = createMergedShapes(stop);
  if (!embedded) shapes.box(29, 0.35, 10.1, 0, 4.4, 0, white);
  for (const side of SIDES) {
    shapes.box(28, 0.45, 1.08, 0, 0.25, side * 4.49, concrete);
    for (const x of [-12, -4, 4, 12]) shapes.box(0.18, 4.3, 0.18, x, 2.15, side * 4.88, steel);
    shapes.box(26, 2, 0.08, 0, 2.2, side * 4.88, stationGlass);
    shapes.box(26, 0.3, 0.12, 0, 3.4, side * 4.88, blue);
  }
  shapes.finish();
  return stop;
}
