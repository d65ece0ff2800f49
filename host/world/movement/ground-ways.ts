import type { AirportCode } from '../../../app/src/core/capabilities';
import { apart, moved, type RegionPoint } from '../region';
import type { Performance } from '../timetable/fleet';
import { type Box, boxesTouch, meetsOnTheWay } from '../timetable/reservations';
import { isHeadwind, prevailingWind } from '../weather';
import { type Airfield, airfieldOf, type RunwayEnd, type Stand } from './airfield';
import { arrivalMove, departureMove, type GroundMove, noseCourse, parkedPoint } from './ground-moves';
import { MANNERS } from './manners';

type MoveKind = GroundMove['kind'];

/** A kind of aircraft on a stand, and the room that it takes there, seen from above. */
export type Place = {
  stand: Stand;
  performance: Performance;
  point: RegionPoint;
  box: Box;
  number: number;
  moves: Map<string, GroundMove | undefined>;
};

const places = new Map<Stand, Map<Performance, Place>>();
const MAX_PLACES = 2 ** 20;
let count = 0;

/** One record for each kind of aircraft on each stand: planning a day asks for them again and again. */
export function placeOn(stand: Stand, performance: Performance): Place {
  let known = places.get(stand);
  if (!known) places.set(stand, (known = new Map()));
  let place = known.get(performance);
  if (!place) {
    const { length, span } = performance;
    const course = (noseCourse(stand) * Math.PI) / 180;
    place = {
      stand,
      performance,
      point: parkedPoint(stand, performance),
      box: { length, span, sin: Math.sin(course), cos: Math.cos(course) },
      number: count++,
      moves: new Map(),
    };
    known.set(performance, place);
  }
  return place;
}

/** An aircraft's way between a stand and a runway; sought once. */
export function moveFor(
  airfield: Airfield,
  { stand, performance, moves }: Place,
  end: RunwayEnd,
  kind: MoveKind,
  manner = MANNERS[0],
) {
  const key = `${end.name} ${kind} ${MANNERS.indexOf(manner)}`;
  if (!moves.has(key))
    moves.set(key, (kind === 'arrival' ? arrivalMove : departureMove)(airfield, stand, end, performance, manner));
  return moves.get(key);
}

/** The runway ends that face the wind; where there are two, arrivals and departures each prefer their own. */
export function runwayOptions({ icao, runways }: Airfield, seconds: number, kind: MoveKind): RunwayEnd[] {
  const wind = prevailingWind(icao, seconds);
  const facing = runways.map((ends) => ends.find(({ course }) => isHeadwind(course, wind)) ?? ends[0]);
  return kind === 'arrival' ? facing : facing.reverse();
}

const BEHIND_M = 90;
const BESIDE_M = 24;
const near = new Map<number, boolean>();

/** A quick look at the ground behind both, before their ways are worked out. */
function mayMeet(one: Place, other: Place, key: number): boolean {
  let may = near.get(key);
  if (may === undefined) {
    const isBehind = ({ point, box }: Place, { point: own, box: ownBox }: Place) => {
      const lane = { ...ownBox, length: ownBox.length + BEHIND_M };
      const east = point[0] - own[0] + (ownBox.sin * BEHIND_M) / 2;
      const north = point[1] - own[1] + (ownBox.cos * BEHIND_M) / 2;
      return boxesTouch(lane, box, east, north, 0, BESIDE_M);
    };
    near.set(key, (may = isBehind(one, other) || isBehind(other, one)));
  }
  return may;
}

const NEIGHBOUR_M = 220;

/** Whether aircraft on two stands can have to do with one another at all. */
export const areNeighbours = (one: Stand, other: Stand): boolean => apart(one.axis[0], other.axis[0]) <= NEIGHBOUR_M;

const inTheWay = new Map<string, Map<number, boolean>>();

/** Whether one of two parked neighbours could not come or go past the other, with the runways in use at that time. */
export function blocksTheWay(icao: AirportCode, one: Place, other: Place, seconds: number): boolean {
  const key = Math.min(one.number, other.number) * MAX_PLACES + Math.max(one.number, other.number);
  if (!mayMeet(one, other, key)) return false;
  const airfield = airfieldOf(icao);
  const [arrival] = runwayOptions(airfield, seconds, 'arrival');
  const [departure] = runwayOptions(airfield, seconds, 'departure');
  const ends = { arrival, departure };
  let known = inTheWay.get(arrival.name);
  if (!known) inTheWay.set(arrival.name, (known = new Map()));
  let blocks = known.get(key);
  if (blocks === undefined) {
    const stops = (parked: Place, moving: Place) =>
      (['arrival', 'departure'] as const).some((kind) => {
        const move = moveFor(airfield, moving, ends[kind], kind);
        return move !== undefined && meetsOnTheWay(move, moving.performance, parked);
      });
    known.set(key, (blocks = stops(one, other) || stops(other, one)));
  }
  return blocks;
}

const PASSING_M = 4.5;
const WIDEST_WING_M = 32.4; // half the span of a 777-300ER
const lanes = new Map<Place, boolean>();

/**
 * Whether others can pass an aircraft on a stand, however long that stays: behind it those of the largest kind there,
 * before it, where a taxiway runs past a remote stand, anybody.
 */
export function leavesLaneFree(icao: AirportCode, place: Place): boolean {
  let isFree = lanes.get(place);
  if (isFree === undefined) {
    const { stand, point, performance } = place;
    const nose = moved(point, noseCourse(stand), performance.length / 2);
    const tail = moved(point, noseCourse(stand) + 180, performance.length / 2);
    isFree = airfieldOf(icao).taxiways.pieces.every(
      ([from, to]) =>
        distanceToPiece(tail, from, to) > stand.span / 2 + PASSING_M &&
        distanceToPiece(nose, from, to) > WIDEST_WING_M + PASSING_M,
    );
    lanes.set(place, isFree);
  }
  return isFree;
}

export function distanceToPiece(point: RegionPoint, from: RegionPoint, to: RegionPoint): number {
  const length = apart(from, to) || 1;
  const along = ((point[0] - from[0]) * (to[0] - from[0]) + (point[1] - from[1]) * (to[1] - from[1])) / length;
  const share = Math.min(1, Math.max(0, along / length));
  return apart(point, [from[0] + (to[0] - from[0]) * share, from[1] + (to[1] - from[1]) * share]);
}
