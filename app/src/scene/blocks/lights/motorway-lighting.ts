import {
  CircleGeometry,
  Group,
  InstancedMesh,
  Matrix4,
  MeshBasicMaterial,
  MeshStandardMaterial,
  type Object3D,
  Quaternion,
  Vector3,
} from 'three';
import { AIRPORT_FACTS } from '../../../airports/facts';
import { type PlanPoint, type Polyline, rangeInclusive } from '../../../core/plan';
import type { AirportSceneData } from '../../contracts/scene-data';
import { type RoadSurface, type SceneModel, terrainHeightAt } from '../../contracts/scene-model';
import { addShaderPatch } from '../geometry/shader-patch';
import { type SlicedBuild, withoutPauses } from '../geometry/sliced-build';
import { surfaceLayerHeights } from '../geometry/surface-geometry';
import { allMappedRoads, createRoadSurfaceSampler, isInTunnel } from '../roads/surface-sampler';
import { DEFAULT_ROAD_WIDTH_M, type RoadSegment } from '../roads/surfaces';
import { bothKerbs, type LampPlace, placeLampsInSlices } from './lamp-places';
import { addLampPosts, type LampPost, type LampPostStyle, lampPostSources } from './lamp-posts';
import { createSoftLights } from './soft-lights';

export type MotorwayLamp = LampPost & {
  road_id: RoadSegment['id'];
  road_name: string;
  /** The middle of the road that the lamp lights. */
  cx: number;
  cz: number;
};
export type HighwayLighting = {
  root: Object3D;
  lamps: readonly MotorwayLamp[];
  /** Pieces of motorway in the map. */
  roadCount: number;
};

type LampFoot = Pick<LampPost, 'x' | 'y' | 'z'>;

const MOTORWAY_CLASS = /^motorway(_link)?$/;
const MOTORWAY_NAME = /高速公路|高架道路|國道/;

// No survey tells where the lamps stand: spacing and height are those of such roads elsewhere.
const LAMP = { height: 10, first: 25, spacing: 75, beyondKerb: 0.7 };
/** Where carriageways and slip roads lie side by side without a gap, lamps stand on the outermost kerb. */
const BEYOND_NEIGHBOURS_M = rangeInclusive(1, 10);
const MIN_PIECE_M = 0.01;
const MAX_DISTANCE_M = 6500; // from the places that people look at
const OTHER_LAMP_M = { distance: 35, height: 2 };
/** Lamps in one cell are one: two carriageways share theirs. */
const SHARED_M = { plan: 30, height: 4 };

const STYLE: LampPostStyle = {
  arm: { size: [2, 0.12, 0.12], out: 1, belowTop: 0.2 },
  head: { size: [1.5, 0.16, 0.6], out: 2, belowTop: 0.25 },
  source: { out: 2, belowTop: 0.3 },
  color: 0xffdfae,
};
// an airport's own roads are drawn a little above their mapped height
const POOL = { across: 12, along: 20, aboveRoad: surfaceLayerHeights.road + 0.05, sides: 16 };
const GLOW = { size: 1.1, minPixels: 1, maxPixels: 4, brightness: 0.6, fades: true };
const FULL = { head: 1.1, pool: 0.15 };
const DARK = 0.005;

/** Lamps along the mapped motorways near `centers`, and the heights of all mapped roads for whoever stands on one. */
export const addMotorwayLighting = withoutPauses(addMotorwayLightingInSlices);

export function* addMotorwayLightingInSlices(
  model: SceneModel,
  data: AirportSceneData,
  { centers = [[0, 0]] }: { centers?: Polyline } = {},
): SlicedBuild<HighwayLighting> {
  const surface = createRoadSurfaceSampler(model, data, { centers });
  model.roadSurface = surface;
  const { motorways: known, streetLampsCount } = AIRPORT_FACTS[data.meta.icao].roads;
  const motorways = allMappedRoads(model, data).filter((road) => isMotorway(road, known));
  const networks = streetLampsCount ? [model.city?.streetLights, model.surroundings?.roadLights] : [];
  const streetLamps = networks.flatMap((network) => network?.lamps ?? []);
  const others = [
    ...(model.parkingLighting?.lamps ?? []),
    ...streetLamps.map(({ position: [x, y, z] }) => ({ x, y, z })),
  ];
  yield;
  const lamps = thinOut(yield* placeLampsOnRoadsInSlices(placeLamps(motorways, surface, centers), model), others);

  const root = new Group();
  root.name = 'Mapped motorway and interchange lighting';
  root.userData.accuracy = 'OSM roads; illustrative lamp spacing, brightness and supports';
  model.groups.roads.add(root);
  const lighting: HighwayLighting = { root, lamps, roadCount: motorways.length };
  if (lamps.length === 0) return lighting;

  const setLevel = drawLamps(root, lamps);
  model.lights.add(({ street }) => setLevel(street));
  model.highwayLighting = lighting;
  return lighting;
}

function isMotorway(road: RoadSegment, known: ReadonlySet<string> | undefined): boolean {
  const { id, points, kind = '', highway = '', name = '', buried, covered } = road;
  if (isInTunnel(road) || buried || covered || points.length < 2) return false;
  return (
    known?.has(String(id)) || MOTORWAY_CLASS.test(kind) || MOTORWAY_CLASS.test(highway) || MOTORWAY_NAME.test(name)
  );
}

function placeLamps(roads: readonly RoadSegment[], surface: RoadSurface, centers: Polyline): MotorwayLamp[] {
  const lamps: MotorwayLamp[] = [];
  for (const road of roads) {
    const aside = (road.width ?? DEFAULT_ROAD_WIDTH_M) / 2 + LAMP.beyondKerb;
    let ahead = LAMP.first;
    for (let i = 1; i < road.points.length; i++) {
      const [[ax, az], [bx, bz]] = [road.points[i - 1], road.points[i]];
      const length = Math.hypot(bx - ax, bz - az);
      if (length < MIN_PIECE_M) continue;
      const [ux, uz] = [(bx - ax) / length, (bz - az) / length];
      for (; ahead < length; ahead += LAMP.spacing) {
        const [cx, cz] = [ax + ux * ahead, az + uz * ahead];
        if (!centers.some(([x, z]) => Math.hypot(cx - x, cz - z) <= MAX_DISTANCE_M)) continue;
        const y = surface.at(road, i, ahead / length);
        const [x, z] = [cx - uz * aside, cz + ux * aside];
        const { id: road_id, name: road_name = '' } = road;
        lamps.push({ x, y, z, dx: uz, dz: -ux, height: LAMP.height, road_id, road_name, cx, cz });
      }
      ahead -= length;
    }
  }
  return lamps;
}

/** On their roads as these are drawn, and in no lane. */
function* placeLampsOnRoadsInSlices(lamps: readonly MotorwayLamp[], model: SceneModel): SlicedBuild<MotorwayLamp[]> {
  const places = lamps.map(({ x, y, z, dx, dz, cx, cz, height, road_id: road }): LampPlace => {
    const middle: PlanPoint = [cx, cz];
    const beyond = BEYOND_NEIGHBOURS_M.map((out): PlanPoint => [x - out * dx, z - out * dz]);
    return { feet: [...bothKerbs([x, z], middle), ...beyond], middle, y, height, road };
  });
  const groundAt = (x: number, z: number) => terrainHeightAt(model, x, z);
  const stands = yield* placeLampsInSlices(places, { roads: model.groups.roads, groundAt });
  return lamps.flatMap((lamp, i) => {
    const stand = stands[i];
    if (!stand) return [];
    const { foot, y } = stand;
    const side = foot === places[i].feet[1] ? -1 : 1;
    return { ...lamp, x: foot[0], y, z: foot[1], dx: side * lamp.dx, dz: side * lamp.dz };
  });
}

/** Where lamps stand close together, the first is enough. */
function thinOut(lamps: readonly MotorwayLamp[], others: readonly LampFoot[]): MotorwayLamp[] {
  const kept = new Map<string, MotorwayLamp>();
  for (const lamp of lamps) {
    const { x, y, z } = lamp;
    const key = [x / SHARED_M.plan, z / SHARED_M.plan, y / SHARED_M.height].map(Math.round).join();
    if (!kept.has(key) && !others.some((other) => isBeside(other, x, y, z))) kept.set(key, lamp);
  }
  return [...kept.values()];
}

const isBeside = (other: LampFoot, x: number, y: number, z: number): boolean =>
  Math.abs(other.x - x) <= OTHER_LAMP_M.distance && // spares most of a city's lamps the root
  Math.abs(other.y - y) <= OTHER_LAMP_M.height &&
  Math.hypot(other.x - x, other.z - z) <= OTHER_LAMP_M.distance;

/** Returns the switch, from 0 (off) to 1. */
function drawLamps(root: Group, lamps: readonly MotorwayLamp[]): (level: number) => void {
  const pole = new MeshStandardMaterial({ color: 0x7c868d, roughness: 0.8 });
  const head = new MeshStandardMaterial({ color: 0xd8dfd8, emissive: STYLE.color, emissiveIntensity: 0 });
  addLampPosts(root, lamps, STYLE, { pole, head });
  const pools = buildPools(lamps);
  const glow = createSoftLights(lampPostSources(lamps, STYLE), GLOW);
  root.add(pools, glow);

  function setLevel(level: number): void {
    head.emissiveIntensity = FULL.head * level;
    pools.material.opacity = FULL.pool * level;
    pools.visible = glow.visible = level > DARK;
    glow.material.uniforms.brightness.value = GLOW.brightness * level;
  }
  return setLevel;
}

/** Light on the road: one disc below each lamp that fades towards its rim. */
function buildPools(lamps: readonly MotorwayLamp[]): InstancedMesh<CircleGeometry, MeshBasicMaterial> {
  const material = new MeshBasicMaterial({
    color: STYLE.color,
    transparent: true,
    opacity: 0,
    depthWrite: false,
    polygonOffset: true,
    polygonOffsetFactor: -2,
  });
  addShaderPatch(material, 'airport-highway-pool-v1', (shader) => {
    shader.vertexShader = shader.vertexShader
      .replace('#include <common>', '#include <common>\nvarying vec2 vPoolPlace;')
      .replace('#include <begin_vertex>', '#include <begin_vertex>\nvPoolPlace = position.xz;');
    shader.fragmentShader = shader.fragmentShader
      .replace('#include <common>', '#include <common>\nvarying vec2 vPoolPlace;')
      .replace(
        '#include <color_fragment>',
        /* glsl */ `#include <color_fragment>
        float poolLight = max(0.0, 1.0 - dot(vPoolPlace, vPoolPlace));
        diffuseColor.a *= poolLight * poolLight;`,
      );
  });
  const disc = new CircleGeometry(1, POOL.sides).rotateX(-Math.PI / 2);
  const pools = new InstancedMesh(disc, material, lamps.length);
  pools.castShadow = false;
  const matrix = new Matrix4();
  const turn = new Quaternion();
  const up = new Vector3(0, 1, 0);
  const size = new Vector3(POOL.across, 1, POOL.along);
  const place = new Vector3();
  lamps.forEach(({ cx, y, cz, dx, dz }, i) => {
    turn.setFromAxisAngle(up, -Math.atan2(dz, dx));
    pools.setMatrixAt(i, matrix.compose(place.set(cx, y + POOL.aboveRoad, cz), turn, size));
  });
  pools.computeBoundingSphere();
  return pools;
}
