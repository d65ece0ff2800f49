import { type BufferGeometry, type Material, Matrix4, type Mesh, type Object3D } from 'three';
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
  if (!footprintsByType) footprintsByModel.set(object, (footprintsByType = new Map()));
  const previous = footprintsByType.get(type);
  if (previous && previous.x === x && previous.z === z && previous.yaw === yaw) return previous.footprint;
  const footprint = aircraftFootprint(type, [x, z], [Math.cos(yaw), -Math.sin(yaw)]);
  footprintsByType.set(type, { x, z, yaw, footprint });
  return footprint;
}

// ── Height above the ground ──

const RUNWAY_FLOOR_M = surfaceLayerHeights.runway + 0.03; // keeps tyres clear of the paving
const TILT_MARGIN_M = 0.5;

/**
 * Height of the lowest point of a tilted model. `up` holds the vertical components of the model's axes, which describe
 * the tilt.
 */
type Tilt = { up: [number, number, number]; points: readonly number[]; lowestHeight: number };
const tilts = new WeakMap<Object3D, Tilt>();
const rotation = new Matrix4();

/** Raises a model whose lowest point is below `floor`. Never lowers one. */
export function settleAircraftOnGround(model: Object3D, floor = RUNWAY_FLOOR_M): void {
  const points: readonly number[] | undefined = model.userData['supportPoints'];
  if (!points?.length) return;
  const { elements } = rotation.makeRotationFromQuaternion(model.quaternion);
  const upX = elements[1];
  const upY = elements[5];
  const upZ = elements[9];
  let tilt = tilts.get(model);
  // The height of the lowest point is stored, because a model has thousands of points and most models stay level for
  // hours.
  if (!tilt || tilt.points !== points || tilt.up[0] !== upX || tilt.up[1] !== upY || tilt.up[2] !== upZ) {
    if (!tilt) tilts.set(model, (tilt = { up: [0, 0, 0], points, lowestHeight: 0 }));
    tilt.up[0] = upX;
    tilt.up[1] = upY;
    tilt.up[2] = upZ;
    tilt.points = points;
    tilt.lowestHeight = lowestHeight(points, upX, upY, upZ);
  }
  const margin = TILT_MARGIN_M * (Math.abs(upX) + Math.abs(upZ));
  model.position.y = Math.max(model.position.y, floor + margin - tilt.lowestHeight);
}

function lowestHeight(points: readonly number[], upX: number, upY: number, upZ: number): number {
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
