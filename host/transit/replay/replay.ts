// Computes the GPS positions of a simulated traveller on a planned route. The traveller either follows the route or
// makes one mistake, such as taking the train in the wrong direction.

import { clamp } from '../../../app/src/core/clamp';
import type { GeoPoint } from '../../../app/src/core/geo-frame';
import { haversineMeters } from '../../../app/src/flights/geo-helpers';
import type { JourneyLeg } from '../../../app/src/journeys/routes/journey-responses';
import { isRideLeg } from '../../../app/src/journeys/transit/identity';
import type { TransitLeg } from '../../../app/src/journeys/transit/responses';
import { type RailPattern, railNetwork } from '../../../data/rail/network';
import { type Departure, departuresAt } from '../../../data/rail/timetable/timetable';
import type { TripStop } from '../../../data/rail/timetable/trip';
import { pointBetween, type ReplayVariant, type TrackPoint } from '../../native/location/tracks';
import { DAY } from '../../world/taipei';
import { toIdInApp } from '../metro/catalog';
import type { OfferedRoute } from '../offered';
import { trackBetween } from '../planner/places';
import { createTrackWriter, type TrackWriter } from './track-writer';
import { createTunnelDetector } from './tunnels';

// A planned metro route begins and ends at a station. The simulated traveller also walks this far to the first station
// and from the last one.
const STATION_WALK_M = 200;
const WALK_MPS = { usual: 1.3, hurried: 1.9 };
const MIN_DURATION_S = { atStop: 20, betweenStops: 20, onPlatform: 15 };
const ALIGHTING_S = 10;
const ARRIVAL_STAY_S = 110; // the track continues for this long after the traveller has reached the destination
const WRONG_RIDE_STOPS = 2; // a traveller on the wrong train, or past the planned stop, gets off after this many stops
// The phone receives positions for this long after a train's departure, even in a tunnel. The app needs them to notice
// that the traveller is on the train.
const TUNNEL_SIGNAL_S = 45;

/** A ride on a metro line: the ids of the stations where the traveller gets on and off. */
type MetroRide = { pattern: RailPattern; boarding: string; alighting: string };

/** A part of the planned route: a walk, or a ride on a train or bus. */
type Stage = {
  isRide: boolean;
  from: GeoPoint;
  to: GeoPoint;
  durationS: number;
  /** Planned departure in Unix seconds. Undefined if the traveller leaves as soon as the previous stage has ended. */
  departure?: number;
  /** When the train or bus leaves each stop on the way, in seconds after its departure from the first stop. */
  stopDeparturesS: number[];
  /** Only for metros, whose tracks and timetables are known. */
  metro?: MetroRide;
};

function findMetroRide({ pattern_id, stations = [] }: TransitLeg | JourneyLeg): MetroRide | undefined {
  const pattern = railNetwork().patterns.find(({ id }) => toIdInApp(id) === pattern_id);
  if (!pattern) return undefined;
  const findStation = (idInApp: string | undefined) => pattern.stations.find((id) => toIdInApp(id) === idInApp);
  const boarding = findStation(stations[0]);
  const alighting = findStation(stations.at(-1));
  return boarding && alighting ? { pattern, boarding, alighting } : undefined;
}

const parseSeconds = (isoTime: string): number => Date.parse(isoTime) / 1000;

function createJourneyStage(leg: JourneyLeg): Stage {
  const departure = parseSeconds(leg.scheduled_departure_at);
  const stopDeparturesS = (leg.intermediate_stops ?? []).flatMap(({ scheduled_departure_at }) =>
    scheduled_departure_at ? [parseSeconds(scheduled_departure_at) - departure] : [],
  );
  return {
    isRide: isRideLeg(leg),
    from: leg.from,
    to: leg.to,
    durationS: leg.duration_seconds,
    departure,
    stopDeparturesS,
    metro: findMetroRide(leg),
  };
}

function createTransitStage(leg: TransitLeg): Stage {
  const stops = leg.stops as readonly GeoPoint[];
  return {
    isRide: isRideLeg(leg),
    from: stops[0],
    to: stops[stops.length - 1],
    durationS: leg.travel_seconds ?? 0,
    stopDeparturesS: [],
    metro: findMetroRide(leg),
  };
}

const createWalkToOrFromStation = (from: GeoPoint, to: GeoPoint): Stage => ({
  isRide: false,
  from,
  to,
  durationS: STATION_WALK_M / WALK_MPS.usual,
  stopDeparturesS: [],
});

/**
 * Chooses the other end of a walk to or from a station. It lies `STATION_WALK_M` from the station along the railway
 * line, because there is mostly a street above or below the line. If the line is unknown, it lies towards
 * `otherStation`.
 */
function choosePointNearStation(station: GeoPoint, line: readonly GeoPoint[], otherStation: GeoPoint): GeoPoint {
  // points close to the station are no good measure of the line's direction
  const directionPoint = line.find((point) => haversineMeters(point, station) > STATION_WALK_M / 2) ?? otherStation;
  const directionPointM = Math.max(1, haversineMeters(directionPoint, station));
  return pointBetween(station, directionPoint, STATION_WALK_M / directionPointM);
}

/** Returns the stages of a route between two metro stations, with a walk to the first one and a walk from the last. */
function createMetroStages(legs: readonly TransitLeg[]): Stage[] {
  const stages = legs.map(createTransitStage);
  const first = stages[0];
  const last = stages[stages.length - 1];
  const firstLine = legs[0].geometry?.coordinates ?? [];
  const lastLine = legs[legs.length - 1].geometry?.coordinates ?? [];
  const walkStart = choosePointNearStation(first.from, firstLine, first.to);
  const walkEnd = choosePointNearStation(last.to, lastLine.toReversed(), last.from);
  return [createWalkToOrFromStation(walkStart, first.from), ...stages, createWalkToOrFromStation(last.to, walkEnd)];
}

function createStages(route: OfferedRoute): Stage[] {
  const isDoorToDoor = 'summary' in route; // only routes of the journey planner have a summary
  if (!isDoorToDoor) return createMetroStages(route.legs);
  return route.legs.filter(({ mode }) => mode !== 'wait').map(createJourneyStage);
}

/** The train that the traveller takes, and the index of the stop in `train.trip.stops` where the traveller gets off. */
type TrainRide = { train: Departure; alightingIndex: number; leavesRoute: boolean };

/**
 * Returns a ride on which the traveller gets off some stops after the mistake. `mistakeIndex` is the index of the stop
 * where the traveller boards the wrong train, or forgets to get off the right one.
 */
function createMistakenRide(train: Departure, mistakeIndex: number): TrainRide {
  const lastIndex = train.trip.stops.length - 1;
  return { train, alightingIndex: Math.min(mistakeIndex + WRONG_RIDE_STOPS, lastIndex), leavesRoute: true };
}

/** Returns the ride on the next train that stops at the station where the traveller has to get off. */
function findPlannedRide(trains: readonly Departure[], { pattern, alighting }: MetroRide): TrainRide | undefined {
  for (const train of trains) {
    if (train.trip.pattern !== pattern) continue;
    const alightingIndex = train.trip.stops.findIndex(
      ({ station }, index) => index > train.stopIndex && station === alighting,
    );
    if (alightingIndex >= 0) return { train, alightingIndex, leavesRoute: false };
  }
  return undefined;
}

/** Returns a ride in the wrong direction, if there is a train. */
function findWrongWayRide(trains: readonly Departure[], { pattern }: MetroRide): TrainRide | undefined {
  const train = trains.find(({ trip }) => trip.line === pattern.line && trip.direction !== pattern.direction);
  return train && createMistakenRide(train, train.stopIndex);
}

/** Returns a ride that continues after the stop where the traveller should get off, unless the train ends there. */
function continuePastStop({ train, alightingIndex }: TrainRide): TrainRide | undefined {
  const isLastStop = alightingIndex === train.trip.stops.length - 1;
  return isLastStop ? undefined : createMistakenRide(train, alightingIndex);
}

/**
 * Returns the traveller's next ride. The variants "wrong-way" and "past-stop" each name a mistake that the traveller
 * makes on it. If that mistake is impossible here, returns the planned ride.
 */
function chooseRide(metro: MetroRide, readyAt: number, variant: ReplayVariant): TrainRide | undefined {
  const trains = departuresAt(metro.boarding, readyAt, readyAt + DAY);
  const plannedRide = findPlannedRide(trains, metro);
  if (variant === 'wrong-way') return findWrongWayRide(trains, metro) ?? plannedRide;
  if (variant === 'past-stop' && plannedRide) return continuePastStop(plannedRide) ?? plannedRide;
  return plannedRide;
}

/** Returns a function that tells whether a phone on a train has no signal, because the train is in a tunnel. */
function createSignalLossDetector(pattern: RailPattern, trainDeparture: number) {
  const isInTunnel = createTunnelDetector(pattern);
  return (place: GeoPoint, time: number): boolean => time > trainDeparture + TUNNEL_SIGNAL_S && isInTunnel(place);
}

/** Writes a ride on a metro, which follows its real track and timetable. */
function writeTrainRide(writer: TrackWriter, { train, alightingIndex }: TrainRide, variant: ReplayVariant): void {
  const { trip, midnight, stopIndex: boardingIndex, departure } = train;
  if (!trip.pattern) throw new Error('only metros have a known track');
  const isWithoutSignal = variant === 'tunnels' ? createSignalLossDetector(trip.pattern, departure) : undefined;
  const stops = trip.stops.slice(boardingIndex, alightingIndex + 1);
  const tracks = findTracksBetween(stops, trip.pattern);
  for (const [index, track] of tracks.entries()) {
    const stop = stops[index];
    const nextStop = stops[index + 1];
    writer.waitUntil(midnight + stop.departure);
    const runS = midnight + arrivalForMinimumStop(nextStop) - writer.time();
    writer.rideAlong(track, Math.max(MIN_DURATION_S.betweenStops, runS), isWithoutSignal);
  }
}

/**
 * Returns when a train arrives at a stop, in seconds after midnight. Some timetables have the same time for arrival and
 * departure, but the train still has to stand there for a while.
 */
const arrivalForMinimumStop = ({ arrival, departure }: TripStop): number =>
  Math.min(arrival, departure - MIN_DURATION_S.atStop);

/** Returns the track from each stop to the next one. */
function findTracksBetween(stops: readonly TripStop[], pattern: RailPattern): GeoPoint[][] {
  const tracks: GeoPoint[][] = [];
  let stationIndex = pattern.stations.indexOf(stops[0].station);
  for (const { station } of stops.slice(1)) {
    const nextStationIndex = pattern.stations.indexOf(station, stationIndex + 1);
    tracks.push(trackBetween(pattern, stationIndex, nextStationIndex));
    stationIndex = nextStationIndex;
  }
  return tracks;
}

/**
 * Writes a ride on a train or bus whose track is unknown. It drives in a straight line. The places of the stops on the
 * way are unknown, too, and are estimated from their departure times.
 */
function writeStraightRide(writer: TrackWriter, { from, to, durationS, stopDeparturesS }: Stage): void {
  const startedAt = writer.time();
  const rideTo = (place: GeoPoint, arrivesAt: number) =>
    writer.rideAlong([writer.here(), place], Math.max(MIN_DURATION_S.betweenStops, arrivesAt - writer.time()));
  for (const secondsToDeparture of stopDeparturesS) {
    const departsAt = startedAt + secondsToDeparture;
    const estimatedPlace = pointBetween(from, to, Math.min(1, secondsToDeparture / durationS));
    rideTo(estimatedPlace, departsAt - MIN_DURATION_S.atStop);
    writer.waitUntil(departsAt);
  }
  rideTo(to, startedAt + durationS);
}

/**
 * Writes a walk. Its planned duration includes stairs and ticket gates. The simulated traveller walks without these
 * delays and then waits at the next platform. The last seconds are left for boarding the train.
 */
function writeWalk(writer: TrackWriter, { to, durationS, departure: plannedDeparture }: Stage): void {
  const departure = plannedDeparture ?? writer.time();
  const mustArriveAt = departure + durationS - MIN_DURATION_S.onPlatform;
  writer.waitUntil(departure);
  const metres = haversineMeters(writer.here(), to);
  const requiredMps = metres / Math.max(1, mustArriveAt - writer.time());
  const walkingMps = clamp(requiredMps, WALK_MPS.usual, WALK_MPS.hurried);
  writer.walkTo(to, metres / walkingMps);
  writer.waitUntil(mustArriveAt);
}

/**
 * Returns the GPS positions of a simulated traveller on a planned route. `start` is the departure in Unix seconds. In
 * some variants, the traveller makes a mistake, such as taking the train in the wrong direction. The track ends soon
 * after it, because the rest of the route is then no longer possible.
 */
export function createReplayTrack(route: OfferedRoute, start: number, variant: ReplayVariant): TrackPoint[] {
  const stages = createStages(route);
  const writer = createTrackWriter(stages[0].from, start);
  for (const stage of stages) {
    if (!stage.isRide) {
      writeWalk(writer, stage);
      continue;
    }
    const departure = stage.departure ?? writer.time() + MIN_DURATION_S.onPlatform;
    const readyAt = Math.max(writer.time(), departure);
    const trainRide = stage.metro && chooseRide(stage.metro, readyAt, variant);
    if (trainRide) {
      writeTrainRide(writer, trainRide, variant);
    } else {
      writer.waitUntil(readyAt);
      writeStraightRide(writer, stage);
    }
    writer.waitUntil(writer.time() + ALIGHTING_S);
    if (trainRide?.leavesRoute) break;
  }
  writer.waitUntil(writer.time() + ARRIVAL_STAY_S);
  return writer.points;
}
