import { MathUtils } from 'three';
import {
  distance,
  midpoint,
  type PlanBounds,
  type PlanPoint,
  type PolygonSet,
  pointInPolygon,
  pointInPolygonSet,
  range,
} from '../../../core/plan';
import { BOTH_SIDES } from '../../../scene/blocks/geometry/scene-objects';
import type { LampPost } from '../../../scene/blocks/lights/lamp-posts';
import type { RoadSegment } from '../../../scene/blocks/roads/surfaces';
import type { AirportSceneData, ParkingArea } from '../../../scene/contracts/scene-data';
import { roadElevations, roadWidth } from '../roads/lines';
import { createNearRoadTest, isGroundRoad, type NearRoadTest } from '../roads/proximity';
import { p4AnnexLayout, sceneToTerminal } from '../terminals/terminal-frames';
import { parkingAngle, parkingAxes } from './stalls';

export type ParkingLamp = LampPost & {
  /** Radius of the lamp's pool of light. */
  reach: number;
  /** Centre of the pool of light, if it isn't at the lamp's foot. */
  poolX?: number;
  poolZ?: number;
  /** Id of the car park that the lamp lights. */
  parking?: string;
  road?: RoadSegment['id'];
};
export type ParkingLampLayout = {
  lots: { id: string; name: string; lamps: ParkingLamp[] }[];
  road: ParkingLamp[];
  /**
   * Lights of roads below Terminal 2's roofs. Only their pools of light are drawn, because there is no room for posts.
   */
  roofed: ParkingLamp[];
};

// The lamps are not surveyed. Their heights and spacings are typical of such car parks and roads.
const LIT_CAR_PARK = /^[1-4]號停車場$/;
const CAR_PARK_LAMP = { height: 9, reach: 28, minRoadDistance: 0.5, pavedMargin: 0.2 };
/** Distances of the first and the last lamps from the edges of a car park. */
const MARGIN = { firstAcross: 10.1, firstAlong: 2.65, lastAcross: 3, lastAlong: 2 };
const LAMP_GRIDS = [
  { spacingAcross: 30, spacingAlong: 32.4, minDistance: 0 },
  { spacingAcross: 15, spacingAlong: 10.8, minDistance: 23 }, // fills the gaps between the lamps of the first grid
];
const ROAD_LAMP = { height: 8, reach: 24, first: 20, spacing: 42, kerb: 0.6, minRoadDistance: 0.35, minDistance: 23 };
const MIN_PIECE_M = 0.01;
const STOREY_M = 3; // if two roads above each other are at least this far apart, each has lights of its own
const LOWEST_ROAD_M = -0.2;
const CENTRAL_LANDSIDE: PlanBounds = [-340, 1100, -240, 180];
const AREA_MARGIN_M = 40; // lamp posts may stand this far outside the area
const BUILDINGS = new Set(['terminal', 'concourse', 'building', 'tower', 'hangar', 'connector']);

/** A box in Terminal 2's coordinates that lamps must not touch. */
type Volume = { center: Readonly<PlanPoint>; width: number; depth: number; bottom: number; top: number };
const { center, size, linkCenter, linkSize, linkBase, frontageCenter, frontageWidth, frontageDepth } = p4AnnexLayout;
const t2AnnexVolumes: readonly Volume[] = [
  { center, width: size[0] + 1, depth: size[2] + 1, bottom: 0, top: size[1] + 0.5 },
  {
    center: linkCenter,
    width: linkSize[0],
    depth: linkSize[2],
    bottom: linkBase - 0.5,
    top: linkBase + linkSize[1],
  },
  { center: frontageCenter, width: frontageWidth, depth: frontageDepth, bottom: 0, top: 16.58 },
];
/** Parts of Terminal 2 above its roads. They are missing in the mapped outlines. Lamp posts below would hit them. */
const T2_PARTS_ABOVE_ROADS: readonly Volume[] = [
  { center: [-79.5, 0], width: 35, depth: 176, bottom: 7, top: 25.3 }, // the departures deck and its glass screen
  { center: [82, 0], width: 40, depth: 176, bottom: 5, top: 25.3 }, // the coach station
  { center: [0, 0], width: 126, depth: 222, bottom: 5, top: 34 },
  { center: [10, -140], width: 128, depth: 62, bottom: 5, top: 27 }, // the wings, whose annexes span the road
  { center: [10, 140], width: 128, depth: 62, bottom: 5, top: 27 },
];
const ARM = { length: 2.15, room: 0.25 };

type LampSite = {
  roads: readonly RoadSegment[];
  nearGroundRoad: NearRoadTest;
  insideAirportBuilding(x: number, z: number): boolean;
};

/** Plans the lamps of car parks 1 to 4 and of the roads between the terminals. */
export function planParkingLamps(data: AirportSceneData): ParkingLampLayout {
  const buildings = data.features.flatMap(({ kind, points }) => (points && BUILDINGS.has(kind) ? [points] : []));
  const [minX, maxX, minZ, maxZ] = CENTRAL_LANDSIDE;
  const area: PlanBounds = [minX - AREA_MARGIN_M, maxX + AREA_MARGIN_M, minZ - AREA_MARGIN_M, maxZ + AREA_MARGIN_M];
  const site: LampSite = {
    roads: data.roads,
    nearGroundRoad: createNearRoadTest(data.roads, area, isGroundRoad),
    insideAirportBuilding: (x, z) => buildings.some((outline) => pointInPolygon(outline, x, z)),
  };
  const lots = data.parking
    .filter(({ name }) => LIT_CAR_PARK.test(name))
    .map((parking) => ({
      id: parking.id,
      name: parking.name,
      lamps: planCarParkLamps(parking, data.surfaceLayout?.parking?.[parking.id] ?? [[parking.points]], site),
    }));
  return { lots, ...planRoadLamps(site) };
}

function planCarParkLamps({ id, points }: ParkingArea, surface: PolygonSet, site: LampSite): ParkingLamp[] {
  const angle = parkingAngle(points);
  const { along, across, toScene } = parkingAxes(points, angle);
  const [dx, dz] = [Math.cos(angle), Math.sin(angle)];
  const { height, reach, minRoadDistance, pavedMargin } = CAR_PARK_LAMP;
  const isPaved = (x: number, z: number) =>
    BOTH_SIDES.every((sideX) =>
      BOTH_SIDES.every((sideZ) => pointInPolygonSet(surface, x + sideX * pavedMargin, z + sideZ * pavedMargin)),
    );
  const isFree = (x: number, z: number) =>
    pointInPolygon(points, x, z) &&
    isPaved(x, z) &&
    !site.insideAirportBuilding(x, z) &&
    !site.nearGroundRoad(x, z, minRoadDistance);
  const lamps: ParkingLamp[] = [];
  for (const { spacingAcross, spacingAlong, minDistance } of LAMP_GRIDS) {
    const acrossPositions = range(across[0] + MARGIN.firstAcross, across[1] - MARGIN.lastAcross, spacingAcross);
    const alongPositions = range(along[0] + MARGIN.firstAlong, along[1] - MARGIN.lastAlong, spacingAlong);
    const places = acrossPositions.flatMap((acrossM) => alongPositions.map((alongM) => toScene(alongM, acrossM)));
    for (const [x, z] of places) {
      const lamp = { x, y: 0, z, dx, dz, height, reach, parking: id };
      if (isFree(x, z) && !isNearLamp(lamps, lamp, minDistance) && !clashesWithT2Annex(lamp)) lamps.push(lamp);
    }
  }
  return lamps;
}

const isNearLamp = (lamps: readonly ParkingLamp[], { x, z }: ParkingLamp, minDistance: number): boolean =>
  lamps.some((lamp) => Math.hypot(lamp.x - x, lamp.z - z) < minDistance);

function planRoadLamps(site: LampSite): Pick<ParkingLampLayout, 'road' | 'roofed'> {
  const lamps: ParkingLamp[] = [];
  const roofed: ParkingLamp[] = [];
  for (const road of site.roads) {
    if (road.buried || road.covered || road.service === 'parking_aisle' || road.service === 'apron') continue;
    const heights = roadElevations(road);
    let nextLampAt = ROAD_LAMP.first;
    for (let i = 1; i < road.points.length; i++) {
      const [a, b] = [road.points[i - 1], road.points[i]];
      const length = distance(a, b);
      if (length < MIN_PIECE_M) continue;
      const direction: PlanPoint = [(b[0] - a[0]) / length, (b[1] - a[1]) / length];
      for (; nextLampAt < length; nextLampAt += ROAD_LAMP.spacing) {
        const roadPoint: PlanPoint = [a[0] + direction[0] * nextLampAt, a[1] + direction[1] * nextLampAt];
        const y = MathUtils.lerp(heights[i - 1], heights[i], nextLampAt / length);
        if (!isLitRoad(roadPoint, y, site)) continue;
        const { height, reach, minDistance } = ROAD_LAMP;
        const lampOnRoad = { x: roadPoint[0], y, z: roadPoint[1], dx: 0, dz: 0, height, reach, road: road.id };
        const isBelowRoof = touchesAny(T2_PARTS_ABOVE_ROADS, lampOnRoad);
        if (isBelowRoof) {
          const lampsOfStorey = roofed.filter((other) => Math.abs(other.y - y) < STOREY_M);
          if (!isNearLamp(lampsOfStorey, lampOnRoad, minDistance)) roofed.push(lampOnRoad);
        } else {
          const lamp = planLampBesideRoad(road, roadPoint, y, direction, site);
          if (lamp && !isNearLamp(lamps, lamp, minDistance)) lamps.push(lamp);
        }
      }
      nextLampAt -= length;
    }
  }
  return { road: lamps, roofed };
}

function isLitRoad([x, z]: PlanPoint, y: number, { insideAirportBuilding }: LampSite): boolean {
  const [minX, maxX, minZ, maxZ] = CENTRAL_LANDSIDE;
  return x >= minX && x <= maxX && z >= minZ && z <= maxZ && y >= LOWEST_ROAD_M && !insideAirportBuilding(x, z);
}

/** Plans a lamp that lights a point of a road. It stands at the right kerb, or at the left one if there is no room. */
function planLampBesideRoad(
  road: RoadSegment,
  [litX, litZ]: PlanPoint,
  y: number,
  [roadDx, roadDz]: PlanPoint,
  site: LampSite,
): ParkingLamp | undefined {
  const { height, reach, kerb, minRoadDistance } = ROAD_LAMP;
  const distanceFromMiddle = roadWidth(road) / 2 + kerb;
  for (const side of [1, -1]) {
    const [outwardX, outwardZ] = [-roadDz * side, roadDx * side];
    const [x, z] = [litX + outwardX * distanceFromMiddle, litZ + outwardZ * distanceFromMiddle];
    if (site.insideAirportBuilding(x, z) || site.nearGroundRoad(x, z, minRoadDistance)) continue;
    const armDirection = { dx: -outwardX, dz: -outwardZ };
    const lamp = { x, y, z, ...armDirection, height, reach, road: road.id, poolX: litX, poolZ: litZ };
    if (!clashesWithT2Annex(lamp) && !touchesAny(T2_PARTS_ABOVE_ROADS, lamp)) return lamp;
  }
  return undefined;
}

export const clashesWithT2Annex = (lamp: LampPost): boolean => touchesAny(t2AnnexVolumes, lamp);

/** Whether a lamp's post or arm touches one of the volumes. */
function touchesAny(volumes: readonly Volume[], { x, y, z, dx, dz, height }: LampPost): boolean {
  const foot = sceneToTerminal('T2', x, z);
  const tip = sceneToTerminal('T2', x + dx * ARM.length, z + dz * ARM.length);
  const [middleX, middleZ] = midpoint(foot, tip);
  const [halfX, halfZ] = [Math.abs(foot[0] - tip[0]) / 2 + ARM.room, Math.abs(foot[1] - tip[1]) / 2 + ARM.room];
  return volumes.some(
    (volume) =>
      Math.abs(middleX - volume.center[0]) <= volume.width / 2 + halfX &&
      Math.abs(middleZ - volume.center[1]) <= volume.depth / 2 + halfZ &&
      y <= volume.top &&
      y + height >= volume.bottom,
  );
}
