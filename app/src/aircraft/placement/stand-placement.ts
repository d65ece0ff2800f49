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

const PAVED_HALF_WIDTH_M = 11.5; // half the width of the paving along a lead-in line
const NOSE_WHEEL_SHARE = 0.34; // distance of the nose wheel ahead of the middle, as a share of the length
const SHORT_SETBACKS_M = [0, 2, 4, 6, 9, 12];
const GATE_SETBACKS_M = [...SHORT_SETBACKS_M, 16, 20];
const SIDE_SHIFTS_M = [0, 2, -2, 4, -4];
/**
 * Where the centre of an aircraft is when its front door is beside the end of the boarding bridge: `length` aircraft
 * lengths behind that end, and `width` fuselage widths plus `gapM` metres to its right, as seen from the cockpit.
 */
const BESIDE_BRIDGE = { length: 0.3, width: 0.5, gapM: 3.3 };
const NO_FOOTPRINTS: readonly Footprint[] = [];

/** Returns a placer, which finds free positions for aircraft at stands. All ground traffic of an airport shares one. */
export function createStandPlacer(data: StandSite): StandPlacer {
  const isClearOfBuildings = createObstacleTest(data);
  const isPaved = createPavingTest(data);
  const isOnApron = ([x, z]: PlanPoint) => data.aprons.some(({ points }) => pointInPolygon(points, x, z));

  /** Finds the positions at a stand where an aircraft stands on paving and touches no building. */
  function* findParkingPositions(model: string, stand: SceneFeature): Generator<StandFit> {
    for (const { center, forward, isMoved } of positionsToTry(data, model, stand)) {
      const footprint = aircraftFootprint(model, center, forward);
      const isOnPaving = footprint.wheels.every((wheel) => canWheelStandAt(wheel, stand));
      if (!isOnPaving || !isClearOfBuildings(footprint)) continue;
      yield { ...footprint, yaw: Math.atan2(-forward[1], forward[0]), adjusted: isMoved };
    }
  }

  function canWheelStandAt(wheel: PlanPoint, stand: SceneFeature): boolean {
    if (isPlacedByHeading(stand)) return isOnApron(wheel);
    const isApronUnmapped = stand.terminal?.startsWith('T3'); // the aprons of Terminal 3 are not mapped yet
    if (isApronUnmapped) return true;
    const isLeadInLinePaved = rctpGatePlanFor(data, stand) !== null;
    return isLeadInLinePaved ? isPaved(wheel) : isOnApron(wheel);
  }

  // Buildings do not move. So the positions are stored, and the next one is searched for only when all before it are
  // occupied.
  type ParkingPositions = { found: StandFit[]; search: Generator<StandFit> | null };
  const positionsByStand = new WeakMap<SceneFeature, Map<string, ParkingPositions>>();

  function cachedParkingPositions(model: string, stand: SceneFeature): ParkingPositions {
    let positionsByModel = positionsByStand.get(stand);
    if (!positionsByModel) {
      positionsByModel = new Map();
      positionsByStand.set(stand, positionsByModel);
    }
    let positions = positionsByModel.get(model);
    if (!positions) {
      positions = { found: [], search: findParkingPositions(model, stand) };
      positionsByModel.set(model, positions);
    }
    return positions;
  }

  return {
    place(model, stand, occupied = NO_FOOTPRINTS, accept = always) {
      const positions = cachedParkingPositions(model, stand);
      for (let index = 0; ; index++) {
        if (index === positions.found.length) {
          const next = positions.search?.next();
          if (!next || next.done) {
            positions.search = null;
            return null;
          }
          positions.found.push(next.value);
        }
        const fit = positions.found[index];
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

type ParkingPosition = {
  /** The middle of the fuselage. */
  center: PlanPoint;
  /** Unit vector towards the nose. */
  forward: PlanPoint;
  /** Whether the aircraft stands further back or to the side than usual. */
  isMoved: boolean;
};

const isPlacedByHeading = ({ placement, stand_heading }: SceneFeature): boolean =>
  placement === PLACED_BY_HEADING && Boolean(stand_heading);

/** Returns the positions in which an aircraft may park at a stand, the usual one first. None if it is too large. */
function* positionsToTry(data: StandSite, model: string, stand: SceneFeature): Generator<ParkingPosition> {
  const profile = aircraftProfileFor(model);
  if (isPlacedByHeading(stand)) {
    if (!fitsStandLimits(model, profile, stand)) return;
    yield* positionsBehindStop(stand.center, stand.stand_heading!, profile, SHORT_SETBACKS_M);
    return;
  }
  const { stand: standPoint, boarding_type } = stand;
  if (!standPoint || boarding_type === 'bus') return;
  const taoyuanGatePlan = rctpGatePlanFor(data, stand);
  if (!taoyuanGatePlan) {
    yield* positionsBesideBridge(bridgeEndOf(data, stand), standPoint, profile);
  } else if (fitsTaoyuanGate(model, profile, stand)) {
    const { stop, u: forward } = taoyuanGatePlan;
    yield* positionsBehindStop(stop, forward, profile, GATE_SETBACKS_M);
  }
}

/** Returns positions in which the nose wheel stands short of the stop mark, by each of the distances in `setbacksM`. */
function* positionsBehindStop(
  stop: PlanPoint,
  forward: PlanPoint,
  { length }: AircraftProfile,
  setbacksM: readonly number[],
): Generator<ParkingPosition> {
  for (const setback of setbacksM) {
    const behindStop = NOSE_WHEEL_SHARE * length + setback;
    yield { center: offsetPoint(stop, forward, -behindStop, 0), forward, isMoved: setback !== 0 };
  }
}

/** Returns positions with the front door beside the end of a boarding bridge. */
function* positionsBesideBridge(
  bridgeEnd: PlanPoint,
  standPoint: PlanPoint,
  { length, width }: AircraftProfile,
): Generator<ParkingPosition> {
  const [dx, dz] = [bridgeEnd[0] - standPoint[0], bridgeEnd[1] - standPoint[1]];
  const distance = Math.hypot(dx, dz);
  if (distance === 0) return; // the direction of the nose is unknown
  const forward: PlanPoint = [dx / distance, dz / distance];
  const sideOffset = BESIDE_BRIDGE.width * width + BESIDE_BRIDGE.gapM;
  for (const setback of GATE_SETBACKS_M) {
    for (const shift of SIDE_SHIFTS_M) {
      const center = offsetPoint(bridgeEnd, forward, -(BESIDE_BRIDGE.length * length + setback), sideOffset + shift);
      yield { center, forward, isMoved: setback !== 0 || shift !== 0 };
    }
  }
}

function offsetPoint(point: PlanPoint, forward: PlanPoint, ahead: number, right: number): PlanPoint {
  const [x, z] = point;
  const [forwardX, forwardZ] = forward;
  return [x + ahead * forwardX - right * forwardZ, z + ahead * forwardZ + right * forwardX];
}

// ── Paving ──

/**
 * Returns a function that tells whether a point is paved: on an apron or, at some airports, along a stand's lead-in
 * line.
 */
function createPavingTest({ meta, aprons, stands = [] }: StandSite): (point: PlanPoint) => boolean {
  const pavedLeadInLines = AIRPORT_FACTS[meta.icao].hasPavedGuides ? stands : [];
  const outlines = [
    ...aprons.map(({ points }) => points),
    ...pavedLeadInLines.flatMap(({ points }) =>
      points.slice(1).map((to, index) => rectangleAlong(points[index], to, PAVED_HALF_WIDTH_M)),
    ),
  ];
  const areas = outlines.map((outline) => footprintPart(outline, { minY: 0, maxY: 0 }));
  return ([x, z]) =>
    areas.some(
      ({ polygon, bounds: { minX, maxX, minZ, maxZ } }) =>
        x >= minX && x <= maxX && z >= minZ && z <= maxZ && pointInPolygon(polygon, x, z),
    );
}

// ── Size limits ──

function fitsStandLimits(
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

function fitsTaoyuanGate(model: string, profile: AircraftProfile, { ref = '' }: SceneFeature): boolean {
  const limit = CORNER_LIMITS[ref];
  const isCornerGate = limit !== undefined;
  if (!isCornerGate) return true;
  const isPassengerJet = !profile.turboprop && !isMilitary(profile) && !profile.freighter;
  if (!isPassengerJet || NOT_AT_CORNERS.includes(aircraftFamilyOf(model))) return false;
  return profile.length <= limit.length && profile.span <= limit.span;
}
