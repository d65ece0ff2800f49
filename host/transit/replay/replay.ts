// Computes the GPS positions of a simulated traveller on a planned route, either without mistakes or with one.

import type { GeoPoint } from '../../../app/src/core/geo-frame';
import { haversineMeters } from '../../../app/src/flights/geo-helpers';
import type { JourneyLeg } from '../../../app/src/journeys/routes/journey-responses';
import { isRideLeg } from '../../../app/src/journeys/transit/identity';
import type { TransitLeg } from '../../../app/src/journeys/transit/responses';
import { type RailPattern, railNetwork } from '../../../data/rail/network';
import { type Departure, departuresAt } from '../../../data/rail/timetable/timetable';
import { pointBetween, type ReplayVariant, type TrackPoint } from '../../native/location/tracks';
import { DAY } from '../../world/taipei';
import { toPublicId } from '../metro/catalog';
import type { Offer } from '../offered';
import { trackBetween } from '../planner/places';
import { createTrackWriter, type TrackWriter } from './track-writer';
import { createTunnelTest } from './tunnels';

// a planned metro route begins and ends at a station, so a walk of this length is added at both ends
const STATION_WALK_M = 200;
const WALK_MPS = { usual: 1.3, hurried: 1.9 };
const MIN_DURATION_S = { stop: 20, run: 20, toTheTrain: 15 };
const ALIGHTING_S = 10;
const ARRIVAL_STAY_S = 110; // the track continues for this long after the traveller has reached the destination
const WRONG_RIDE_STOPS = 2;
// the phone keeps its position for this long after a train enters a tunnel, so that the app can notice that the
// traveller is on the train
const TUNNEL_SIGNAL_S = 45;

/**
 * A part of the planned route: a walk or a ride. `departure` is in Unix seconds. It is only set if the traveller has to
 * leave at that time.
 */
type Stage = {
  isRide: boolean;
  from: GeoPoint;
  to: GeoPoint;
  seconds: number;
  departure?: number;
  /** When the train or bus leaves each stop on the way, in seconds after the start of this ride. */
  callsS: number[];
  metro?: { pattern: RailPattern; boarding: string; alighting: string };
};

function findMetroPattern({ pattern_id, stations = [] }: TransitLeg | JourneyLeg): Stage['metro'] {
  const pattern = railNetwork().patterns.find(({ id }) => toPublicId(id) === pattern_id);
  const [boarding, alighting] = [stations[0], stations.at(-1)].map((wanted) =>
    pattern?.stations.find((id) => toPublicId(id) === wanted),
  );
  return pattern && boarding && alighting ? { pattern, boarding, alighting } : undefined;
}

function createStage(leg: TransitLeg | JourneyLeg): Stage {
  const kind = { isRide: isRideLeg(leg), metro: findMetroPattern(leg) };
  if ('from' in leg) {
    const departure = Date.parse(leg.scheduled_departure_at) / 1000;
    const calls = (leg.intermediate_stops ?? []).map((stop) => Date.parse(stop.scheduled_departure_at ?? '') / 1000);
    const callsS = calls.filter(Number.isFinite).map((call) => call - departure);
    return { ...kind, from: leg.from, to: leg.to, seconds: leg.duration_seconds, departure, callsS };
  }
  const stops = leg.stops as readonly GeoPoint[];
  return { ...kind, from: stops[0], to: stops[stops.length - 1], seconds: leg.travel_seconds ?? 0, callsS: [] };
}

function createStages(offer: Offer): Stage[] {
  const stages = offer.legs.filter(({ mode }) => mode !== 'wait').map(createStage);
  const isDoorToDoor = 'summary' in offer; // only routes of the journey planner have a summary; metro routes do not
  return isDoorToDoor ? stages : addWalksAtEnds(stages, offer.legs);
}

/** Adds a walk to the first station and one from the last station. */
function addWalksAtEnds(stages: readonly Stage[], legs: Offer['legs']): Stage[] {
  const walkPointBeside = (station: GeoPoint, line: readonly GeoPoint[], otherwise: GeoPoint): GeoPoint => {
    // Let the walk follow the direction of the railway line, because there is mostly a street above or below it.
    const towards = line.find((point) => haversineMeters(point, station) > STATION_WALK_M / 2) ?? otherwise;
    const share = STATION_WALK_M / Math.max(1, haversineMeters(towards, station));
    return pointBetween(station, towards, share);
  };
  const first = stages[0];
  const last = stages[stages.length - 1];
  const lineOf = (leg: Offer['legs'][number]) => leg.geometry?.coordinates ?? [];
  const home = walkPointBeside(first.from, lineOf(legs[0]), first.to);
  const goal = walkPointBeside(last.to, lineOf(legs[legs.length - 1]).toReversed(), last.from);
  const walk = { isRide: false, seconds: STATION_WALK_M / WALK_MPS.usual, callsS: [] };
  return [{ ...walk, from: home, to: first.from }, ...stages, { ...walk, from: last.to, to: goal }];
}

/** The train that the traveller takes. `last` is the index of the stop where the traveller gets off. */
type Ride = { train: Departure; last: number; isWrong: boolean };

function chooseRide(
  { pattern, boarding, alighting }: NonNullable<Stage['metro']>,
  readyAt: number,
  variant: ReplayVariant,
) {
  const trains = departuresAt(boarding, readyAt, readyAt + DAY);
  const createWrongRide = (train: Departure, from: number): Ride | undefined => {
    const last = Math.min(from + WRONG_RIDE_STOPS, train.trip.stops.length - 1);
    return last > from ? { train, last, isWrong: true } : undefined;
  };
  const opposite = trains.find(({ trip }) => trip.line === pattern.line && trip.direction !== pattern.direction);
  const wrongWay = variant === 'wrong-way' && opposite && createWrongRide(opposite, opposite.stopIndex);
  if (wrongWay) return wrongWay;
  for (const train of trains.filter(({ trip }) => trip.pattern === pattern)) {
    const last = train.trip.stops.findIndex(({ station }, index) => index > train.stopIndex && station === alighting);
    if (last >= 0) return (variant === 'past-stop' && createWrongRide(train, last)) || { train, last, isWrong: false };
  }
  return undefined;
}

function writeRide(writer: TrackWriter, { train, last }: Ride, variant: ReplayVariant): void {
  const { trip, midnight, stopIndex, departure } = train;
  const pattern = trip.pattern!;
  const isUnderground = variant === 'tunnels' ? createTunnelTest(pattern) : undefined;
  const isSilent = (place: GeoPoint, time: number) =>
    time > departure + TUNNEL_SIGNAL_S && isUnderground?.(place) === true;
  let stationIndex = pattern.stations.indexOf(trip.stops[stopIndex].station);
  for (let index = stopIndex; index < last; index++) {
    const [stop, next] = [trip.stops[index], trip.stops[index + 1]];
    const nextStationIndex = pattern.stations.indexOf(next.station, stationIndex + 1);
    // Some timetables have the same time for arrival and departure, but the train still has to stand at the stop for a
    // while.
    const arrival = midnight + Math.min(next.arrival, next.departure - MIN_DURATION_S.stop);
    writer.waitUntil(midnight + stop.departure);
    writer.rideAlong(
      trackBetween(pattern, stationIndex, nextStationIndex),
      Math.max(MIN_DURATION_S.run, arrival - writer.time()),
      isSilent,
    );
    stationIndex = nextStationIndex;
  }
}

/**
 * Simulates a ride for which the plan has no track. The train or bus drives in a straight line, and stops on the way
 * where the times suggest.
 */
function writeStraightRide(writer: TrackWriter, { from, to, seconds, callsS }: Stage): void {
  const startedAt = writer.time();
  const lastDepartureS = seconds + MIN_DURATION_S.stop; // of the train or bus, after the traveller has got off
  for (const departureS of [...callsS, lastDepartureS]) {
    const stop = pointBetween(from, to, Math.min(1, departureS / seconds));
    const arrivesAt = startedAt + departureS - MIN_DURATION_S.stop;
    const runS = arrivesAt - writer.time();
    writer.rideAlong([writer.here(), stop], Math.max(MIN_DURATION_S.run, runS));
    if (departureS < seconds) writer.waitUntil(startedAt + departureS);
  }
}

/**
 * Returns the GPS positions of a simulated traveller on a planned route. Metros follow their real tracks and
 * timetables. Other trains and buses drive straight from stop to stop.
 */
export function createReplayTrack(offer: Offer, start: number, variant: ReplayVariant): TrackPoint[] {
  const stages = createStages(offer);
  const writer = createTrackWriter(stages[0].from, start);
  for (const stage of stages) {
    const { isRide, to, seconds, departure, metro } = stage;
    if (!isRide) {
      // The planned time of a walk includes stairs and ticket gates. The traveller walks without these delays and then
      // waits at the next platform.
      const end = (departure ?? writer.time()) + seconds - MIN_DURATION_S.toTheTrain;
      writer.waitUntil(departure ?? 0);
      const metres = haversineMeters(writer.here(), to);
      const speed = Math.min(WALK_MPS.hurried, Math.max(WALK_MPS.usual, metres / Math.max(1, end - writer.time())));
      writer.walkTo(to, metres / speed);
      writer.waitUntil(end);
      continue;
    }
    const ready = Math.max(writer.time(), departure ?? writer.time() + MIN_DURATION_S.toTheTrain);
    const ride = metro && chooseRide(metro, ready, variant);
    if (ride) writeRide(writer, ride, variant);
    else {
      writer.waitUntil(ready);
      writeStraightRide(writer, stage);
    }
    writer.waitUntil(writer.time() + ALIGHTING_S);
    if (ride?.isWrong) break;
  }
  writer.waitUntil(writer.time() + ARRIVAL_STAY_S);
  return writer.points;
}
