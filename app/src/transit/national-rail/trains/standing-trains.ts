import { MathUtils, type Object3D } from 'three';
import type { SlicedBuild } from '../../../scene/blocks/geometry/sliced-build';
import type { TrackPoint } from '../../kit/network-data';
import type { RailPath } from '../network/paths';
import type { NationalRailStation, RailSystem } from '../rail-data';
import {
  isLocalService,
  MAX_SINCE_DEPARTURE_S,
  type NationalDepartureRow,
  type NationalRailDepartures,
} from '../services/departures';
import { type NationalTrainType, nationalTrainLength } from './catalogue';
import type { NationalTrain, TrainPool } from './train-pool';

const TYPES: Record<RailSystem, NationalTrainType[]> = { TRA: ['EMU900', 'EMU3000'], THSR: ['700T'] };
const SPARE_TRACK_M = 2;
const MIN_GAP_M = 30;
const DEMONSTRATION = { acceleration: 0.65, maxStepS: 0.1 };

const clampToTrack = (path: RailPath, distance: number, trainLength: number) =>
  MathUtils.clamp(distance, trainLength / 2, path.length - trainLength / 2);

function placeOnPath(train: NationalTrain, path: RailPath, distance: number, signTowardsRear: number): void {
  train.place(path, distance, signTowardsRear, () => path.level === 'tunnel');
}

/** Where a train could stand. Without `stationId`, it is the middle of a track. */
type TrainPlace = { stationId: string | undefined; path: RailPath; distance: number };

/**
 * Lists the places where a train can stand, the best first: the railway's stations, and then the middle of each track,
 * for trains that fit into no station.
 */
function listPossiblePlaces(
  system: RailSystem,
  stations: readonly NationalRailStation[],
  paths: readonly RailPath[],
): readonly TrainPlace[] {
  const ownStations = stations.filter((station) => station.system === system);
  const ownPaths = paths.filter((path) => path.system === system);
  return [
    ...ownStations.map(({ id, track, distance }) => ({ stationId: id, path: paths[track], distance })),
    ...ownPaths.map((path) => ({ stationId: undefined, path, distance: path.length / 2 })),
  ];
}

function hasRoom({ path, distance }: TrainPlace, trainLength: number, takenPositions: readonly TrackPoint[]): boolean {
  if (path.length < trainLength + SPARE_TRACK_M) return false;
  const [x, , z] = path.sample(clampToTrack(path, distance, trainLength));
  return takenPositions.every((other) => Math.hypot(other[0] - x, other[2] - z) >= trainLength + MIN_GAP_M);
}

/**
 * Adds one train of each model, which stands at a station with enough room. The pool assigns these trains to services
 * before it creates others.
 */
export function* addStandingTrainsInSlices(
  pool: TrainPool,
  stations: readonly NationalRailStation[],
  paths: readonly RailPath[],
): SlicedBuild<void> {
  for (const system of ['TRA', 'THSR'] as const) {
    const takenPositions: TrackPoint[] = [];
    const places = listPossiblePlaces(system, stations, paths);
    for (const type of TYPES[system]) {
      const length = nationalTrainLength(type);
      const place = places.find((candidate) => hasRoom(candidate, length, takenPositions));
      if (!place) continue;
      const center = clampToTrack(place.path, place.distance, length);
      const train = pool.addTrain(type, place.path.level === 'tunnel');
      const anyDirection = 1;
      placeOnPath(train, place.path, center, anyDirection);
      if (Math.abs(center - place.distance) <= length / 2) train.stationId = place.stationId;
      takenPositions.push(place.path.sample(center));
      yield;
    }
  }
}

/**
 * Controls a demonstration in which the high-speed train departs from a station. `paths` are the lines along which
 * trains run. They can differ from the drawn tracks.
 */
export function createDepartureDemonstration(
  train: NationalTrain | undefined,
  root: Object3D,
  stations: readonly NationalRailStation[],
  paths: readonly RailPath[],
) {
  let run: { path: RailPath; start: number; sign: number; room: number; seconds: number; started: boolean } | undefined;

  function stopDeparture(): void {
    if (train) train.departureService = null;
    run = undefined;
  }

  return {
    prepareDeparture(stationId: string, row: NationalDepartureRow | null = null): boolean {
      const station = stations.find(({ id, system }) => id === stationId && system === 'THSR');
      const path = station && paths[station.track];
      if (!train || !path || path.length < train.length + SPARE_TRACK_M) return false;
      const start = clampToTrack(path, station.distance, train.length);
      const sign = start < path.length / 2 ? 1 : -1;
      run = {
        path,
        start,
        sign,
        room: Math.max(start, path.length - start) - train.length / 2,
        seconds: 0,
        started: false,
      };
      placeOnPath(train, path, start, -sign);
      train.stationId = undefined;
      train.departureService = row;
      return true;
    },
    startDeparture(): void {
      if (run) run.started = true;
    },
    updateDeparture(dt: number): void {
      if (!run?.started || !root.visible) return;
      run.seconds += Math.min(dt, DEMONSTRATION.maxStepS);
      const covered = Math.min(run.room, (DEMONSTRATION.acceleration / 2) * run.seconds ** 2);
      placeOnPath(train!, run.path, run.start + run.sign * covered, -run.sign);
      if (covered >= run.room) stopDeparture();
    },
    stopDeparture,
  };
}

const IS_SUITABLE_DEPARTURE: Record<NationalTrainType, (row: NationalDepartureRow) => boolean> = {
  '700T': () => true,
  EMU3000: (row) => row.service_class.normalize('NFKC').includes('3000'),
  EMU900: isLocalService,
};

/**
 * Returns the row of the departure board that a standing train represents. During a demonstration, that is the row that
 * the train was given.
 */
export function nationalTrainService(
  { model, departureService: demonstratedDeparture }: NationalTrain,
  { departures, expiresAt }: NationalRailDepartures,
  now: number,
): NationalDepartureRow | null {
  if (demonstratedDeparture) {
    const isValid = demonstratedDeparture.destination && now <= demonstratedDeparture.expiresAt;
    return isValid ? demonstratedDeparture : null;
  }
  const isBoardValid = now <= expiresAt;
  if (!isBoardValid) return null;
  const isUpcomingOrJustDeparted = (row: NationalDepartureRow) =>
    row.train && row.destination && row.expected >= now - MAX_SINCE_DEPARTURE_S;
  return departures.find((row) => isUpcomingOrJustDeparted(row) && IS_SUITABLE_DEPARTURE[model](row)) ?? null;
}
