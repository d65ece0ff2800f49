import {
  Box3,
  BufferAttribute,
  type BufferGeometry,
  Matrix4,
  Mesh,
  MeshStandardMaterial,
  type Object3D,
  Sphere,
} from 'three';
import type { ContextBuilding } from '../blocks/buildings/classes';
import { registerDistantBlock } from '../blocks/buildings/distant-blocks';
import { applyRoofReview, computeFacadeMeta } from '../blocks/buildings/facade-attributes';
import { buildFarBuildingGeometry, createFarBuildingMaterial } from '../blocks/buildings/far-buildings';
import { type FootprintRing, findBuildingFrontEdge } from '../blocks/buildings/footprints';
import { pickFacadePalette } from '../blocks/buildings/palettes';
import { createMeshBatch, type MeshBatch } from '../blocks/geometry/mesh-batch';
import { copyGeometry } from '../blocks/geometry/surface-geometry';
import { applyContextFacadeShader } from '../blocks/lights/window-lighting';
import type { AirportSceneData, SceneFeature } from '../contracts/scene-data';
import type { SceneLight } from '../contracts/scene-lights';
import type { SceneModel } from '../contracts/scene-model';

/** An ordinary building of the airport. It gets the same kind of facade as the mapped buildings of the city. */
export type Facility = SceneFeature & ContextBuilding;

const FACILITY_KINDS = new Set(['building', 'hangar', 'office', 'facility']);
/**
 * Names of buildings that keep a look of their own: terminals and their parts, towers, car parks, utility plants, tanks
 * and temples.
 */
const OWN_LOOK_NAMES = /航廈|廊廳|觀景|連接|通道|塔台|管制塔|停車|變電|焚化|油槽|儲槽|宮|廟|殿/;
const INDUSTRIAL_NAMES = /機棚|維修|倉儲|倉庫|空廚|廠/;
const OFFICE_NAMES = /航空|酒店|消防|郵件|行政|辦公|海關|關稅/;

/** Width of one window with the wall around it, metres. The index is the kind of facade: homes, offices, industry. */
const WINDOW_WIDTH_M: readonly (number | undefined)[] = [3.8, 3, 5.5];
const MIN_EDGE_M = 0.001;
/**
 * A point is assigned to the nearest wall. Up to this much is added to the distance of walls that do not face in the
 * direction of the point's normal.
 */
const OTHER_DIRECTION_PENALTY_M = 100;
const WALL_FOOT_M = 0.2;
const MIN_HEIGHT_M = 0.5;

export function isFacadeFacility(feature: SceneFeature): feature is Facility {
  const { id, kind, name = '', points = [] } = feature;
  return FACILITY_KINDS.has(kind) && points.length >= 3 && id !== 'MFB' && !OWN_LOOK_NAMES.test(name);
}

/** Adds the building type that the name suggests, if the map's tags do not have one. */
export function classifyFacilityBuilding(feature: Facility): Facility {
  const { kind, name = '', tags } = feature;
  const isRadar = name === '雷達';
  const building = isRadar ? { ...feature, tags: { ...tags, man_made: 'radar' } } : feature;
  const hasTypeInMap = tags?.['building'] && tags['building'] !== 'yes';
  if (hasTypeInMap) return building;
  if (kind === 'hangar' || INDUSTRIAL_NAMES.test(name)) return { ...building, building_type: 'industrial' };
  return { ...building, building_type: OFFICE_NAMES.test(name) ? 'office' : undefined };
}

/**
 * Adds the position of each vertex on the facade, for the shader that draws windows and roofs. On walls, it is measured
 * in metres along the wall and above its foot, and on roofs along and across the building's front. Walls are stretched
 * slightly, so that each has a whole number of windows.
 */
export function addFacilityFacadeAttributes(
  geometry: BufferGeometry,
  feature: Facility,
  { roof = false }: { roof?: boolean } = {},
): BufferGeometry {
  const building = classifyFacilityBuilding(feature);
  const meta = computeFacadeMeta(building);
  const [, , facadeKind] = meta;
  const { point: frontPoint, normal: frontNormal } = findBuildingFrontEdge(building)!;
  const [normalX, normalZ] = frontNormal;
  const walls = listWalls(building.points, WINDOW_WIDTH_M[facadeKind]);
  const position = geometry.getAttribute('position');
  const normal = geometry.getAttribute('normal');

  const facadePositions = new Float32Array(position.count * 3);
  const facadeMetas = new Float32Array(position.count * 4);
  for (let vertex = 0; vertex < position.count; vertex += 1) {
    for (let part = 0; part < 4; part += 1) facadeMetas[vertex * 4 + part] = meta[part]!;
    const x = position.getX(vertex);
    const z = position.getZ(vertex);
    const isOnRoof = roof || Math.abs(normal.getY(vertex)) > 0.5;
    if (isOnRoof) {
      const offsetX = x - frontPoint[0];
      const offsetZ = z - frontPoint[1];
      const alongFront = offsetZ * normalX - offsetX * normalZ;
      const acrossFront = offsetX * normalX + offsetZ * normalZ;
      facadePositions.set([alongFront, acrossFront, 0], vertex * 3);
    } else {
      const alongPattern = windowPatternPosition(walls, x, z, normal.getX(vertex), normal.getZ(vertex));
      facadePositions.set([alongPattern, position.getY(vertex) - WALL_FOOT_M, 1], vertex * 3);
    }
  }
  applyRoofReview(geometry, building);
  geometry.setAttribute('contextFacadeLocal', new BufferAttribute(facadePositions, 3));
  geometry.setAttribute('contextFacadeMeta', new BufferAttribute(facadeMetas, 4));
  return geometry;
}

/**
 * A wall above one edge of a footprint. `windowFitFactor` stretches the window pattern a little, so that a whole number
 * of windows fits on the wall.
 */
type Wall = { x: number; z: number; dirX: number; dirZ: number; length: number; windowFitFactor: number };

function listWalls(ring: FootprintRing, windowWidthM: number | undefined): Wall[] {
  return ring.flatMap(([x, z], index) => {
    const [endX, endZ] = ring[(index + 1) % ring.length]!;
    const length = Math.hypot(endX - x, endZ - z);
    if (length < MIN_EDGE_M) return [];
    const lengthOfWholeWindows = windowWidthM ? Math.round(length / windowWidthM) * windowWidthM : length;
    const windowFitFactor = lengthOfWholeWindows / length;
    return { x, z, dirX: (endX - x) / length, dirZ: (endZ - z) / length, length, windowFitFactor };
  });
}

/**
 * Returns where a point lies in the window pattern of its wall: metres along the wall, stretched by `windowFitFactor`.
 * The point's normal tells which wall it is on.
 */
function windowPatternPosition(walls: readonly Wall[], x: number, z: number, normalX: number, normalZ: number): number {
  const wall = findNearestWallFacing(walls, x, z, normalX, normalZ);
  if (!wall) return 0;
  const alongWall = (x - wall.x) * wall.dirX + (z - wall.z) * wall.dirZ;
  return alongWall * wall.windowFitFactor;
}

/** Returns the nearest wall that faces along the normal, or nearly so. */
function findNearestWallFacing(
  walls: readonly Wall[],
  x: number,
  z: number,
  normalX: number,
  normalZ: number,
): Wall | undefined {
  let bestWall: Wall | undefined;
  let minDistance = Infinity;
  for (const wall of walls) {
    const { dirX, dirZ, length } = wall;
    const offsetX = x - wall.x;
    const offsetZ = z - wall.z;
    const along = offsetX * dirX + offsetZ * dirZ;
    const across = offsetX * dirZ - offsetZ * dirX;
    const pastEnd = Math.max(0, -along, along - length);
    const perpendicularity = Math.abs(normalX * dirZ - normalZ * dirX); // 1 at a right angle
    const distance = Math.hypot(across, pastEnd) + OTHER_DIRECTION_PENALTY_M * (1 - perpendicularity);
    if (distance >= minDistance) continue;
    minDistance = distance;
    bestWall = wall;
  }
  return bestWall;
}

/**
 * Gives the airport's ordinary buildings facades with windows, and simple shapes that are drawn when they are far away.
 */
export function applyFacilityFacades(
  model: SceneModel,
  data: Pick<AirportSceneData, 'features'>,
): { lighting(state: SceneLight): void } {
  const facade = new MeshStandardMaterial({ color: 0xffffff, roughness: 0.94 });
  const shader = applyContextFacadeShader(facade);
  const farMaterial = createFarBuildingMaterial();
  const facilities = new Map(data.features.filter(isFacadeFacility).map((feature) => [feature.id, feature]));

  const meshesByParent = new Map<Object3D, Mesh[]>();
  model.groups.buildings.traverse((object) => {
    const { featureId, genericFacadeCandidate, genericRoofCandidate } = object.userData;
    const feature = facilities.get(featureId);
    if (!feature || !(object instanceof Mesh) || !(genericFacadeCandidate || genericRoofCandidate)) return;
    object.geometry = addFacilityFacadeAttributes(copyGeometry(object.geometry), feature, {
      roof: genericRoofCandidate,
    });
    object.material = facade;
    const { parent } = object;
    if (parent?.userData['featureId'] !== featureId) return;
    meshesByParent.set(parent!, [...(meshesByParent.get(parent!) ?? []), object]);
  });
  const { buildings } = model.groups;
  const batches = {
    near: createMeshBatch(buildings, 'Facilities nearby'),
    far: createMeshBatch(buildings, 'Facilities far away'),
  };
  for (const [parent, meshes] of meshesByParent) {
    const feature = facilities.get(parent.userData['featureId'])!;
    registerFacilityBlock(
      parent,
      meshes,
      feature,
      farMaterial.material,
      feature.status === 'planned' ? undefined : batches,
    );
  }
  batches.near.refresh();

  function setLight(state: SceneLight): void {
    shader.lighting(state);
    farMaterial.lighting(state);
  }
  model.lights.add(setLight);
  return { lighting: setLight };
}

/**
 * Registers a building's meshes and the simple shape that replaces them when they are far away. `batches` merge the
 * buildings that always exist. Planned buildings are drawn on their own, because the user can hide them.
 */
function registerFacilityBlock(
  parent: Object3D,
  meshes: Mesh[],
  feature: Facility,
  material: MeshStandardMaterial,
  batches?: { near: MeshBatch; far: MeshBatch },
): void {
  const bounds = new Box3();
  for (const mesh of meshes) {
    mesh.updateMatrix();
    if (mesh.children.length > 0 || !mesh.matrix.equals(IDENTITY)) return;
    mesh.geometry.computeBoundingBox();
    bounds.union(mesh.geometry.boundingBox!);
  }
  if (bounds.isEmpty() || bounds.max.y - bounds.min.y < MIN_HEIGHT_M) return;

  const building = classifyFacilityBuilding(feature);
  const block = { building, base: bounds.min.y, top: bounds.max.y, windowUse: feature.lighting_use };
  let simpleMesh: Mesh | undefined;
  const hiddenMeshes: Mesh[] = [];
  if (batches) for (const mesh of meshes) batches.near.add(mesh);

  function addSimpleMesh(geometry: BufferGeometry): Mesh {
    const mesh = new Mesh(geometry, material);
    mesh.name = 'Simplified facility shell';
    mesh.castShadow = meshes.some(({ castShadow }) => castShadow);
    parent.add(mesh);
    batches?.far.add(mesh);
    return mesh;
  }

  registerDistantBlock(parent, {
    bounds: () => bounds.getBoundingSphere(new Sphere()),
    build: () => buildFarBuildingGeometry([block], pickFacadePalette),
    show(geometry) {
      if (geometry) {
        simpleMesh ??= addSimpleMesh(geometry);
        hiddenMeshes.push(...meshes.filter((mesh) => mesh.visible));
        for (const mesh of hiddenMeshes) mesh.visible = false;
      } else for (const mesh of hiddenMeshes.splice(0)) mesh.visible = true;
      if (simpleMesh) simpleMesh.visible = geometry !== null;
      batches?.near.scheduleRefresh();
      batches?.far.scheduleRefresh();
    },
  });
}

const IDENTITY = new Matrix4();
