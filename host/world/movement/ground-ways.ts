import type { AirportCode } from '../../../app/src/core/capabilities';
import { apart, moved, type RegionPoint } from '../region';
import type { Performance } from '../timetable/fleet';
import { boxesTouch, meetsOnTheWay } from '../timetable/reservations';
import { isHeadwind, prevailingWind } from '../weather';
import { type Airfield, airfieldOf, type RunwayEnd, type Stand } from './airfield';
import { arrivalMove, departureMove, type GroundMove, noseCourse, parkedPoint } from './ground-moves';
import { MANNERS } from './manners';

type MoveKind = GroundMove['kind'];

/** An aircraft on a stand. */
export type Place = { stand: Stand; performance: Performance };

const moves = new Map<Performance, Map<string, GroundMove | undefined>>();

/** An aircraft's way between a stand and a runway; sought once. */
export function moveFor(
  airfield: Airfield,
  { stand, performance }: Place,
  end: RunwayEnd,
  kind: MoveKind,
  manner = MANNERS[0],
) {
  let known = moves.get(performance);
  if (!known) moves.set(performance, (known = new Map()));
  const key = [airfield.icao, stand.ref, end.name, kind, MANNERS.indexOf(manner)].join(' ');
  if (!known.has(key))
    known.set(key, (kind === 'arrival' ? arrivalMove : departureMove)(airfield, stand, end, performance, manner));
  return known.get(key);
}

/** The runway ends that face the wind; where there are two, arrivals and departures each prefer their own. */
export function runwayOptions({ icao, runways }: Airfield, seconds: number, kind: MoveKind): RunwayEnd[] {
  const wind = prevailingWind(icao, seconds);
  const facing = runways.map((ends) => ends.find(({ course }) => isHeadwind(course, wind)) ?? ends[0]);
  return kind === 'arrival' ? facing : facing.reverse();
}

const NEIGHBOUR_M = 220;
const numbers = new Map<Stand, Map<Performance, number>>();
const inTheWay = new Map<string, Map<number, boolean>>();
const MOST_PLACES = 2 ** 20;
let count = 0;

/** The same number for the same kind of aircraft on the same stand. */
function numberOf({ stand, performance }: Place): number {
  let known = numbers.get(stand);
  if (!known) numbers.set(stand, (known = new Map()));
  let number = known.get(performance);
  if (number === undefined) known.set(performance, (number = count++));
  return number;
}

const BEHIND_M = 90;
const BESIDE_M = 24;
const near = new Map<number, boolean>();

/** A quick look at the ground behind both, before their ways are worked out. */
function mayMeet(one: Place, other: Place, key: number): boolean {
  let may = near.get(key);
  if (may === undefined) {
    const isBehind = (parked: Place, moving: Place) => {
      const { point, box } = parkedPlace(parked);
      const { point: own, box: ownBox } = parkedPlace(moving);
      const lane = { ...ownBox, length: ownBox.length + BEHIND_M };
      const east = point[0] - own[0] + (ownBox.sin * BEHIND_M) / 2;
      const north = point[1] - own[1] + (ownBox.cos * BEHIND_M) / 2;
      return boxesTouch(lane, box, east, north, 0, BESIDE_M);
    };
    near.set(key, (may = isBehind(one, other) || isBehind(other, one)));
  }
  return may;
}

/** Whether one of two parked aircraft could not come or go past the other, with the runways in use at that time. */
export function blocksTheWay(icao: AirportCode, one: Place, other: Place, seconds: number): boolean {
  if (apart(one.stand.axis[0], other.stand.axis[0]) > NEIGHBOUR_M) return false;
  const [low, high] = [numberOf(one), numberOf(other)].sort((left, right) => left - right);
  const key = low * MOST_PLACES + high;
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
        return move !== undefined && meetsOnTheWay(move, moving.performance, parkedPlace(parked));
      });
    known.set(key, (blocks = stops(one, other) || stops(other, one)));
  }
  return blocks;
}

/** Where an aircraft stands, as a box from above. */
export function parkedPlace({ stand, performance }: Place) {
  const { length, span } = performance;
  const course = (noseCourse(stand) * Math.PI) / 180;
  return {
    point: parkedPoint(stand, performance),
    box: { length, span, sin: Math.sin(course), cos: Math.cos(course) },
  };
}

const PASSING_M = 4.5;
const tails = new Map<string, boolean>();

/** Whether an aircraft of the largest kind there can pass behind one on a stand, however long that stays. */
export function leavesLaneFree(icao: AirportCode, { stand, performance }: Place): boolean {
  const key = [icao, stand.ref, performance.length].join(' ');
  let isFree = tails.get(key);
  if (isFree === undefined) {
    const tail = moved(parkedPoint(stand, performance), noseCourse(stand) + 180, performance.length / 2);
    isFree = airfieldOf(icao).taxiways.pieces.every(
      ([from, to]) => distanceToPiece(tail, from, to) > stand.span / 2 + PASSING_M,
    );
    tails.set(key, isFree);
  }
  return isFree;
}

export function distanceToPiece(point: RegionPoint, from: RegionPoint, to: RegionPoint): number {
  const length = apart(from, to) || 1;
  const along = ((point[0] - from[0]) * (to[0] - from[0]) + (point[1] - from[1]) * (to[1] - from[1])) / length;
  const share = Math.min(1, Math.max(0, along / length));
  return apart(point, [from[0] + (to[0] - from[0]) * share, from[1] + (to[1] - from[1]) * share]);
}
