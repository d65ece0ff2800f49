import type { DeparturePlan } from '../../../aircraft/motion/ground/departure-segments';
import type { GroundPose } from '../../../aircraft/motion/ground/pushback-crew';
import type { TaxiMotionRoute } from '../../../aircraft/motion/ground/taxi-motion';
import { isNumber } from '../../../aircraft/motion/motion-units';
import {
  boundsOfParts,
  type Footprint,
  type FootprintPart,
  footprintPart,
} from '../../../aircraft/placement/footprints';
import type { PlanPoint } from '../../../core/plan';
import { asRecord } from '../../../core/readers';
import { offsetPose } from '../../vehicles/motion';

/**
 * A straight lane beside the parked aircraft. `start`, `stop` and `end` are positions along the lane, in metres ahead
 * of the aircraft's middle. `lateral` is the distance to its right.
 */
export type ServiceLane = { start: number; stop: number; end: number; lateral: number; yaw: number };

/** The file kaohsiung-ground-cycle.json: the paths of an aircraft and its vehicles in the simulated turnaround. */
export type KaohsiungGroundCycle = {
  airport: 'RCKH';
  model: string;
  stand: string;
  /** The taxi to the stand. Its `layout` has the pose of the parked aircraft. */
  arrival: TaxiMotionRoute;
  departure: Pick<DeparturePlan, 'stations' | 'length' | 'pushLength' | 'segments'>;
  services: Record<'fuel' | 'baggage', ServiceLane>;
  tugArrival: { stations: GroundPose[] };
  /** The path on which the tug leaves the aircraft, in reverse order: the tug starts at the last station. */
  tugRelease: { stations: GroundPose[] };
};

type ParkedPose = TaxiMotionRoute['layout'];

/**
 * Where the tug is coupled: `tugDistance` metres ahead of the nose gear, facing the aircraft. `noseGearShareOfLength`
 * is the distance of the gear from the aircraft's middle, as a share of the aircraft's length.
 */
export const TOWING = { noseGearShareOfLength: 0.34, tugDistance: 3.8, tugFacingOffset: Math.PI };

/** Returns the point `metresAhead` of a parked aircraft's middle, and `metresToRight` of it, in scene coordinates. */
export function standFramePoint(parkedAircraft: ParkedPose, metresAhead: number, metresToRight: number): PlanPoint {
  const { center, yaw } = parkedAircraft;
  return offsetPose({ point: [center[0], center[1]], yaw }, metresAhead, metresToRight).point;
}

const isPoint = (value: unknown) => Array.isArray(value) && value.length === 2 && value.every(isNumber);
const hasNumbers = (value: unknown, ...fields: string[]) => fields.every((field) => isNumber(asRecord(value)[field]));

/** Whether a value is a path, and each of its stations has a point, a yaw and the numbers in `stationFields`. */
function isPath(value: unknown, { stationFields = [] }: { stationFields?: string[] } = {}): boolean {
  const { stations } = asRecord(value);
  const isStation = (station: unknown) =>
    isPoint(asRecord(station)['point']) && hasNumbers(station, 'yaw', ...stationFields);
  return Array.isArray(stations) && stations.length >= 2 && stations.every(isStation);
}
const isRoute = (value: unknown) =>
  isPath(value, { stationFields: ['distance', 'limit'] }) && hasNumbers(value, 'length');

function isArrivalRoute(value: unknown): boolean {
  const { layout: parkedPose } = asRecord(value);
  return isRoute(value) && isPoint(asRecord(parkedPose)['center']) && hasNumbers(parkedPose, 'yaw');
}

function isDepartureRoute(value: unknown): boolean {
  const { segments } = asRecord(value);
  const hasTwoSegments = Array.isArray(segments) && segments.length === 2 && segments.every(isRoute);
  return isRoute(value) && hasNumbers(value, 'pushLength') && hasTwoSegments;
}

const isServiceLane = (value: unknown) => hasNumbers(value, 'start', 'stop', 'end', 'lateral', 'yaw');

/** Returns null if the file is missing, belongs to another airport, or is broken. */
export function readTurnaroundFile(file: unknown): KaohsiungGroundCycle | null {
  const { airport, model, stand, arrival, departure, services, tugArrival, tugRelease } = asRecord(file);
  const { fuel, baggage } = asRecord(services);
  const isComplete =
    airport === 'RCKH' &&
    typeof model === 'string' &&
    typeof stand === 'string' &&
    isArrivalRoute(arrival) &&
    isDepartureRoute(departure) &&
    isServiceLane(fuel) &&
    isServiceLane(baggage) &&
    isPath(tugArrival) &&
    isPath(tugRelease);
  return isComplete ? (file as KaohsiungGroundCycle) : null;
}

/**
 * Squares around every twelfth station of the simulated turnaround's routes are kept free of all other aircraft.
 * `squareHalfM` is half the side of a square.
 */
const RESERVED = { stationInterval: 12, squareHalfM: 55, heights: { minY: 0, maxY: 25 } };

/**
 * Returns the area in which no other aircraft may be parked, because the aircraft and the vehicles of the simulated
 * turnaround need it: squares around points of their routes.
 */
export function groundCycleReservations({ arrival, departure, services }: KaohsiungGroundCycle): Footprint {
  const { layout: parkedPose } = arrival;
  const pointsOnRoutes = [...arrival.stations, ...departure.stations]
    .filter((_, index) => index % RESERVED.stationInterval === 0)
    .map(({ point }) => point);
  const pointsOnServiceLanes = Object.values(services).flatMap(({ start, stop, end, lateral }) =>
    [start, stop, end].map((metresAhead) => standFramePoint(parkedPose, metresAhead, lateral)),
  );
  const squares = [...pointsOnRoutes, parkedPose.center, ...pointsOnServiceLanes].map(reservedSquareAround);
  return footprintOfArea(parkedPose.center, squares);
}

function reservedSquareAround([x, z]: PlanPoint): FootprintPart {
  const { squareHalfM: half, heights } = RESERVED;
  // biome-ignore format: four corners
  const corners: PlanPoint[] = [[-half, -half], [half, -half], [half, half], [-half, half]];
  return footprintPart(corners, heights, ([dx, dz]) => [x + dx, z + dz]);
}

/** Model name of all footprints that do not belong to an aircraft. */
const NO_AIRCRAFT = 'SERVICE';
const ANY_NOSE_DIRECTION: PlanPoint = [1, 0];

/** Returns an area in the form of a footprint, because parked aircraft keep clear of all footprints. */
const footprintOfArea = (center: PlanPoint, parts: FootprintPart[]): Footprint => ({
  model: NO_AIRCRAFT,
  center,
  u: ANY_NOSE_DIRECTION,
  bounds: boundsOfParts(parts),
  wheels: [],
  parts,
});
