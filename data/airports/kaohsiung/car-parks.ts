import type { ParkingIsland, ParkingStall } from '../../../app/src/airports/kaohsiung/landside/layout';
import type { KaohsiungFeature } from '../../../app/src/airports/kaohsiung/scene-data';
import {
  centroid,
  distance,
  nearestPointOnPolyline,
  offsetPoint,
  type PlanPoint,
  type Polyline,
  pointInPolygon,
  segmentsOf,
} from '../../../app/src/core/plan';
import type { ParkingArea } from '../../../app/src/scene/contracts/scene-data';
import { roundPoint, simplifyLine } from '../../lib/plan';
import { createObstacleMap, createOccupiedLots, type Lot, lotCorners } from '../../surroundings/obstacles';
import type { NumberedRoad } from './roads';

/** The car parks between the terminals and the road along the airport. Their outlines follow the mapped lanes. */
export const kaohsiungParking: readonly ParkingArea[] = [
  {
    id: 'PARKING-WEST',
    name: '國際航廈停車場',
    type: 'surface',
    // biome-ignore format: one outline
    points: [[-1258, 675], [-900, 684], [-900, 765], [-1150, 759], [-1225, 748], [-1258, 716]],
  },
  {
    id: 'PARKING-EAST',
    name: '國內航廈停車場',
    type: 'surface',
    // biome-ignore format: one outline
    points: [[-888, 686], [-848, 688], [-826, 710], [-768, 728], [-654, 734], [-372, 743], [-372, 784], [-888, 766]],
  },
];

export const parkingFeatures: readonly KaohsiungFeature[] = kaohsiungParking.map(({ id, name, type, points }) => ({
  id,
  kind: 'parking',
  name,
  type,
  center: roundPoint(centroid(points)),
  points,
  height: 0,
  architecture: '平面停車場；範圍依車道目測繪製。',
}));

// In metres.
const STALL = { width: 2.5, depth: 5, fromKerb: 0.35 };
const ROW_ISLAND = { length: 25, gap: 5, depth: 1.8, behindStalls: 0.1 };
const ROUND_ISLAND = { fromKerb: 1, sides: 24 };
const MIN_CIRCLE_POINTS = 12; // aisles that form a ring with fewer points are not round
const TOLERANCE_M = 0.8; // parts of an aisle that deviate less than this from a straight line count as straight
const MIN_STRAIGHT_LENGTH = 12;
const STALL_CLEARANCE = -0.05; // so that neighbouring stalls share a stripe

/** A straight part of an aisle. */
type StraightAisle = { from: PlanPoint; to: PlanPoint; halfWidth: number };

/**
 * Places stalls along both sides of every aisle, and planted strips behind them, wherever there is no lane or building.
 */
export function fillCarParks(
  roads: readonly NumberedRoad[],
  buildings: readonly Polyline[],
): { stalls: ParkingStall[]; islands: ParkingIsland[] } {
  const aisles = roads.filter(({ service }) => service === 'parking_aisle');
  const islands = aisles.flatMap(createRoundaboutIsland);
  const obstacleMap = createObstacleMap([
    ...roads.map(({ points, width }) => ({ points, clearance: width / 2, closed: false })),
    ...[...buildings, ...islands.map(({ points }) => points)].map((points) => ({
      points,
      clearance: 0.5,
      closed: true,
    })),
  ]);
  const occupied = createOccupiedLots(STALL_CLEARANCE);
  function claimLot(lot: Lot): boolean {
    const isInside = ({ points }: ParkingArea) => lotCorners(lot).every((corner) => pointInPolygon(points, ...corner));
    if (!kaohsiungParking.some(isInside) || !obstacleMap.isFree(lot) || !occupied.isFree(lot)) return false;
    occupied.add(lot);
    return true;
  }

  const straightAisles = aisles
    .flatMap(findStraightParts)
    .sort((a, b) => distance(b.from, b.to) - distance(a.from, a.to));
  const stalls = straightAisles
    .flatMap((aisle) => placeLotsBeside(aisle, STALL.fromKerb, STALL.width, STALL.depth, 0))
    .filter(claimLot);
  const stripOffset = STALL.fromKerb + STALL.depth + ROW_ISLAND.behindStalls;
  const strips = straightAisles.flatMap((aisle) =>
    placeLotsBeside(aisle, stripOffset, ROW_ISLAND.length, ROW_ISLAND.depth, ROW_ISLAND.gap),
  );
  return {
    stalls: stalls.map((lot) => ({
      center: roundPoint(lot.center),
      points: lotCorners(lot).map(roundPoint),
      // The length of a car's model is on its z axis, so the car's x axis is turned parallel to the aisle.
      yaw: Math.round(Math.atan2(-lot.along[1], lot.along[0]) * 1000) / 1000,
    })),
    islands: [
      ...islands,
      ...strips.filter(claimLot).map((lot) => ({ kind: 'parking-row', points: lotCorners(lot).map(roundPoint) })),
    ],
  };
}

/** Returns the straight parts of an aisle that are long enough for stalls. */
function findStraightParts({ points, width }: NumberedRoad): StraightAisle[] {
  const halfWidth = width / 2 + TOLERANCE_M / 2;
  return segmentsOf(simplifyLine(points, TOLERANCE_M))
    .filter(([from, to]) => distance(from, to) >= MIN_STRAIGHT_LENGTH)
    .map(([from, to]) => ({ from, to, halfWidth }));
}

/**
 * Returns consecutive lots on both sides of an aisle, for stalls or planted strips. Those on the left are rotated by
 * 180°, so that all of them open towards the aisle.
 */
function placeLotsBeside(
  { from, to, halfWidth }: StraightAisle,
  distanceFromKerb: number,
  width: number,
  depth: number,
  gap: number,
): Lot[] {
  const length = distance(from, to);
  const [ux, uz] = [(to[0] - from[0]) / length, (to[1] - from[1]) / length];
  return [-1, 1].flatMap((side) =>
    Array.from({ length: Math.floor((length + gap) / (width + gap)) }, (_, i): Lot => {
      const along = i * (width + gap) + width / 2;
      const across = side * (halfWidth + distanceFromKerb + depth / 2);
      return { center: offsetPoint(from, [ux, uz], along, across), along: [ux * side, uz * side], width, depth };
    }),
  );
}

/** Returns the lawn inside a circular aisle, and nothing for other aisles. */
function createRoundaboutIsland({ points, width }: NumberedRoad): ParkingIsland[] {
  const isRing = distance(points[0], points.at(-1)!) === 0;
  if (!isRing || points.length < MIN_CIRCLE_POINTS) return [];
  const [x, z] = centroid(points.slice(1));
  if (!kaohsiungParking.some((park) => pointInPolygon(park.points, x, z))) return [];
  const radius = nearestPointOnPolyline(points, [x, z]).distance - width / 2 - ROUND_ISLAND.fromKerb;
  const outline = Array.from({ length: ROUND_ISLAND.sides }, (_, i) => {
    const turn = (2 * Math.PI * i) / ROUND_ISLAND.sides;
    return roundPoint([x + radius * Math.cos(turn), z + radius * Math.sin(turn)]);
  });
  return [{ kind: 'roundabout', points: outline }];
}
