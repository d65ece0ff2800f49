/*
 * Goes through a fixed grid of places and puts a tree on each one that is free. The trunk goes to
 * the shared box batch at once, while the crowns are collected and become one instanced mesh after
 * the loop. Both tests of a place come before either part is made, so a rejected place gets
 * neither trunk nor crown.
 */
import { Group, InstancedMesh, type Mesh } from 'three';
import { type PlanBounds, pointInPolygon, pointInPolygonSet } from '../../../core/plan';
import type { AirportSceneData } from '../../../scene/contracts/scene-data';
import type { TaoyuanSite } from '../build-operations';
import { paletteMaterial } from '../palette';
import { sceneToTerminal } from '../terminals/terminal-frames';
import { createNearRoadTest, isGroundRoad } from './proximity';
import { createShrub } from './shrubs';

/**
 * 66 places in 22 columns make 3 rows, at z = −85, −40 and 5. Place 25, for example, is column 3
 * of row 1: x = 140 + 3 · 31 = 233, z = −40.
 */
const ROWS = { count: 66, columns: 22, firstX: 140, pitchX: 31, firstZ: -85, pitchZ: 45 };
const TRUNK = { width: 1.5, height: 6 };
const MIN_ROAD_DISTANCE_M = 1;
const CROWN = { size: 6, y: 8, color: 0x4b682f };
/** The area in front of Terminal 1, in the terminal's coordinates. Without trees, because a coach station is below. */
const T1_FRONT: PlanBounds = [-117, -78, -110, 118];
/** Minimum distance of trees from the control tower's centre, along x and along z. */
const MIN_TOWER_DISTANCE_M = { x: 55, z: 42 };
const OBSTACLES = new Set(['terminal', 'concourse', 'building', 'hangar', 'connector', 'parking']);

/** Plants trees between the terminals, clear of buildings, the control tower and roads. */
export function plantForecourtTrees({ data, groups, mats, batchBox }: TaoyuanSite): void {
  const trees = new Group();
  trees.name = 'Forecourt landscaping';
  groups.roads.add(trees);
  const foliage = paletteMaterial(CROWN.color);
  const crowns: Mesh[] = [];
  const { firstX, firstZ, columns, pitchX, pitchZ, count } = ROWS;
  // Reaches one pitch beyond the last column and row: x from 140 to 822 although the last trees
  // stand at 791, and z from −85 to 50.
  const area: PlanBounds = [firstX, firstX + columns * pitchX, firstZ, firstZ + (count / columns) * pitchZ];
  const isNearRoad = createNearRoadTest(data.roads, area, isGroundRoad);
  for (let i = 0; i < count; i++) {
    const x = firstX + (i % columns) * pitchX;
    const z = firstZ + Math.floor(i / columns) * pitchZ;
    if (!isFree(data, x, z) || isNearRoad(x, z, MIN_ROAD_DISTANCE_M)) continue;
    batchBox(trees, TRUNK.width, TRUNK.height, TRUNK.width, mats.dark, x, TRUNK.height / 2, z);
    const crown = createShrub(CROWN.size, foliage, i);
    crown.position.set(x, CROWN.y, z);
    crowns.push(crown);
  }
  // `createInstances` takes geometry and material from the first crown, so it must not get an
  // empty list.
  if (crowns.length > 0) trees.add(createInstances(crowns));
}

/**
 * Without a bus opening in the data, the area in front of Terminal 1 isn't kept clear either.
 * Features without an outline don't block a place.
 */
function isFree({ features, surfaceLayout }: AirportSceneData, x: number, z: number): boolean {
  const opening = surfaceLayout?.t1_bus_opening;
  if (opening) {
    const [localX, localZ] = sceneToTerminal('T1', x, z);
    const [minX, maxX, minZ, maxZ] = T1_FRONT;
    const isInFrontOfT1 = localX > minX && localX < maxX && localZ > minZ && localZ < maxZ;
    if (isInFrontOfT1 || pointInPolygonSet(opening.polygons, x, z)) return false;
  }
  const tower = features.find((feature) => feature.kind === 'tower');
  const isAtTower =
    tower &&
    Math.abs(x - tower.center[0]) <= MIN_TOWER_DISTANCE_M.x &&
    Math.abs(z - tower.center[1]) <= MIN_TOWER_DISTANCE_M.z;
  if (isAtTower) return false;
  return !features.some(({ kind, points }) => points && OBSTACLES.has(kind) && pointInPolygon(points, x, z));
}

/** Combines shrubs into one instanced mesh. They all share one geometry and material. */
function createInstances(shrubs: readonly Mesh[]): InstancedMesh {
  const [{ geometry, material }] = shrubs;
  const mesh = new InstancedMesh(geometry, material, shrubs.length);
  shrubs.forEach((shrub, i) => {
    // The crowns were never part of the scene, so nothing has computed their matrices from their
    // positions yet.
    shrub.updateMatrix();
    mesh.setMatrixAt(i, shrub.matrix);
  });
  mesh.receiveShadow = true;
  return mesh;
}
