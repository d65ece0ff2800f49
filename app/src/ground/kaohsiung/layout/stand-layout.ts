import { isOnApron } from '../../../aircraft/motion/ground/paved-surface';
import { aircraftFootprint, type Footprint } from '../../../aircraft/placement/footprints';
import { footprintsOverlap } from '../../../aircraft/placement/ground-obstacles';
import { createStandPlacer, type StandFit, type StandPlacer } from '../../../aircraft/placement/stand-placement';
import { aircraftFamilyOf } from '../../../aircraft/types/families';
import { aircraftProfileFor } from '../../../aircraft/types/profiles';
import type { KaohsiungSceneData } from '../../../airports/kaohsiung/scene-data';
import { distance, type PlanPoint, type Polyline } from '../../../core/plan';
import { type SlicedBuild, withoutPauses } from '../../../scene/blocks/geometry/sliced-build';
import type { AirportSceneData, SceneFeature } from '../../../scene/contracts/scene-data';
import type { SceneModel } from '../../../scene/contracts/scene-model';
import { type DockingApproach, runInPoints } from './docking-motion';
import { headingCandidates, parkedDirectionAtPier } from './stand-headings';
import { boxStructuresInSlices } from './structure-boxes';
import { createTurbopropFootprintReplacer } from './turboprop-envelope';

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

type StandDocking = { pose: KaohsiungStandFit; approach: DockingApproach };
export type KaohsiungStand = SceneFeature & { ref: string };

export type KaohsiungStandLayout = Pick<StandPlacer, 'clear'> & {
  place(...demand: Parameters<StandPlacer['place']>): KaohsiungStandFit | null;
  /** Returns a parking position that the aircraft can reach on a straight line, and that line. */
  docking(model: string, stand: SceneFeature, occupied?: readonly Footprint[]): StandDocking | null;
  stands: readonly KaohsiungStand[];
  provenance: 'model_estimated';
  official_stand_mapping: false;
};

const REMOTE_STAND_PLACEMENT = 'ins';
const REFERENCE_SHIFTS_M = [0, 8, 16, 24, 32, 48];
/** An aircraft may be nearer to a neighbouring stand than to its own by up to this distance. */
const NEIGHBOUR_TOLERANCE_M = 0.5;
const RUN_INS_M = [12, 9, 6, 3];
const ESTIMATE_METHOD = 'TSA/TPE shared INS placement with current KHH rendered clearance';
const DESIGNATORS: Record<string, string | undefined> = { 'B777-300ER': 'B77W', A321NEO: 'A321' };
export const NO_FOOTPRINTS: readonly Footprint[] = [];

export const normalizeMaxAircraft = (name = ''): string => DESIGNATORS[name] ?? name;

/**
 * A parking position to try at a stand. `shiftedStand` is a copy of the stand, moved back by `shiftBackM` metres, with
 * the one heading that is to be tried.
 */
type ParkingPoseToTry = { shiftedStand: SceneFeature; shiftBackM: number; isSquareToConcourse: boolean };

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
  // Each of these functions overwrites its last result, so the two aircraft that are compared need one each.
  const withTurbopropParts = createTurbopropFootprintReplacer();
  const otherWithTurbopropParts = createTurbopropFootprintReplacer();

  function overlapsAny(fullFootprint: Footprint, others: readonly Footprint[]): boolean {
    for (const other of others) if (footprintsOverlap(fullFootprint, otherWithTurbopropParts(other))) return true;
    return false;
  }

  function clear(footprint: Footprint, others = NO_FOOTPRINTS): boolean {
    const fullFootprint = withTurbopropParts(footprint);
    return !overlapsAny(fullFootprint, others) && !meetsStructure(fullFootprint);
  }

  // The poses to try at each stand. They are created once, because the stand placer caches its results by object.
  const posesWithPierHeading = new Map<SceneFeature, ParkingPoseToTry[]>();
  const posesWithAllHeadings = new Map<SceneFeature, ParkingPoseToTry[]>();

  /** With `prefersPierHeading`, aircraft at the piers face only along the terminal's axis, or against it. */
  function posesToTry(stand: SceneFeature, prefersPierHeading: boolean): ParkingPoseToTry[] {
    const cache = prefersPierHeading ? posesWithPierHeading : posesWithAllHeadings;
    const cachedPoses = cache.get(stand);
    if (cachedPoses) return cachedPoses;
    const pierHeading = prefersPierHeading ? parkedDirectionAtPier(data, stand) : null;
    const headings = pierHeading ? [pierHeading] : headingCandidates(data, stand);
    const poses = listPosesToTry(stand, headings, pierHeading !== null);
    cache.set(stand, poses);
    return poses;
  }

  function isNearestStand({ center }: StandFit, stand: SceneFeature): boolean {
    const minDistanceM = distance(center, stand.center) - NEIGHBOUR_TOLERANCE_M;
    return stands.every((other) => distance(center, other.center) >= minDistanceM);
  }

  const allowedByPose = new WeakMap<StandFit, boolean>();

  /**
   * Whether a parking position is nearer to its own stand than to any other, and touches no building. The result is
   * cached by `pose`, because each pose belongs to only one stand.
   */
  function isAllowedAtStand(pose: StandFit, stand: SceneFeature): boolean {
    const cachedResult = allowedByPose.get(pose);
    if (cachedResult !== undefined) return cachedResult;
    const isAllowed = isNearestStand(pose, stand) && clear(pose);
    allowedByPose.set(pose, isAllowed);
    return isAllowed;
  }

  function findParkingPose(
    model: string,
    { id }: SceneFeature,
    occupied: readonly Footprint[],
    prefersPierHeading: boolean,
    isAccepted: (pose: StandFit) => boolean,
  ): KaohsiungStandFit | null {
    const stand = stands.find((own) => own.id === id);
    if (!stand || aircraftFamilyOf(model) === 'Unknown') return null;
    const isStandOccupied = occupied.some((other) => 'stand_id' in other && other.stand_id === id);
    if (isStandOccupied) return null;
    const canParkAt = (pose: StandFit) =>
      isAllowedAtStand(pose, stand) && !overlapsAny(withTurbopropParts(pose), occupied) && isAccepted(pose);
    // The placer gets no obstacles, because it would test them without the wings and engines of turboprops. `canParkAt`
    // tests them instead.
    const noObstacles = NO_FOOTPRINTS;
    for (const { shiftedStand, shiftBackM, isSquareToConcourse } of posesToTry(stand, prefersPierHeading)) {
      const pose = placer.place(model, shiftedStand, noObstacles, canParkAt);
      if (pose) return describeFit(pose, stand, shiftBackM, isSquareToConcourse);
    }
    return null;
  }

  function findRunIn({ model, center, u, yaw }: StandFit, occupied: readonly Footprint[]): DockingApproach | undefined {
    const isFree = (point: PlanPoint) => {
      const footprint = aircraftFootprint(model, point, u);
      return footprint.wheels.every((wheel) => isOnApron(data, wheel)) && clear(footprint, occupied);
    };
    return RUN_INS_M.map(
      (length): DockingApproach => ({
        start: [center[0] - u[0] * length, center[1] - u[1] * length],
        end: [...center],
        length,
        yaw,
      }),
    ).find((approach) => runInPoints(approach).every(isFree));
  }

  return {
    place: (model, stand, occupied = NO_FOOTPRINTS, accept = () => true) =>
      findParkingPose(model, stand, occupied, true, accept),
    docking(model, stand, occupied = NO_FOOTPRINTS) {
      const hasFreeRunIn = (candidate: StandFit) => findRunIn(candidate, occupied) !== undefined;
      const pose = findParkingPose(model, stand, occupied, false, hasFreeRunIn);
      const approach = pose && findRunIn(pose, occupied);
      return approach ? { pose, approach } : null;
    },
    clear,
    stands,
    provenance: 'model_estimated',
    official_stand_mapping: false,
  };
}

function describeFit(
  pose: StandFit,
  stand: KaohsiungStand,
  shiftBackM: number,
  isSquareToConcourse: boolean,
): KaohsiungStandFit {
  return {
    ...pose,
    stand_id: stand.id,
    stand_ref: stand.ref,
    reference_point: [...stand.center],
    reference_shift_m: shiftBackM,
    position_kind: 'model_estimated',
    official_heading: false,
    gate: null,
    estimate_method: ESTIMATE_METHOD,
    ...(isSquareToConcourse && { heading_basis: 'model-concourse-normal' }),
  };
}

function listPosesToTry(stand: SceneFeature, headings: Polyline, isSquareToConcourse: boolean): ParkingPoseToTry[] {
  const largest = normalizeMaxAircraft(stand.max_aircraft);
  if (aircraftFamilyOf(largest) === 'Unknown') return [];
  const { span, length } = aircraftProfileFor(largest);
  const [x, z] = stand.center;
  return headings.flatMap((heading) =>
    REFERENCE_SHIFTS_M.map((shiftBackM): ParkingPoseToTry => {
      const center: PlanPoint = [x - heading[0] * shiftBackM, z - heading[1] * shiftBackM];
      return {
        shiftedStand: {
          ...stand,
          placement: REMOTE_STAND_PLACEMENT,
          stand_heading: heading,
          max_span: span,
          max_length: length,
          center,
        },
        shiftBackM,
        isSquareToConcourse,
      };
    }),
  );
}
