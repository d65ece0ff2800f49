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
import { createRoadProximity, isGroundRoad, type RoadProximity } from '../roads/proximity';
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
const CAR_PARK_LAMP = { height: 9, reach: 28, fromRoad: 0.5, surfaceAround: 0.2 };
const GRID = { firstAcross: 10.1, firstAlong: 2.65, endAcross: 3, endAlong: 2 };
const GRIDS = [
  { across: 30, along: 32.4, apart: 0 },
  { across: 15, along: 10.8, apart: 23 }, // fills the gaps between the lamps of the first grid
];
const ROAD_LAMP = { height: 8, reach: 24, first: 20, spacing: 42, kerb: 0.6, fromRoad: 0.35, apart: 23 };
const MIN_PIECE_M = 0.01;
const STOREY_M = 3; // minimum height between two of Terminal 2's stacked roads at which each has lights of its own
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
/** Parts of Terminal 2 above its roads, which the mapped outlines don't include. */
const T2_ROOFS: readonly Volume[] = [
  { center: [-79.5, 0], width: 35, depth: 176, bottom: 7, top: 25.3 }, // the departures deck and its glass screen
  { center: [82, 0], width: 40, depth: 176, bottom: 5, top: 25.3 }, // the coach station
  { center: [0, 0], width: 126, depth: 222, bottom: 5, top: 34 },
  { center: [10, -140], width: 128, depth: 62, bottom: 5, top: 27 }, // the wings, whose annexes span the road
  { center: [10, 140], width: 128, depth: 62, bottom: 5, top: 27 },
];
const ARM = { length: 2.15, room: 0.25 };

type LampSite = {
  roads: readonly RoadSegment[];
  nearGroundRoad: RoadProximity;
  insideAirportBuilding(x: number, z: number): boolean;
};

/** Plans the lamps of the numbered car parks and of the roads between the terminals. */
export function planParkingLamps(data: AirportSceneData): ParkingLampLayout {
  const buildings = data.features.flatMap(({ kind, points }) => (points && BUILDINGS.has(kind) ? [points] : []));
  const [minX, maxX, minZ, maxZ] = CENTRAL_LANDSIDE;
  const area: PlanBounds = [minX - AREA_MARGIN_M, maxX + AREA_MARGIN_M, minZ - AREA_MARGIN_M, maxZ + AREA_MARGIN_M];
  const site: LampSite = {
    roads: data.roads,
    nearGroundRoad: createRoadProximity(data.roads, area, isGroundRoad),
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
  const { height, reach, fromRoad, surfaceAround } = CAR_PARK_LAMP;
  const isPaved = (x: number, z: number) =>
    BOTH_SIDES.every((sideX) =>
      BOTH_SIDES.every((sideZ) => pointInPolygonSet(surface, x + sideX * surfaceAround, z + sideZ * surfaceAround)),
    );
  const lamps: ParkingLamp[] = [];
  for (const grid of GRIDS) {
    const rows = range(across[0] + GRID.firstAcross, across[1] - GRID.endAcross, grid.across);
    const columns = range(along[0] + GRID.firstAlong, along[1] - GRID.endAlong, grid.along);
    for (const [x, z] of rows.flatMap((row) => columns.map((column) => toScene(column, row)))) {
      const isFree =
        pointInPolygon(points, x, z) &&
        isPaved(x, z) &&
        !site.insideAirportBuilding(x, z) &&
        !site.nearGroundRoad(x, z, fromRoad) &&
        !isCrowded(lamps, x, z, grid.apart);
      const lamp = { x, y: 0, z, dx, dz, height, reach, parking: id };
      if (isFree && !clashesWithT2Annex(lamp)) lamps.push(lamp);
    }
  }
  return lamps;
}

const isCrowded = (lamps: readonly ParkingLamp[], x: number, z: number, apart: number): boolean =>
  lamps.some((lamp) => Math.hypot(lamp.x - x, lamp.z - z) < apart);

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
        const lampBelowRoof = planLampBelowRoof(road, roadPoint, y);
        const lamp = lampBelowRoof ?? planLampBesideRoad(road, roadPoint, y, direction, site);
        const planned = lampBelowRoof ? roofed : lamps;
        const neighbours = lampBelowRoof ? roofed.filter((other) => Math.abs(other.y - y) < STOREY_M) : lamps;
        if (lamp && !isCrowded(neighbours, lamp.x, lamp.z, ROAD_LAMP.apart)) planned.push(lamp);
      }
      nextLampAt -= length;
    }
  }
  return { road: lamps, roofed };
}

function planLampBelowRoof(road: RoadSegment, [x, z]: PlanPoint, y: number): ParkingLamp | undefined {
  const { height, reach } = ROAD_LAMP;
  const lamp = { x, y, z, dx: 0, dz: 0, height, reach, road: road.id };
  const isBelowRoof = overlapsAny(T2_ROOFS, lamp);
  return isBelowRoof ? lamp : undefined;
}

function isLitRoad([x, z]: PlanPoint, y: number, { insideAirportBuilding }: LampSite): boolean {
  const [minX, maxX, minZ, maxZ] = CENTRAL_LANDSIDE;
  return x >= minX && x <= maxX && z >= minZ && z <= maxZ && y >= LOWEST_ROAD_M && !insideAirportBuilding(x, z);
}

/** Plans a lamp on the first kerb that has room for it. */
function planLampBesideRoad(
  road: RoadSegment,
  [poolX, poolZ]: PlanPoint,
  y: number,
  [ux, uz]: PlanPoint,
  site: LampSite,
): ParkingLamp | undefined {
  const { height, reach, kerb, fromRoad } = ROAD_LAMP;
  const aside = roadWidth(road) / 2 + kerb;
  for (const side of [1, -1]) {
    const [outX, outZ] = [-uz * side, ux * side];
    const [x, z] = [poolX + outX * aside, poolZ + outZ * aside];
    if (site.insideAirportBuilding(x, z) || site.nearGroundRoad(x, z, fromRoad)) continue;
    const lamp = { x, y, z, dx: -outX, dz: -outZ, height, reach, road: road.id, poolX, poolZ };
    if (!clashesWithT2Annex(lamp) && !overlapsAny(T2_ROOFS, lamp)) return lamp;
  }
  return undefined;
}

export const clashesWithT2Annex = (lamp: LampPost): boolean => overlapsAny(t2AnnexVolumes, lamp);

function overlapsAny(volumes: readonly Volume[], { x, y, z, dx, dz, height }: LampPost): boolean {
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
