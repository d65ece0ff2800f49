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
import { distance, offsetPoint, type PlanPoint, type Polyline, rangeInclusive } from '../../../core/plan';
import type { AirportSceneData } from '../../contracts/scene-data';
import { type RoadSurface, type SceneModel, terrainHeightAt } from '../../contracts/scene-model';

import { addShaderPatch } from '../geometry/shader-patch';
import { type SlicedBuild, withoutPauses } from '../geometry/sliced-build';
import { surfaceLayerHeights } from '../geometry/surface-geometry';
import { createRoadSurfaceSampler, getDrawnRoads, isInTunnel } from '../roads/surface-sampler';
import { DEFAULT_ROAD_WIDTH_M, type RoadSegment } from '../roads/surfaces';
import { bothKerbs, type LampToPlace, type PlacedLamp, placeLampsInSlices } from './lamp-places';
import { addLampPosts, createLampPostLights, type LampPost, type LampPostStyle } from './lamp-posts';
import { createSoftLights } from './soft-lights';

export type MotorwayLamp = LampPost & {
  road_id: RoadSegment['id'];
  road_name: string;
  /** The point on the centre line of the road that the lamp lights. */
  cx: number;
  cz: number;
};
export type HighwayLighting = {
  root: Object3D;
  lamps: readonly MotorwayLamp[];
  /** Number of mapped motorway segments. */
  roadCount: number;
};

type LampFoot = Pick<LampPost, 'x' | 'y' | 'z'>;

const MOTORWAY_CLASS = /^motorway(_link)?$/;
const MOTORWAY_NAME = /高速公路|高架道路|國道/;

// The positions of the real lamps are not mapped. Spacing and height are typical of motorways.
const LAMP = { height: 10, first: 25, spacing: 75, beyondKerb: 0.7 };
/**
 * Further positions to try, metres outwards from the kerb. Where a slip road runs directly beside the carriageway, the
 * lamp must stand beyond the slip road.
 */
const OUTWARD_OFFSETS_M = rangeInclusive(1, 10);
const MIN_SEGMENT_M = 0.01;
const MAX_AIRPORT_DISTANCE_M = 6500; // only roads this close to one of the points in `centers` get lamps
const OTHER_LAMP_RANGE_M = { distance: 35, height: 2 };
/** Each cell of this size gets only one lamp, because the two carriageways of a motorway share their lamps. */
const ONE_LAMP_CELL_M = { plan: 30, height: 4 };

const STYLE: LampPostStyle = {
  arm: { size: [2, 0.12, 0.12], out: 1, belowTop: 0.2 },
  head: { size: [1.5, 0.16, 0.6], out: 2, belowTop: 0.25 },
  source: { out: 2, belowTop: 0.3 },
  color: 0xffdfae,
};
// `aboveRoad` counts from a road's mapped height. The airport's own roads are drawn a little above that height, and the
// light must lie on top of them.
const POOL = { across: 12, along: 20, aboveRoad: surfaceLayerHeights.road + 0.05, sides: 16 };
const GLOW = { size: 1.1, minPixels: 1, maxPixels: 4, brightness: 0.6, fades: true };
const FULL_LEVEL = { head: 1.1, pool: 0.15 };
const MIN_VISIBLE_LEVEL = 0.005;

/**
 * Adds lamps along the mapped motorways near the points in `centers`. Also sets `model.roadSurface`, which returns the
 * heights of all mapped roads.
 */
export const addMotorwayLighting = withoutPauses(addMotorwayLightingInSlices);

export function* addMotorwayLightingInSlices(
  model: SceneModel,
  data: AirportSceneData,
  { centers = [[0, 0]] }: { centers?: Polyline } = {},
): SlicedBuild<HighwayLighting> {
  const surface = createRoadSurfaceSampler(model, data, { centers });
  model.roadSurface = surface;
  const { motorways: knownMotorways, streetLampsLightMotorways } = AIRPORT_FACTS[data.meta.icao].roads;
  const motorways = getDrawnRoads(model, data).filter((road) => isOpenAirMotorway(road, knownMotorways));
  const networks = streetLampsLightMotorways ? [model.city?.streetLights, model.surroundings?.roadLights] : [];
  const streetLamps = networks.flatMap((network) => network?.lamps ?? []);
  const existingLamps = [
    ...(model.parkingLighting?.lamps ?? []),
    ...streetLamps.map(({ position: [x, y, z] }) => ({ x, y, z })),
  ];
  yield;
  const lamps = removeDuplicateLamps(
    yield* placeLampsOnRoadsInSlices(placeLamps(motorways, surface, centers), model),
    existingLamps,
  );

  const root = new Group();
  root.name = 'Mapped motorway and interchange lighting';
  root.userData.accuracy = 'OSM roads; illustrative lamp spacing, brightness and supports';
  model.groups.roads.add(root);
  const lighting: HighwayLighting = { root, lamps, roadCount: motorways.length };
  if (lamps.length === 0) return lighting;

  const setBrightness = addLamps(root, lamps);
  model.lights.add(({ street }) => setBrightness(street));
  model.highwayLighting = lighting;
  return lighting;
}

function isOpenAirMotorway(road: RoadSegment, knownMotorways: ReadonlySet<string> | undefined): boolean {
  const { id, points, kind = '', highway = '', name = '', buried, covered } = road;
  if (isInTunnel(road) || buried || covered || points.length < 2) return false;
  return (
    knownMotorways?.has(String(id)) ||
    MOTORWAY_CLASS.test(kind) ||
    MOTORWAY_CLASS.test(highway) ||
    MOTORWAY_NAME.test(name)
  );
}

/** Places lamps at equal distances along those parts of the roads that are near the airport. */
function placeLamps(roads: readonly RoadSegment[], surface: RoadSurface, airportPoints: Polyline): MotorwayLamp[] {
  const isNearAirport = ({ roadCenter }: LampSpot) =>
    airportPoints.some((airportPoint) => distance(roadCenter, airportPoint) <= MAX_AIRPORT_DISTANCE_M);
  return roads.flatMap((road) =>
    listLampSpots(road.points)
      .filter(isNearAirport)
      .map((spot) => createLamp(road, spot, surface)),
  );
}

/** A point on the centre line of a road, beside which a lamp is placed. */
type LampSpot = {
  roadCenter: PlanPoint;
  /** Unit vector along the road. */
  direction: PlanPoint;
  /** Index of the point at which the spot's segment of the road ends. */
  segmentEnd: number;
  /** Position of the spot on that segment, 0 to 1. */
  share: number;
};

function listLampSpots(centerLine: Polyline): LampSpot[] {
  const spots: LampSpot[] = [];
  let nextSpotM = LAMP.first; // from the segment's start
  for (let segmentEnd = 1; segmentEnd < centerLine.length; segmentEnd++) {
    const [start, end] = [centerLine[segmentEnd - 1], centerLine[segmentEnd]];
    const length = distance(start, end);
    if (length < MIN_SEGMENT_M) continue;
    const direction: PlanPoint = [(end[0] - start[0]) / length, (end[1] - start[1]) / length];
    for (; nextSpotM < length; nextSpotM += LAMP.spacing) {
      const roadCenter = offsetPoint(start, direction, nextSpotM);
      spots.push({ roadCenter, direction, segmentEnd, share: nextSpotM / length });
    }
    nextSpotM -= length;
  }
  return spots;
}

/** Creates a lamp at the kerb on the right, with its arm towards the road. */
function createLamp(road: RoadSegment, spot: LampSpot, surface: RoadSurface): MotorwayLamp {
  const { roadCenter, direction, segmentEnd, share } = spot;
  const kerbOffset = (road.width ?? DEFAULT_ROAD_WIDTH_M) / 2 + LAMP.beyondKerb;
  const [x, z] = offsetPoint(roadCenter, direction, 0, kerbOffset);
  const [alongX, alongZ] = direction;
  return {
    x,
    y: surface.at(road, segmentEnd, share),
    z,
    dx: alongZ,
    dz: -alongX,
    height: LAMP.height,
    road_id: road.id,
    road_name: road.name ?? '',
    cx: roadCenter[0],
    cz: roadCenter[1],
  };
}

/**
 * Moves lamps out of lanes, and to the height at which their roads are drawn. Leaves out lamps without a free position.
 */
function* placeLampsOnRoadsInSlices(lamps: readonly MotorwayLamp[], model: SceneModel): SlicedBuild<MotorwayLamp[]> {
  const groundAt = (x: number, z: number) => terrainHeightAt(model, x, z);
  const placedLamps = yield* placeLampsInSlices(lamps.map(createLampToPlace), { roads: model.groups.roads, groundAt });
  return lamps.flatMap((lamp, i) => {
    const placed = placedLamps[i];
    return placed ? createMovedLamp(lamp, placed) : [];
  });
}

/** Lists the positions to try for a lamp: both kerbs, then positions farther and farther from the road. */
function createLampToPlace(lamp: MotorwayLamp): LampToPlace {
  const { x, y, z, dx: towardsRoadX, dz: towardsRoadZ, height, road_id: roadId } = lamp;
  const roadCenter: PlanPoint = [lamp.cx, lamp.cz];
  const outwardPositions = OUTWARD_OFFSETS_M.map((out): PlanPoint => [x - out * towardsRoadX, z - out * towardsRoadZ]);
  return { candidates: [...bothKerbs([x, z], roadCenter), ...outwardPositions], roadCenter, y, height, roadId };
}

/** Returns a copy of a lamp at its new position. The arm is turned if that is on the other side of the road. */
function createMovedLamp(lamp: MotorwayLamp, { foot: [x, z], y }: PlacedLamp): MotorwayLamp {
  const { cx: roadX, cz: roadZ, dx: armX, dz: armZ } = lamp;
  const pointsToRoad = (roadX - x) * armX + (roadZ - z) * armZ > 0;
  return pointsToRoad ? { ...lamp, x, y, z } : { ...lamp, x, y, z, dx: -armX, dz: -armZ };
}

/** Removes lamps that stand close to an earlier lamp of the list, or to one of `existingLamps`. */
function removeDuplicateLamps(lamps: readonly MotorwayLamp[], existingLamps: readonly LampFoot[]): MotorwayLamp[] {
  const kept = new Map<string, MotorwayLamp>();
  for (const lamp of lamps) {
    const { x, y, z } = lamp;
    const key = [x / ONE_LAMP_CELL_M.plan, z / ONE_LAMP_CELL_M.plan, y / ONE_LAMP_CELL_M.height].map(Math.round).join();
    if (!kept.has(key) && !existingLamps.some((other) => isNearLamp(other, x, y, z))) kept.set(key, lamp);
  }
  return [...kept.values()];
}

const isNearLamp = (other: LampFoot, x: number, y: number, z: number): boolean =>
  Math.abs(other.x - x) <= OTHER_LAMP_RANGE_M.distance && // avoids the square root for most lamps
  Math.abs(other.y - y) <= OTHER_LAMP_RANGE_M.height &&
  Math.hypot(other.x - x, other.z - z) <= OTHER_LAMP_RANGE_M.distance;

/** Adds the lamps to the scene. Returns a function that sets their brightness, from 0 (off) to 1. */
function addLamps(root: Group, lamps: readonly MotorwayLamp[]): (level: number) => void {
  const poleMaterial = new MeshStandardMaterial({ color: 0x7c868d, roughness: 0.8 });
  const headMaterial = new MeshStandardMaterial({ color: 0xd8dfd8, emissive: STYLE.color, emissiveIntensity: 0 });
  addLampPosts(root, lamps, STYLE, { pole: poleMaterial, head: headMaterial });
  const lightPools = buildLightPools(lamps);
  const glow = createSoftLights(createLampPostLights(lamps, STYLE), GLOW);
  root.add(lightPools, glow);

  function setBrightness(level: number): void {
    headMaterial.emissiveIntensity = FULL_LEVEL.head * level;
    lightPools.material.opacity = FULL_LEVEL.pool * level;
    lightPools.visible = level > MIN_VISIBLE_LEVEL;
    glow.visible = level > MIN_VISIBLE_LEVEL;
    glow.material.uniforms.brightness.value = GLOW.brightness * level;
  }
  return setBrightness;
}

/** Builds the light on the road: a disc below each lamp, which fades towards its edge. */
function buildLightPools(lamps: readonly MotorwayLamp[]): InstancedMesh<CircleGeometry, MeshBasicMaterial> {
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
  const rotation = new Quaternion();
  const up = new Vector3(0, 1, 0);
  const size = new Vector3(POOL.across, 1, POOL.along);
  const position = new Vector3();
  lamps.forEach(({ cx, y, cz, dx, dz }, i) => {
    rotation.setFromAxisAngle(up, -Math.atan2(dz, dx));
    pools.setMatrixAt(i, matrix.compose(position.set(cx, y + POOL.aboveRoad, cz), rotation, size));
  });
  pools.computeBoundingSphere();
  return pools;
}
