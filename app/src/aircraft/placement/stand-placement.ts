import { AIRPORT_FACTS } from '../../airports/facts';
import { type PlanPoint, pointInPolygon } from '../../core/plan';
import { type AirportSceneData, PLACED_BY_HEADING, type SceneFeature } from '../../scene/contracts/scene-data';
import { type AircraftFamily, aircraftFamilyOf } from '../types/families';
import { type AircraftProfile, aircraftProfileFor, isMilitary } from '../types/profiles';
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
 * Where the centre of an aircraft is at a gate without an `RctpGatePlan`, so that its front door is beside the boarding
 * bridge: `length` × its length behind the bridge's end, and `width` × its fuselage's width + `gapM` to the right.
 */
const BESIDE_BRIDGE = { length: 0.3, width: 0.5, gapM: 3.3 };
const NO_FOOTPRINTS: readonly Footprint[] = [];

/** Returns a placer, which finds free positions for aircraft at stands. All ground traffic of an airport shares one. */
export function createStandPlacer(data: StandSite): StandPlacer {
  const isClearOfBuildings = createObstacleTest(data);
  const isPaved = createPavingTest(data);
  const isOnApron = ([x, z]: PlanPoint) => data.aprons.some(({ points }) => pointInPolygon(points, x, z));

  function* findCandidates(model: string, stand: SceneFeature): Generator<StandFit> {
    const isWheelAllowedAt = wheelTestFor(stand);
    for (const { center, u, adjusted } of positionsAt(data, model, stand)) {
      const footprint = aircraftFootprint(model, center, u);
      const isFree = footprint.wheels.every(isWheelAllowedAt) && isClearOfBuildings(footprint);
      if (isFree) yield { ...footprint, yaw: Math.atan2(-u[1], u[0]), adjusted };
    }
  }

  /** Returns a function that tells whether a wheel may stand at a point. */
  function wheelTestFor(stand: SceneFeature): (wheel: PlanPoint) => boolean {
    if (isRemoteStand(stand)) return isOnApron;
    if (stand.terminal?.startsWith('T3')) return always; // the aprons of Terminal 3 are not mapped yet
    return rctpGatePlanFor(data, stand) ? isPaved : isOnApron;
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

const always = () => true;

function isClearOf(footprint: Footprint, others: readonly Footprint[]): boolean {
  for (const other of others) if (footprintsOverlap(footprint, other)) return false;
  return true;
}

// ── Positions to try ──

/** `center` is the middle of the fuselage, and `u` the unit vector towards the nose. */
type Position = { center: PlanPoint; u: PlanPoint; adjusted: boolean };

const isRemoteStand = ({ placement, stand_heading }: SceneFeature): boolean =>
  placement === PLACED_BY_HEADING && Boolean(stand_heading);

/** Returns the positions in which an aircraft may park at a stand, the usual one first. None if it is too large. */
function* positionsAt(data: StandSite, model: string, stand: SceneFeature): Generator<Position> {
  const profile = aircraftProfileFor(model);
  if (isRemoteStand(stand)) {
    if (!fitsRemoteStand(model, profile, stand)) return;
    yield* positionsBehindStop(stand.center, stand.stand_heading!, profile, REMOTE_SETBACKS_M);
    return;
  }
  if (!stand.stand || stand.boarding_type === 'bus') return;
  const plan = rctpGatePlanFor(data, stand);
  if (!plan) yield* positionsBesideBridge(bridgeEndOf(data, stand), stand.stand, profile);
  else if (fitsCornerGate(model, profile, stand))
    yield* positionsBehindStop(plan.stop, plan.u, profile, GATE_SETBACKS_M);
}

/** Returns positions whose nose wheel stands at a stop, or short of it. */
function* positionsBehindStop(
  stop: PlanPoint,
  u: PlanPoint,
  { length }: AircraftProfile,
  setbacksM: readonly number[],
): Generator<Position> {
  for (const setback of setbacksM) {
    const behindStop = NOSE_WHEEL_SHARE * length + setback;
    yield { center: offsetPoint(stop, u, -behindStop, 0), u, adjusted: setback !== 0 };
  }
}

/** Returns positions with the front door beside the end of a boarding bridge. */
function* positionsBesideBridge(
  bridgeEnd: PlanPoint,
  stand: PlanPoint,
  { length, width }: AircraftProfile,
): Generator<Position> {
  const [dx, dz] = [bridgeEnd[0] - stand[0], bridgeEnd[1] - stand[1]];
  const distance = Math.hypot(dx, dz);
  if (distance === 0) return; // the direction of the nose is unknown
  const u: PlanPoint = [dx / distance, dz / distance];
  const sideOffset = BESIDE_BRIDGE.width * width + BESIDE_BRIDGE.gapM;
  for (const setback of GATE_SETBACKS_M) {
    for (const shift of SIDE_SHIFTS_M) {
      const center = offsetPoint(bridgeEnd, u, -(BESIDE_BRIDGE.length * length + setback), sideOffset + shift);
      yield { center, u, adjusted: setback !== 0 || shift !== 0 };
    }
  }
}

function offsetPoint([x, z]: PlanPoint, [ux, uz]: PlanPoint, ahead: number, right: number): PlanPoint {
  return [x + ahead * ux - right * uz, z + ahead * uz + right * ux];
}

// ── Paving ──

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
  const isPassengerJet = !profile.turboprop && !isMilitary(profile) && !profile.freighter;
  if (!isPassengerJet || NOT_AT_CORNERS.includes(aircraftFamilyOf(model))) return false;
  return profile.length <= limit.length && profile.span <= limit.span;
}
