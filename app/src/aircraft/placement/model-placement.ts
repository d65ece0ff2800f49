import { type BufferGeometry, type Material, Matrix4, type Mesh, type Object3D, Vector3 } from 'three';
import { surfaceLayerHeights } from '../../scene/blocks/geometry/surface-geometry';
import { aircraftFootprint, type Footprint } from './footprints';

// ── Footprint ──

type PlacedFootprint = { x: number; z: number; yaw: number; footprint: Footprint };
/**
 * The footprints of each model, by type. There may be two, because some callers pass the designator and others the
 * family.
 */
const footprintsByModel = new WeakMap<Object3D, Map<string, PlacedFootprint>>();

/** Returns the footprint of a model at its current position. It is the same object until the model moves. */
export function aircraftFootprintOf(object: Object3D, type: string = object.userData['model']): Footprint {
  const { x, z } = object.position;
  const yaw = object.rotation.y;
  let footprintsByType = footprintsByModel.get(object);
  if (!footprintsByType) {
    footprintsByType = new Map();
    footprintsByModel.set(object, footprintsByType);
  }
  const previous = footprintsByType.get(type);
  if (previous && previous.x === x && previous.z === z && previous.yaw === yaw) return previous.footprint;
  const footprint = aircraftFootprint(type, [x, z], [Math.cos(yaw), -Math.sin(yaw)]);
  footprintsByType.set(type, { x, z, yaw, footprint });
  return footprint;
}

// ── Height above the ground ──

const RUNWAY_FLOOR_M = surfaceLayerHeights.runway + 0.03; // keeps tyres clear of the paving
const TILT_MARGIN_M = 0.5;

/** Raises a model whose lowest point is below `floor`. Never lowers one. */
export function settleAircraftOnGround(model: Object3D, floor = RUNWAY_FLOOR_M): void {
  const points: readonly number[] | undefined = model.userData['supportPoints'];
  if (!points?.length) return;
  const up = upInModelFrame(model);
  const tiltMargin = TILT_MARGIN_M * (Math.abs(up.x) + Math.abs(up.z));
  const minY = floor + tiltMargin - cachedLowestHeight(model, points, up);
  model.position.y = Math.max(model.position.y, minY);
}

// Both are reused in every frame.
const rotation = new Matrix4();
const upDirection = new Vector3();

/** Returns the scene's upward direction in the frame of a model. Valid until the next call. */
function upInModelFrame({ quaternion }: Object3D): Vector3 {
  const { elements } = rotation.makeRotationFromQuaternion(quaternion);
  return upDirection.set(elements[1], elements[5], elements[9]); // the matrix's second row
}

/** The height of a model's lowest point above its origin, and the upward direction for which it was computed. */
type LowestHeight = { up: Vector3; points: readonly number[]; height: number };
const lowestHeights = new WeakMap<Object3D, LowestHeight>();

/**
 * Returns the height of a model's lowest point above its origin. Computes it again only when the model has tilted,
 * because it has thousands of points, and most aircraft stay level for hours.
 */
function cachedLowestHeight(model: Object3D, points: readonly number[], up: Vector3): number {
  let lowest = lowestHeights.get(model);
  if (lowest?.points === points && lowest.up.equals(up)) return lowest.height;
  if (!lowest) {
    lowest = { up: new Vector3(), points, height: 0 };
    lowestHeights.set(model, lowest);
  }
  lowest.up.copy(up);
  lowest.points = points;
  lowest.height = lowestHeight(points, up);
  return lowest.height;
}

function lowestHeight(points: readonly number[], { x: upX, y: upY, z: upZ }: Vector3): number {
  let lowest = Infinity;
  for (let i = 0; i < points.length; i += 3) {
    const height = upX * points[i] + upY * points[i + 1] + upZ * points[i + 2];
    if (height < lowest) lowest = height;
  }
  return lowest;
}

// ── Graphics memory ──

/** Number of models that use each geometry. A geometry that is not listed has one user. */
const userCounts = new WeakMap<BufferGeometry, number>();

/** Counts a new model as a user of its geometries, so that they stay in memory when another model is disposed of. */
export function countGeometryUsers(model: Object3D): void {
  for (const geometry of resourcesOf(model).geometries) userCounts.set(geometry, (userCounts.get(geometry) ?? 0) + 1);
}

/** Frees the graphics memory that only this model uses. Textures stay, because liveries are shared. */
export function disposeAircraftModel(model: Object3D): void {
  const { geometries, materials } = resourcesOf(model);
  for (const geometry of geometries) {
    const remainingUsers = (userCounts.get(geometry) ?? 1) - 1;
    userCounts.set(geometry, remainingUsers);
    if (remainingUsers <= 0) geometry.dispose();
  }
  for (const material of materials) material.dispose();
}

function resourcesOf(model: Object3D) {
  const geometries = new Set<BufferGeometry>();
  const materials = new Set<Material>();
  model.traverse((part) => {
    if (part.userData['visualLODShared']) return; // simplified shapes are shared by all models of a kind
    const { geometry, material } = part as Partial<Mesh>;
    if (geometry) geometries.add(geometry);
    for (const one of material ? [material].flat() : []) materials.add(one);
  });
  return { geometries, materials };
}
