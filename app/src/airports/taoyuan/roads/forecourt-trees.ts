import { Group, InstancedMesh, type Mesh } from 'three';
import { pointInPolygon, pointInPolygonSet } from '../../../core/plan';
import type { AirportSceneData } from '../../../scene/contracts/scene-data';
import type { TaoyuanSite } from '../build-operations';
import { paletteMaterial } from '../palette';
import { sceneToTerminal } from '../terminals/terminal-frames';
import { createShrub } from './shrubs';

const ROWS = { count: 66, columns: 22, firstX: 140, pitchX: 31, firstZ: -85, pitchZ: 45 };
const TRUNK = { width: 1.5, height: 6 };
const CROWN = { size: 6, y: 8, color: 0x4b682f };
const OBSTACLES = new Set(['terminal', 'concourse', 'building', 'hangar', 'connector', 'parking']);

/** Trees between the terminals, wherever no building, tower or coach lane stands. */
export function plantForecourtTrees({ data, groups, mats, batchBox }: TaoyuanSite): void {
  const trees = new Group();
  trees.name = 'Forecourt landscaping';
  groups.roads.add(trees);
  const foliage = paletteMaterial(CROWN.color);
  const crowns: Mesh[] = [];
  for (let i = 0; i < ROWS.count; i++) {
    const x = ROWS.firstX + (i % ROWS.columns) * ROWS.pitchX;
    const z = ROWS.firstZ + Math.floor(i / ROWS.columns) * ROWS.pitchZ;
    if (!isFree(data, x, z)) continue;
    batchBox(trees, TRUNK.width, TRUNK.height, TRUNK.width, mats.dark, x, TRUNK.height / 2, z);
    const crown = createShrub(CROWN.size, foliage, i);
    crown.position.set(x, CROWN.y, z);
    crowns.push(crown);
  }
  if (crowns.length > 0) trees.add(instanceOf(crowns));
}

function isFree({ features, surfaceLayout }: AirportSceneData, x: number, z: number): boolean {
  const opening = surfaceLayout?.t1_bus_opening;
  if (opening) {
    const [localX, localZ] = sceneToTerminal('T1', x, z);
    if (localX > -117 && localX < -78 && localZ > -110 && localZ < 118) return false;
    if (pointInPolygonSet(opening.polygons, x, z)) return false;
  }
  const tower = features.find((feature) => feature.kind === 'tower');
  if (tower && Math.abs(x - tower.center[0]) <= 55 && Math.abs(z - tower.center[1]) <= 42) return false;
  return !features.some(({ kind, points }) => points && OBSTACLES.has(kind) && pointInPolygon(points, x, z));
}

/** All shrubs share their shape and material, so that they can be one draw. */
function instanceOf(shrubs: readonly Mesh[]): InstancedMesh {
  const [{ geometry, material }] = shrubs;
  const mesh = new InstancedMesh(geometry, material, shrubs.length);
  shrubs.forEach((shrub, i) => {
    shrub.updateMatrix();
    mesh.setMatrixAt(i, shrub.matrix);
  });
  mesh.receiveShadow = true;
  return mesh;
}
