import { MathUtils, type Object3D, Vector3 } from 'three';
import type { AircraftProfile } from '../../aircraft/types/profiles';
import type { Polyline } from '../../core/plan';
import { type AirportSceneData, isMinorBuilding } from '../contracts/scene-data';

/** Scene coordinates, metres. */
export type ScenePoint = [x: number, y: number, z: number];

export type FramingOptions = {
  aspect?: number;
  /** Vertical field of view, degrees. */
  fov?: number;
  /** Share of the view that the points may fill. */
  fill?: number;
  /** Direction from the target to the camera. */
  direction?: readonly [number, number, number];
};

export type FramingResult = {
  position: ScenePoint;
  target: ScenePoint;
  distance: number;
  fov: number;
  /** Area on the screen that the points fill. The whole view reaches from −1 to 1. */
  bounds: [horizontal: [number, number], vertical: [number, number]];
};

/** Kinds of features that the first view of an airport need not show: landscape and distant sights. */
const UNFRAMED_KINDS = new Set(['river', 'sports', 'landmark']);
/** Minimum distance between the camera and the nearest point, metres. */
const MIN_DISTANCE_M = 10;
const SHIFT_HALVINGS = 36;
const DISTANCE_HALVINGS = 48;

/**
 * Returns the points that a view of the whole airport must show: the boundary or else the runways, and the roofs of all
 * buildings within.
 */
export function sceneFramingPoints({ meta, features }: Pick<AirportSceneData, 'meta' | 'features'>): ScenePoint[] {
  const boundary = (meta.airport_boundary as { points?: Polyline } | undefined)?.points;
  const outline = boundary ?? features.filter(({ kind }) => kind === 'runway').flatMap(({ points }) => points ?? []);
  const [minX, maxX] = rangeOf(outline, ([x]) => x);
  const [minZ, maxZ] = rangeOf(outline, ([, z]) => z);
  const framingPoints = outline.map(([x, z]): ScenePoint => [x, 0, z]);
  for (const feature of features) {
    const { kind, points, center, base_height: base = 0, height = 0 } = feature;
    if (!points || !center || UNFRAMED_KINDS.has(kind) || isMinorBuilding(feature)) continue;
    const [x, z] = center;
    const isWithinAirport = x >= minX && x <= maxX && z >= minZ && z <= maxZ;
    if (!isWithinAirport) continue;
    for (const point of points) framingPoints.push([point[0], base + height, point[1]]);
  }
  return framingPoints;
}

/** Finds the nearest camera position, in the given direction, from which all points are visible and centred. */
export function solveCameraFraming(
  points: readonly (readonly [number, number, number])[],
  { aspect = 1, fov = 38, fill = 0.9, direction = [1900, 2450, 2950] }: FramingOptions = {},
): FramingResult {
  if (points.length === 0 || !(aspect > 0) || !(fill > 0 && fill < 1)) throw new Error('Invalid camera framing');

  const back = new Vector3(...direction).normalize();
  const right = new Vector3(0, 1, 0).cross(back).normalize();
  const up = new Vector3().crossVectors(back, right);
  const centre = new Vector3(...([0, 1, 2] as const).map((axis) => middleOf(points, (point) => point[axis])));

  // Distances of the points from their centre. There is one array for each direction, because the search below reads
  // them very often.
  const offset = new Vector3();
  const offsetsRight = new Float64Array(points.length);
  const offsetsUp = new Float64Array(points.length);
  const offsetsTowardsCamera = new Float64Array(points.length);
  points.forEach((point, index) => {
    offset.set(...point).sub(centre);
    offsetsRight[index] = offset.dot(right);
    offsetsUp[index] = offset.dot(up);
    offsetsTowardsCamera[index] = offset.dot(back);
  });

  const halfFovTangent = Math.tan(MathUtils.degToRad(fov) / 2);
  /** Returns how far the camera must shift to centre the points, and which share of the view they then fill. */
  function calculateCentredView(distance: number) {
    const horizontal = centreOnAxis(offsetsRight, offsetsTowardsCamera, distance, halfFovTangent * aspect);
    const vertical = centreOnAxis(offsetsUp, offsetsTowardsCamera, distance, halfFovTangent);
    const outermostPositions = [...horizontal.bounds, ...vertical.bounds]; // −1 and 1 are the edges of the view
    const filledShareOfView = Math.max(...outermostPositions.map(Math.abs));
    return { horizontal, vertical, filledShareOfView };
  }

  const minDistance = rangeOf(offsetsTowardsCamera, (value) => value)[1] + MIN_DISTANCE_M;
  let lower = minDistance;
  let upper = Math.max(2 * minDistance, 1000);
  while (calculateCentredView(upper).filledShareOfView > fill) upper *= 2;
  for (let step = 0; step < DISTANCE_HALVINGS; step++) {
    const trial = (lower + upper) / 2;
    if (calculateCentredView(trial).filledShareOfView > fill) lower = trial;
    else upper = trial;
  }

  const { horizontal, vertical } = calculateCentredView(upper);
  const target = centre.addScaledVector(right, horizontal.shift).addScaledVector(up, vertical.shift);
  const position = target.clone().addScaledVector(back, upper);
  // If the target is below the ground, move it up along the line of sight. Otherwise `keepCameraAboveTerrain` would
  // lift it vertically, which would tilt the view.
  const groundY = rangeOf(points, ([, y]) => y)[0];
  if (target.y < groundY) target.lerp(position, (groundY - target.y) / (position.y - target.y));
  return {
    target: target.toArray(),
    position: position.toArray(),
    distance: position.distanceTo(target),
    fov,
    bounds: [horizontal.bounds, vertical.bounds],
  };
}

/**
 * Finds how far the camera must move along one screen axis to centre the points. Also returns where on the axis the
 * outermost points then lie: −1 and 1 are the edges of the view. `halfFovTangent` is the tangent of the angle between
 * the middle of the view and its edge.
 */
function centreOnAxis(
  offsets: Float64Array,
  offsetsTowardsCamera: Float64Array,
  cameraDistance: number,
  halfFovTangent: number,
) {
  /** Returns the tangents of the angles at which the shifted camera sees the outermost points. */
  const outermostTangents = (cameraShift: number): [min: number, max: number] => {
    let min = Infinity;
    let max = -Infinity;
    for (let index = 0; index < offsets.length; index++) {
      const tangent = (offsets[index]! - cameraShift) / (cameraDistance - offsetsTowardsCamera[index]!);
      if (tangent < min) min = tangent;
      if (tangent > max) max = tangent;
    }
    return [min, max];
  };
  let [minShift, maxShift] = rangeOf(offsets, (offset) => offset);
  for (let step = 0; step < SHIFT_HALVINGS; step++) {
    const trialShift = (minShift + maxShift) / 2;
    const [min, max] = outermostTangents(trialShift);
    const isShiftTooSmall = (min + max) / 2 > 0;
    if (isShiftTooSmall) minShift = trialShift;
    else maxShift = trialShift;
  }
  const shift = (minShift + maxShift) / 2;
  const [min, max] = outermostTangents(shift);
  return { shift, bounds: [min / halfFovTangent, max / halfFovTangent] as [number, number] };
}

/** Nose, tail, wing tips and top of the fin, as shares of an aircraft's length, height and span. */
const EXTREMITIES: readonly ScenePoint[] = [
  [0.5, 0, 0],
  [-0.5, 0, 0],
  [0, 0, 0.5],
  [0, 0, -0.5],
  [-0.5, 0.6, 0],
];

export type AircraftFitOptions = {
  /** Unit vector from the target to the camera. */
  direction: Vector3;
  target: Vector3;
  viewport: { width: number; height: number };
  /** Share of the view's shorter side that the aircraft fills. */
  fraction: number;
  /** Vertical field of view, degrees. */
  fov: number;
};

/**
 * Returns the distance from the target at which an aircraft fills the given share of the view. Null without an
 * aircraft.
 */
export function fitCameraDistance(
  aircraft: Object3D | null | undefined,
  { direction, target, viewport, fraction: filledShare, fov }: AircraftFitOptions,
): number | null {
  const profile = aircraft && findAircraftProfile(aircraft);
  if (!profile) return null;
  const { width, height } = viewport;
  const shorterSidePerHeight = Math.min(width, height) / height; // `fov` applies to the height
  /** Tangent of the largest angle from the middle of the view at which a point of the aircraft may lie. */
  const maxTangent = Math.tan(MathUtils.degToRad(fov) / 2) * filledShare * shorterSidePerHeight;
  aircraft.updateWorldMatrix(true, false);
  let distance = 0;
  for (const [x, y, z] of EXTREMITIES) {
    extremity.set(x * profile.length, y * profile.height, z * profile.span).applyMatrix4(aircraft.matrixWorld);
    const offsetTowardsCamera = extremity.sub(target).dot(direction);
    const distanceFromAxis = extremity.addScaledVector(direction, -offsetTowardsCamera).length();
    const distanceToFit = offsetTowardsCamera + distanceFromAxis / maxTangent;
    distance = Math.max(distance, distanceToFit);
  }
  return distance;
}
const extremity = new Vector3();

/** Returns the dimensions of an aircraft. Accepts its model or a group that contains the model. */
export const findAircraftProfile = ({ userData, children }: Object3D): AircraftProfile | undefined =>
  userData['profile'] ?? children.find((child) => child.userData['profile'])?.userData['profile'];

function rangeOf<Item>(items: Iterable<Item>, measure: (item: Item) => number): [min: number, max: number] {
  let min = Infinity;
  let max = -Infinity;
  for (const item of items) {
    const value = measure(item);
    min = Math.min(min, value);
    max = Math.max(max, value);
  }
  return [min, max];
}

function middleOf<Item>(items: Iterable<Item>, measure: (item: Item) => number): number {
  const [min, max] = rangeOf(items, measure);
  return (min + max) / 2;
}
