import type { GeoPoint } from '../../../app/src/core/geo-frame';
import { haversineMeters } from '../../../app/src/flights/geo-helpers';
import type { JourneyLeg } from '../../../app/src/journeys/routes/journey-responses';
import { isRideLeg } from '../../../app/src/journeys/transit/identity';
import type { TransitLeg } from '../../../app/src/journeys/transit/responses';
import { type RailPattern, railNetwork } from '../../../data/rail/network';
import { type Departure, departuresAt } from '../../../data/rail/timetable/timetable';
import { placeBetween, type ReplayVariant, type TrackPoint } from '../../native/location/tracks';
import { DAY } from '../../world/taipei';
import { publicId } from '../metro/catalog';
import type { Offer } from '../offered';
import { trackOf } from '../planner/places';
import { createTrackWriter, type TrackWriter } from './track-writer';
import { tunnelTestOf } from './tunnels';

/** The way of somebody who travels as the host has planned it, or makes one mistake on the way. */

const WALK_UP_M = 200; // a rail plan leads from station to station, so the traveller comes and goes by a short walk
const WALK_MPS = { usual: 1.3, hurried: 1.9 };
const MIN_DURATION_S = { stop: 20, run: 20, toTheTrain: 15 };
const TO_THE_DOOR_S = 10;
const STAY_S = 110; // at the end of it all
const STOPS_ASTRAY = 2;
const SIGNAL_OF_THE_STATION_S = 45; // reaches this far into a tunnel, so the boarding can still be noticed

/** `departure` is in Unix seconds; a rail plan names none that must be kept. */
type Stage = {
  isRide: boolean;
  from: GeoPoint;
  to: GeoPoint;
  seconds: number;
  departure?: number;
  /** When it leaves the stops on its way, in seconds since its start. */
  callsS: number[];
  metro?: { pattern: RailPattern; boarding: string; alighting: string };
};

function metroOf({ pattern_id, stations = [] }: TransitLeg | JourneyLeg): Stage['metro'] {
  const pattern = railNetwork().patterns.find(({ id }) => publicId(id) === pattern_id);
  const [boarding, alighting] = [stations[0], stations.at(-1)].map((wanted) =>
    pattern?.stations.find((id) => publicId(id) === wanted),
  );
  return pattern && boarding && alighting ? { pattern, boarding, alighting } : undefined;
}

function stageOf(leg: TransitLeg | JourneyLeg): Stage {
  const kind = { isRide: isRideLeg(leg), metro: metroOf(leg) };
  if ('from' in leg) {
    const departure = Date.parse(leg.scheduled_departure_at) / 1000;
    const calls = (leg.intermediate_stops ?? []).map((stop) => Date.parse(stop.scheduled_departure_at ?? '') / 1000);
    const callsS = calls.filter(Number.isFinite).map((call) => call - departure);
    return { ...kind, from: leg.from, to: leg.to, seconds: leg.duration_seconds, departure, callsS };
  }
  const stops = leg.stops as readonly GeoPoint[];
  return { ...kind, from: stops[0], to: stops[stops.length - 1], seconds: leg.travel_seconds ?? 0, callsS: [] };
}

function stagesOf(offer: Offer): Stage[] {
  const stages = offer.legs.filter(({ mode }) => mode !== 'wait').map(stageOf);
  if ('summary' in offer) return stages;
  const aside = (station: GeoPoint, line: readonly GeoPoint[], otherwise: GeoPoint): GeoPoint => {
    // Along the line, as the street above or below it mostly runs.
    const towards = line.find((point) => haversineMeters(point, station) > WALK_UP_M / 2) ?? otherwise;
    const share = WALK_UP_M / Math.max(1, haversineMeters(towards, station));
    return placeBetween(station, towards, share);
  };
  const [first, last] = [stages[0], stages[stages.length - 1]];
  const lineOf = (leg: Offer['legs'][number]) => leg.geometry?.coordinates ?? [];
  const home = aside(first.from, lineOf(offer.legs[0]), first.to);
  const goal = aside(last.to, lineOf(offer.legs[offer.legs.length - 1]).toReversed(), last.from);
  const walk = { isRide: false, seconds: WALK_UP_M / WALK_MPS.usual, callsS: [] };
  return [{ ...walk, from: home, to: first.from }, ...stages, { ...walk, from: last.to, to: goal }];
}

/** A train, and the index of the stop at which the traveller leaves it. */
type Ride = { train: Departure; last: number; isAstray: boolean };

function rideOf({ pattern, boarding, alighting }: NonNullable<Stage['metro']>, ready: number, variant: ReplayVariant) {
  const trains = departuresAt(boarding, ready, ready + DAY);
  const astray = (train: Departure, from: number): Ride | undefined => {
    const last = Math.min(from + STOPS_ASTRAY, train.trip.stops.length - 1);
    return last > from ? { train, last, isAstray: true } : undefined;
  };
  const opposite = trains.find(({ trip }) => trip.line === pattern.line && trip.direction !== pattern.direction);
  const wrongWay = variant === 'wrong-way' && opposite && astray(opposite, opposite.stopIndex);
  if (wrongWay) return wrongWay;
  for (const train of trains.filter(({ trip }) => trip.pattern === pattern)) {
    const last = train.trip.stops.findIndex(({ station }, index) => index > train.stopIndex && station === alighting);
    if (last >= 0) return (variant === 'past-stop' && astray(train, last)) || { train, last, isAstray: false };
  }
  return undefined;
}

function writeRide(writer: TrackWriter, { train, last }: Ride, variant: ReplayVariant): void {
  const { trip, midnight, stopIndex, departure } = train;
  const pattern = trip.pattern!;
  const isUnderground = variant === 'tunnels' ? tunnelTestOf(pattern) : undefined;
  const isSilent = (place: GeoPoint, time: number) =>
    time > departure + SIGNAL_OF_THE_STATION_S && isUnderground?.(place) === true;
  let place = pattern.stations.indexOf(trip.stops[stopIndex].station);
  for (let index = stopIndex; index < last; index++) {
    const [stop, next] = [trip.stops[index], trip.stops[index + 1]];
    const nextPlace = pattern.stations.indexOf(next.station, place + 1);
    // Some timetables give one time for a stop, and the train must stand there all the same.
    const arrival = midnight + Math.min(next.arrival, next.departure - MIN_DURATION_S.stop);
    writer.standUntil(midnight + stop.departure);
    writer.run(trackOf(pattern, place, nextPlace), Math.max(MIN_DURATION_S.run, arrival - writer.time()), isSilent);
    place = nextPlace;
  }
}

/** Plans do not tell where the stops on the way are: they lie where the vehicle is at their times. */
function writeStraightRide(writer: TrackWriter, { from, to, seconds, callsS }: Stage): void {
  const began = writer.time();
  for (const leavesS of [...callsS, seconds + MIN_DURATION_S.stop]) {
    const place = placeBetween(from, to, Math.min(1, leavesS / seconds));
    const runS = began + leavesS - MIN_DURATION_S.stop - writer.time();
    writer.run([writer.here(), place], Math.max(MIN_DURATION_S.run, runS));
    if (leavesS < seconds) writer.standUntil(began + leavesS);
  }
}

/** Metros run along their mapped lines, by the timetable. Buses and railways run straight from stop to stop. */
export function replayTrackOf(offer: Offer, start: number, variant: ReplayVariant): TrackPoint[] {
  const stages = stagesOf(offer);
  const writer = createTrackWriter(stages[0].from, start);
  for (const stage of stages) {
    const { isRide, to, seconds, departure, metro } = stage;
    if (!isRide) {
      // A planned walk has time for stairs and gates in it, which the traveller spends on the next platform.
      const end = (departure ?? writer.time()) + seconds - MIN_DURATION_S.toTheTrain;
      writer.standUntil(departure ?? 0);
      const metres = haversineMeters(writer.here(), to);
      const speed = Math.min(WALK_MPS.hurried, Math.max(WALK_MPS.usual, metres / Math.max(1, end - writer.time())));
      writer.walkTo(to, metres / speed);
      writer.standUntil(end);
      continue;
    }
    const ready = Math.max(writer.time(), departure ?? writer.time() + MIN_DURATION_S.toTheTrain);
    const ride = metro && rideOf(metro, ready, variant);
    if (ride) writeRide(writer, ride, variant);
    else {
      writer.standUntil(ready);
      writeStraightRide(writer, stage);
    }
    writer.standUntil(writer.time() + TO_THE_DOOR_S);
    if (ride?.isAstray) break;
  }
  writer.standUntil(writer.time() + STAY_S);
  return writer.points;
}
