import { type BufferGeometry, type Material, Matrix4, type Mesh, type Object3D } from 'three';
import { surfaceLayerHeights } from '../../scene/blocks/geometry/surface-geometry';
import { aircraftFootprint, type Footprint } from './footprints';

// ── Where a model stands ──

type Placed = { x: number; z: number; yaw: number; footprint: Footprint };
/** By type: some ask by the designator, and others by the family. */
const placed = new WeakMap<Object3D, Map<string, Placed>>();

/** Where a placed model stands on the ground: the same record as long as it doesn't move. */
export function aircraftFootprintOf(object: Object3D, type: string = object.userData['model']): Footprint {
  const { x, z } = object.position;
  const yaw = object.rotation.y;
  let types = placed.get(object);
  if (!types) placed.set(object, (types = new Map()));
  const known = types.get(type);
  if (known && known.x === x && known.z === z && known.yaw === yaw) return known.footprint;
  const footprint = aircraftFootprint(type, [x, z], [Math.cos(yaw), -Math.sin(yaw)]);
  types.set(type, { x, z, yaw, footprint });
  return footprint;
}

// ── Its height ──

const RUNWAY_FLOOR_M = surfaceLayerHeights.runway + 0.03; // keeps tyres clear of the paving
const TILT_MARGIN_M = 0.5;

/** The lowest point of a model in its attitude; `up` says how much of each of its axes points upwards. */
type Tilt = { up: [number, number, number]; points: readonly number[]; lowest: number };
const tilts = new WeakMap<Object3D, Tilt>();
const rotation = new Matrix4();

/** Raises a model that would sink into the floor, and never lowers one. */
export function settleAircraftOnGround(model: Object3D, floor = RUNWAY_FLOOR_M): void {
  const points: readonly number[] | undefined = model.userData['supportPoints'];
  if (!points?.length) return;
  const { elements } = rotation.makeRotationFromQuaternion(model.quaternion);
  const a = elements[1];
  const b = elements[5];
  const c = elements[9];
  let tilt = tilts.get(model);
  // A model has thousands of points, and most stand level for hours.
  if (!tilt || tilt.points !== points || tilt.up[0] !== a || tilt.up[1] !== b || tilt.up[2] !== c) {
    if (!tilt) tilts.set(model, (tilt = { up: [0, 0, 0], points, lowest: 0 }));
    tilt.up[0] = a;
    tilt.up[1] = b;
    tilt.up[2] = c;
    tilt.points = points;
    tilt.lowest = lowestOf(points, a, b, c);
  }
  const margin = TILT_MARGIN_M * (Math.abs(a) + Math.abs(c));
  model.position.y = Math.max(model.position.y, floor + margin - tilt.lowest);
}

function lowestOf(points: readonly number[], a: number, b: number, c: number): number {
  let lowest = Infinity;
  for (let i = 0; i < points.length; i += 3) {
    const height = a * points[i] + b * points[i + 1] + c * points[i + 2];
    if (height < lowest) lowest = height;
  }
  return lowest;
}

// ── Its resources ──

/** How many models draw a shape that they share. Whoever has a shape alone need not be counted. */
const users = new WeakMap<BufferGeometry, number>();

/** Counts a new model among those that draw its shapes, so that these outlive the models that leave before it. */
export function holdGeometries(model: Object3D): void {
  for (const geometry of resourcesOf(model).geometries) users.set(geometry, (users.get(geometry) ?? 0) + 1);
}

/** Frees what a model alone has on the graphics card. Textures stay: liveries are shared. */
export function disposeAircraftModel(model: Object3D): void {
  const { geometries, materials } = resourcesOf(model);
  for (const geometry of geometries) {
    const others = (users.get(geometry) ?? 1) - 1;
    users.set(geometry, others);
    if (others <= 0) geometry.dispose();
  }
  for (const material of materials) material.dispose();
}

function resourcesOf(model: Object3D) {
  const geometries = new Set<BufferGeometry>();
  const materials = new Set<Material>();
  model.traverse((part) => {
    if (part.userData['visualLODShared']) return; // far shapes belong to all models of a kind
    const { geometry, material } = part as Partial<Mesh>;
    if (geometry) geometries.add(geometry);
    for (const one of material ? [material].flat() : []) materials.add(one);
  });
  return { geometries, materials };
}
