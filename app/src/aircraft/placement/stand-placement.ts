import { AIRPORT_FACTS } from '../../airports/facts';
import { type PlanPoint, pointInPolygon } from '../../core/plan';
import type { AirportSceneData, SceneFeature } from '../../scene/contracts/scene-data';
import { type AircraftFamily, aircraftFamilyOf } from '../types/families';
import { type AircraftProfile, aircraftProfileFor } from '../types/profiles';
import { aircraftFootprint, type Footprint, footprintPart } from './footprints';
import { createObstacleTest, footprintsOverlap, rectangleAlong } from './ground-obstacles';
import { bridgeEndOf, rctpGatePlanFor } from './taoyuan-gate-plans';

export type StandFit = Footprint & {
  /** Rotation of the model about the vertical axis, radians. */
  yaw: number;
  /** Whether the aircraft stands further back or to the side than usual. */
  adjusted: boolean;
};

export type StandPlacer = {
  /** Returns the first position at the stand that touches nothing and that `accept` approves. */
  place(
    model: string,
    stand: SceneFeature,
    occupied?: readonly Footprint[],
    accept?: (fit: StandFit) => boolean,
  ): StandFit | null;
  /**
   * Returns whether a footprint touches no building, no boarding bridge and none of the footprints in `others`.
   * Allocates nothing.
   */
  clear(footprint: Footprint, others?: readonly Footprint[]): boolean;
};

export type StandSite = Pick<AirportSceneData, 'meta' | 'features' | 'aprons' | 'bridges'> &
  Partial<Pick<AirportSceneData, 'stands'>>;

const PAVED_HALF_WIDTH_M = 11.5; // half the width of the paving along a guide line
const NOSE_WHEEL_SHARE = 0.34; // distance of the nose wheel ahead of the middle, as a share of the length
const REMOTE_SETBACKS_M = [0, 2, 4, 6, 9, 12];
const GATE_SETBACKS_M = [...REMOTE_SETBACKS_M, 16, 20];
const SIDE_SHIFTS_M = [0, 2, -2, 4, -4];
/**
 * Position of an aircraft at a gate without a plan, measured from the end of the boarding bridge, so that the front
 * door is beside it. `length` and `width` are shares of the aircraft's size.
 */
const BESIDE_BRIDGE = { length: 0.3, width: 0.5, gapM: 3.3 };
const NO_FOOTPRINTS: readonly Footprint[] = [];

/** Returns a placer, which finds free positions for aircraft at stands. All ground traffic of an airport shares one. */
export function createStandPlacer(data: StandSite): StandPlacer {
  const isClearOfBuildings = createObstacleTest(data);
  const isPaved = createPavingTest(data);
  const isOnApron = ([x, z]: PlanPoint) => data.aprons.some(({ points }) => pointInPolygon(points, x, z));
  const always = () => true;

  function* findCandidates(model: string, stand: SceneFeature): Generator<StandFit> {
    const profile = aircraftProfileFor(model);
    const { length, width } = profile;
    const noseWheelAhead = NOSE_WHEEL_SHARE * length;
    const inT3 = stand.terminal?.startsWith('T3') ?? false; // the aprons of Terminal 3 are not mapped yet

    const tryPosition = (
      center: PlanPoint,
      u: PlanPoint,
      isAllowed: (wheel: PlanPoint) => boolean,
      adjusted: boolean,
    ) => {
      const footprint = aircraftFootprint(model, center, u);
      if (!footprint.wheels.every(isAllowed) || !isClearOfBuildings(footprint)) return [];
      return [{ ...footprint, yaw: Math.atan2(-u[1], u[0]), adjusted }];
    };

    const isRemoteStand = stand.placement === 'ins';
    if (isRemoteStand && stand.stand_heading) {
      if (!fitsRemoteStand(model, profile, stand)) return;
      const u = stand.stand_heading;
      for (const setback of REMOTE_SETBACKS_M) {
        yield* tryPosition(offsetPoint(stand.center, u, -(noseWheelAhead + setback), 0), u, isOnApron, setback !== 0);
      }
      return;
    }
    if (!stand.stand || stand.boarding_type === 'bus') return;

    const plan = rctpGatePlanFor(data, stand);
    if (plan) {
      if (!fitsCornerGate(model, profile, stand)) return;
      for (const setback of GATE_SETBACKS_M) {
        yield* tryPosition(
          offsetPoint(plan.stop, plan.u, -(noseWheelAhead + setback), 0),
          plan.u,
          inT3 ? always : isPaved,
          setback !== 0,
        );
      }
      return;
    }

    const anchor = bridgeEndOf(data, stand);
    const [dx, dz] = [anchor[0] - stand.stand[0], anchor[1] - stand.stand[1]];
    const distance = Math.hypot(dx, dz);
    if (distance === 0) return; // the direction of the nose is unknown
    const u: PlanPoint = [dx / distance, dz / distance];
    const sideOffset = BESIDE_BRIDGE.width * width + BESIDE_BRIDGE.gapM;
    for (const setback of GATE_SETBACKS_M) {
      for (const shift of SIDE_SHIFTS_M) {
        const center = offsetPoint(anchor, u, -(BESIDE_BRIDGE.length * length + setback), sideOffset + shift);
        yield* tryPosition(center, u, inT3 ? always : isOnApron, setback !== 0 || shift !== 0);
      }
    }
  }

  // Buildings do not move. So candidates are stored, and the next one is searched for only when all before it are
  // occupied.
  type Candidates = { found: StandFit[]; search: Generator<StandFit> | null };
  const candidatesByStand = new WeakMap<SceneFeature, Map<string, Candidates>>();

  function cachedCandidates(model: string, stand: SceneFeature): Candidates {
    let candidatesByModel = candidatesByStand.get(stand);
    if (!candidatesByModel) candidatesByStand.set(stand, (candidatesByModel = new Map()));
    let candidates = candidatesByModel.get(model);
    if (!candidates) candidatesByModel.set(model, (candidates = { found: [], search: findCandidates(model, stand) }));
    return candidates;
  }

  return {
    place(model, stand, occupied = NO_FOOTPRINTS, accept = always) {
      const candidates = cachedCandidates(model, stand);
      for (let index = 0; ; index++) {
        if (index === candidates.found.length) {
          const next = candidates.search?.next();
          if (!next || next.done) {
            candidates.search = null;
            return null;
          }
          candidates.found.push(next.value);
        }
        const fit = candidates.found[index];
        if (isClearOf(fit, occupied) && accept(fit)) return fit;
      }
    },
    clear: (footprint, others = NO_FOOTPRINTS) => isClearOfBuildings(footprint) && isClearOf(footprint, others),
  };
}

function isClearOf(footprint: Footprint, others: readonly Footprint[]): boolean {
  for (const other of others) if (footprintsOverlap(footprint, other)) return false;
  return true;
}

function offsetPoint([x, z]: PlanPoint, [ux, uz]: PlanPoint, ahead: number, right: number): PlanPoint {
  return [x + ahead * ux - right * uz, z + ahead * uz + right * ux];
}

/**
 * Returns a function that tells whether a point is paved: on an apron or, at some airports, along a stand's guide line.
 */
function createPavingTest({ meta, aprons, stands = [] }: StandSite): (point: PlanPoint) => boolean {
  const guides = AIRPORT_FACTS[meta.icao].hasPavedGuides ? stands : [];
  const outlines = [
    ...aprons.map(({ points }) => points),
    ...guides.flatMap(({ points }) =>
      points.slice(1).map((to, index) => rectangleAlong(points[index], to, PAVED_HALF_WIDTH_M)),
    ),
  ];
  const areas = outlines.map((outline) => footprintPart(outline, { minY: 0, maxY: 0 }, (point) => point));
  return ([x, z]) =>
    areas.some(
      ({ polygon, bounds: { minX, maxX, minZ, maxZ } }) =>
        x >= minX && x <= maxX && z >= minZ && z <= maxZ && pointInPolygon(polygon, x, z),
    );
}

// ── Size limits ──

function fitsRemoteStand(
  model: string,
  { span, length }: AircraftProfile,
  { max_span = Infinity, max_length = Infinity }: SceneFeature,
): boolean {
  return aircraftFamilyOf(model) !== 'Unknown' && span <= max_span && length <= max_length;
}

/** Size of the largest aircraft that fits the gates at the corners of Terminal 1's concourses, metres. */
const CORNER_LIMITS: Record<string, { length: number; span: number } | undefined> = {
  A1: { length: 45, span: 36.5 },
  A2: { length: 64, span: 61.5 },
  A3: { length: 64, span: 61.5 },
  B1: { length: 45, span: 36.5 },
  B2: { length: 67, span: 65 },
  B3: { length: 45, span: 36.5 },
};
const NOT_AT_CORNERS: readonly AircraftFamily[] = ['Unknown', 'EJet', '787'];

function fitsCornerGate(model: string, profile: AircraftProfile, { ref = '' }: SceneFeature): boolean {
  const limit = CORNER_LIMITS[ref];
  if (!limit) return true;
  const { turboprop, cargo, freighter, cargoVariant, length, span } = profile;
  if (turboprop || cargo || freighter || cargoVariant || NOT_AT_CORNERS.includes(aircraftFamilyOf(model))) return false;
  return length <= limit.length && span <= limit.span;
}
