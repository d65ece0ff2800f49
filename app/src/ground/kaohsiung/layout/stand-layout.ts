import { isOnApron } from '../../../aircraft/motion/ground/paved-surface';
import { aircraftFootprint, type Footprint } from '../../../aircraft/placement/footprints';
import { footprintsOverlap } from '../../../aircraft/placement/ground-obstacles';
import { createStandPlacer, type StandFit, type StandPlacer } from '../../../aircraft/placement/stand-placement';
import { aircraftFamilyOf } from '../../../aircraft/types/families';
import { type AircraftProfile, aircraftProfileFor } from '../../../aircraft/types/profiles';
import type { KaohsiungSceneData } from '../../../airports/kaohsiung/scene-data';
import { distance, type PlanPoint } from '../../../core/plan';
import { type SlicedBuild, withoutPauses } from '../../../scene/blocks/geometry/sliced-build';
import { type AirportSceneData, PLACED_BY_HEADING, type SceneFeature } from '../../../scene/contracts/scene-data';
import type { SceneModel } from '../../../scene/contracts/scene-model';
import { type RunIn, runInPoints } from './docking-motion';
import { headingCandidates, parkedDirectionAtPier } from './stand-headings';
import { boxStructuresInSlices } from './structure-boxes';
import { createFootprintCompleter } from './turboprop-envelope';

/** An estimated parking position. No chart gives the real positions. */
export type KaohsiungStandFit = StandFit & {
  stand_id: string;
  stand_ref: string;
  reference_point: PlanPoint;
  reference_shift_m: number;
  position_kind: 'model_estimated';
  official_heading: false;
  gate: null;
  estimate_method: string;
  heading_basis?: 'model-concourse-normal';
};

type StandDocking = { pose: KaohsiungStandFit; approach: RunIn };
export type KaohsiungStand = SceneFeature & { ref: string };

export type KaohsiungStandLayout = Pick<StandPlacer, 'clear'> & {
  place(...options: Parameters<StandPlacer['place']>): KaohsiungStandFit | null;
  /** Returns a parking position that the aircraft can reach on a straight line, and that line. */
  docking(model: string, stand: SceneFeature, occupied?: readonly Footprint[]): StandDocking | null;
  stands: readonly KaohsiungStand[];
  provenance: 'model_estimated';
  official_stand_mapping: false;
};

/** How far an aircraft may be parked behind the stand's centre. Tried in this order. */
const REFERENCE_SHIFTS_M = [0, 8, 16, 24, 32, 48];
/** An aircraft may be nearer to a neighbouring stand than to its own by up to this distance. */
const NEIGHBOUR_TOLERANCE_M = 0.5;
/** Lengths of the straight line on which an aircraft rolls into its stand. Tried in this order. */
const RUN_IN_LENGTHS_M = [12, 9, 6, 3];
const ESTIMATE_METHOD = 'TSA/TPE shared INS placement with current KHH rendered clearance';
const DESIGNATORS: Record<string, string | undefined> = { 'B777-300ER': 'B77W', A321NEO: 'A321' };
export const NO_FOOTPRINTS: readonly Footprint[] = [];

/** Returns the designator of a stand's largest aircraft type, which the data may give by its full name. */
export const normalizeMaxAircraft = (typeName = ''): string => DESIGNATORS[typeName] ?? typeName;

/**
 * One way to park at a stand. An aircraft may face in several directions there, and stand farther back. `shiftedStand`
 * is a copy of the stand that was moved back by `shiftBackM` metres, with only the heading to try. `hasPierHeading` is
 * true if this is the heading in which all aircraft park at the pier.
 */
type ParkingAttempt = { shiftedStand: SceneFeature; shiftBackM: number; hasPierHeading: boolean };

type ParkingOptions = {
  occupied: readonly Footprint[];
  usesPierHeading: boolean;
  /** A further test. Only parking positions for which it returns true are used. */
  isAllowedByCaller(parkingPosition: StandFit): boolean;
};

/** Whether an aircraft that was parked by this layout occupies a stand. */
const isStandTaken = (standId: string, occupied: readonly Footprint[]): boolean =>
  occupied.some((other) => 'stand_id' in other && other.stand_id === standId);

export const createKaohsiungStandLayout = withoutPauses(createKaohsiungStandLayoutInSlices);

/**
 * Finds parking positions for aircraft at Kaohsiung's stands. Aircraft keep clear of the buildings that are in the
 * scene at the time of this call.
 */
export function* createKaohsiungStandLayoutInSlices(
  source: AirportSceneData,
  { groups }: Partial<Pick<SceneModel, 'groups'>>,
): SlicedBuild<KaohsiungStandLayout> {
  const data: KaohsiungSceneData = source;
  if (data.meta.icao !== 'RCKH' || !groups) throw new Error('KHH parking requires current rendered model');
  const meetsStructure = yield* boxStructuresInSlices([groups.buildings, groups.gates, groups.roads]);
  const stands = source.features.filter((feature): feature is KaohsiungStand => feature.kind === 'stand');
  const placer = createStandPlacer({ meta: data.meta, aprons: data.aprons, features: stands, bridges: [] });
  // Each of these functions overwrites its last result, so the two aircraft that are compared need one function each.
  const withTurbopropParts = createFootprintCompleter();
  const otherWithTurbopropParts = createFootprintCompleter();

  function overlapsAny(completeFootprint: Footprint, others: readonly Footprint[]): boolean {
    for (const other of others) if (footprintsOverlap(completeFootprint, otherWithTurbopropParts(other))) return true;
    return false;
  }

  function isClear(footprint: Footprint, others = NO_FOOTPRINTS): boolean {
    const completeFootprint = withTurbopropParts(footprint);
    return !overlapsAny(completeFootprint, others) && !meetsStructure(completeFootprint);
  }

  /**
   * Returns the ways to park at a stand, best first. With `usesPierHeading`, an aircraft at a pier is only tried in
   * the heading of that pier.
   */
  function createAttempts(stand: SceneFeature, usesPierHeading: boolean): ParkingAttempt[] {
    const largestType = normalizeMaxAircraft(stand.max_aircraft);
    if (aircraftFamilyOf(largestType) === 'Unknown') return [];
    const largestAircraft = aircraftProfileFor(largestType);
    const pierHeading = usesPierHeading ? parkedDirectionAtPier(data, stand) : null;
    const headings = pierHeading ? [pierHeading] : headingCandidates(data, stand);
    const attempts: ParkingAttempt[] = [];
    for (const heading of headings) {
      for (const shiftBackM of REFERENCE_SHIFTS_M) {
        const shiftedStand = createShiftedStand(stand, heading, shiftBackM, largestAircraft);
        attempts.push({ shiftedStand, shiftBackM, hasPierHeading: pierHeading !== null });
      }
    }
    return attempts;
  }

  // The attempts for each stand are created only once, because the stand placer caches its results by object.
  const attemptsWithPierHeading = new Map<SceneFeature, ParkingAttempt[]>();
  const attemptsWithAllHeadings = new Map<SceneFeature, ParkingAttempt[]>();

  function attemptsFor(stand: SceneFeature, usesPierHeading: boolean): ParkingAttempt[] {
    const cache = usesPierHeading ? attemptsWithPierHeading : attemptsWithAllHeadings;
    const cachedAttempts = cache.get(stand);
    if (cachedAttempts) return cachedAttempts;
    const attempts = createAttempts(stand, usesPierHeading);
    cache.set(stand, attempts);
    return attempts;
  }

  function isNearestStand({ center }: StandFit, stand: SceneFeature): boolean {
    const minDistanceM = distance(center, stand.center) - NEIGHBOUR_TOLERANCE_M;
    return stands.every((other) => distance(center, other.center) >= minDistanceM);
  }

  const allowedByPosition = new WeakMap<StandFit, boolean>();

  /**
   * Whether a parking position is nearer to its own stand than to any other, and touches no building. The result is
   * cached by `parkingPosition`, because each parking position belongs to only one stand.
   */
  function isAllowedAtStand(parkingPosition: StandFit, stand: SceneFeature): boolean {
    const cachedResult = allowedByPosition.get(parkingPosition);
    if (cachedResult !== undefined) return cachedResult;
    const isAllowed = isNearestStand(parkingPosition, stand) && isClear(parkingPosition);
    allowedByPosition.set(parkingPosition, isAllowed);
    return isAllowed;
  }

  function findParkingPosition(
    model: string,
    { id: standId }: SceneFeature,
    { occupied, usesPierHeading, isAllowedByCaller }: ParkingOptions,
  ): KaohsiungStandFit | null {
    const stand = stands.find(({ id }) => id === standId);
    if (!stand || aircraftFamilyOf(model) === 'Unknown' || isStandTaken(standId, occupied)) return null;
    const canParkAt = (parkingPosition: StandFit) =>
      isAllowedAtStand(parkingPosition, stand) &&
      !overlapsAny(withTurbopropParts(parkingPosition), occupied) &&
      isAllowedByCaller(parkingPosition);
    for (const attempt of attemptsFor(stand, usesPierHeading)) {
      // The placer gets no other aircraft to avoid, because it does not know the wings and engines of turboprops.
      // `canParkAt` tests whether the aircraft touches another one.
      const parkingPosition = placer.place(model, attempt.shiftedStand, NO_FOOTPRINTS, canParkAt);
      if (parkingPosition) return toKaohsiungParkingPosition(parkingPosition, stand, attempt);
    }
    return null;
  }

  /**
   * Returns the longest straight line on which an aircraft can roll to a parking position without touching anything.
   */
  function findRunInPath({ model, center, u: direction, yaw }: StandFit, occupied: readonly Footprint[]): RunIn | null {
    const isFree = (point: PlanPoint) => {
      const footprint = aircraftFootprint(model, point, direction);
      return footprint.wheels.every((wheel) => isOnApron(data, wheel)) && isClear(footprint, occupied);
    };
    for (const length of RUN_IN_LENGTHS_M) {
      const start: PlanPoint = [center[0] - direction[0] * length, center[1] - direction[1] * length];
      const runIn: RunIn = { start, end: [...center], length, yaw };
      if (runInPoints(runIn).every(isFree)) return runIn;
    }
    return null;
  }

  return {
    place: (model, stand, occupied = NO_FOOTPRINTS, accept = () => true) =>
      findParkingPosition(model, stand, { occupied, usesPierHeading: true, isAllowedByCaller: accept }),
    docking(model, stand, occupied = NO_FOOTPRINTS) {
      const hasFreeRunIn = (parkingPosition: StandFit) => findRunInPath(parkingPosition, occupied) !== null;
      const options = { occupied, usesPierHeading: false, isAllowedByCaller: hasFreeRunIn };
      const position = findParkingPosition(model, stand, options);
      const runIn = position && findRunInPath(position, occupied);
      return runIn ? { pose: position, approach: runIn } : null;
    },
    clear: isClear,
    stands,
    provenance: 'model_estimated',
    official_stand_mapping: false,
  };
}

/** Adds to a parking position what is known about it: which stand it belongs to, and how it was estimated. */
function toKaohsiungParkingPosition(
  parkingPosition: StandFit,
  stand: KaohsiungStand,
  { shiftBackM, hasPierHeading }: ParkingAttempt,
): KaohsiungStandFit {
  const kaohsiungFit: KaohsiungStandFit = {
    ...parkingPosition,
    stand_id: stand.id,
    stand_ref: stand.ref,
    reference_point: [...stand.center],
    reference_shift_m: shiftBackM,
    position_kind: 'model_estimated',
    official_heading: false,
    gate: null,
    estimate_method: ESTIMATE_METHOD,
  };
  if (hasPierHeading) kaohsiungFit.heading_basis = 'model-concourse-normal';
  return kaohsiungFit;
}

/**
 * Returns a copy of a stand, moved back by `shiftBackM` metres. The stand placer parks aircraft there that face
 * `heading` and are not larger than `largestAircraft`.
 */
function createShiftedStand(
  stand: SceneFeature,
  heading: Readonly<PlanPoint>,
  shiftBackM: number,
  largestAircraft: AircraftProfile,
): SceneFeature {
  const [x, z] = stand.center;
  return {
    ...stand,
    placement: PLACED_BY_HEADING,
    stand_heading: heading,
    max_span: largestAircraft.span,
    max_length: largestAircraft.length,
    center: [x - heading[0] * shiftBackM, z - heading[1] * shiftBackM],
  };
}
