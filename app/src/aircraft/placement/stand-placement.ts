import { AIRPORT_FACTS } from '../../airports/facts';
import { type PlanPoint, pointInPolygon } from '../../core/plan';
import type { AirportSceneData, SceneFeature } from '../../scene/contracts/scene-data';
import { type AircraftFamily, aircraftFamilyOf } from '../types/families';
import { type AircraftProfile, aircraftProfileFor } from '../types/profiles';
import { aircraftFootprint, type Footprint, footprintPart } from './footprints';
import { createObstacleTest, footprintsTouch, strip } from './ground-obstacles';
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
  /** Returns whether a footprint touches no building, no boarding bridge and none of the others. Allocates nothing. */
  clear(footprint: Footprint, others?: readonly Footprint[]): boolean;
};

export type StandSite = Pick<AirportSceneData, 'meta' | 'features' | 'aprons' | 'bridges'> &
  Partial<Pick<AirportSceneData, 'stands'>>;

const GUIDE_HALF_WIDTH_M = 11.5; // half the width of the paving along a guide line
const NOSE_WHEEL = 0.34; // distance of the nose wheel ahead of the middle, as a share of the length
const REMOTE_BACK_OFFS_M = [0, 2, 4, 6, 9, 12];
const GATE_BACK_OFFS_M = [...REMOTE_BACK_OFFS_M, 16, 20];
const SIDE_SHIFTS_M = [0, 2, -2, 4, -4];
/**
 * Where an aircraft stands at a gate without a plan: its front door is beside the end of the boarding bridge. `length`
 * and `width` are shares of its size.
 */
const BESIDE_BRIDGE = { length: 0.3, width: 0.5, gapM: 3.3 };
const NOBODY: readonly Footprint[] = [];

/** Returns a placer, which finds free positions for aircraft at stands. All ground traffic of an airport shares one. */
export function createStandPlacer(data: StandSite): StandPlacer {
  const touchesNothingBuilt = createObstacleTest(data);
  const isPaved = createPavingTest(data);
  const onApron = ([x, z]: PlanPoint) => data.aprons.some(({ points }) => pointInPolygon(points, x, z));
  const anywhere = () => true;

  function* candidatesFor(model: string, stand: SceneFeature): Generator<StandFit> {
    const profile = aircraftProfileFor(model);
    const { length, width } = profile;
    const noseWheel = NOSE_WHEEL * length;
    const inT3 = stand.terminal?.startsWith('T3') ?? false; // the aprons of Terminal 3 are not mapped yet

    const fitAt = (center: PlanPoint, u: PlanPoint, paved: (wheel: PlanPoint) => boolean, adjusted: boolean) => {
      const footprint = aircraftFootprint(model, center, u);
      if (!footprint.wheels.every(paved) || !touchesNothingBuilt(footprint)) return [];
      return [{ ...footprint, yaw: Math.atan2(-u[1], u[0]), adjusted }];
    };

    if (stand.placement === 'ins' && stand.stand_heading) {
      if (!fitsRemoteStand(model, profile, stand)) return;
      const u = stand.stand_heading;
      for (const back of REMOTE_BACK_OFFS_M) {
        yield* fitAt(moved(stand.center, u, -(noseWheel + back), 0), u, onApron, back !== 0);
      }
      return;
    }
    if (!stand.stand || stand.boarding_type === 'bus') return;

    const plan = rctpGatePlanFor(data, stand);
    if (plan) {
      if (!fitsCornerGate(model, profile, stand)) return;
      for (const back of GATE_BACK_OFFS_M) {
        yield* fitAt(moved(plan.stop, plan.u, -(noseWheel + back), 0), plan.u, inT3 ? anywhere : isPaved, back !== 0);
      }
      return;
    }

    const anchor = bridgeEndOf(data, stand);
    const [dx, dz] = [anchor[0] - stand.stand[0], anchor[1] - stand.stand[1]];
    const distance = Math.hypot(dx, dz);
    if (distance === 0) return; // the direction of the nose is unknown
    const u: PlanPoint = [dx / distance, dz / distance];
    const aside = BESIDE_BRIDGE.width * width + BESIDE_BRIDGE.gapM;
    for (const back of GATE_BACK_OFFS_M) {
      for (const shift of SIDE_SHIFTS_M) {
        const center = moved(anchor, u, -(BESIDE_BRIDGE.length * length + back), aside + shift);
        yield* fitAt(center, u, inT3 ? anywhere : onApron, back !== 0 || shift !== 0);
      }
    }
  }

  // Buildings do not move. So candidates are stored, and the next one is searched for only when all before it are
  // occupied.
  type Candidates = { found: StandFit[]; more: Generator<StandFit> | null };
  const known = new WeakMap<SceneFeature, Map<string, Candidates>>();

  function candidatesOf(model: string, stand: SceneFeature): Candidates {
    let models = known.get(stand);
    if (!models) known.set(stand, (models = new Map()));
    let candidates = models.get(model);
    if (!candidates) models.set(model, (candidates = { found: [], more: candidatesFor(model, stand) }));
    return candidates;
  }

  return {
    place(model, stand, occupied = NOBODY, accept = anywhere) {
      const candidates = candidatesOf(model, stand);
      for (let index = 0; ; index++) {
        if (index === candidates.found.length) {
          const next = candidates.more?.next();
          if (!next || next.done) {
            candidates.more = null;
            return null;
          }
          candidates.found.push(next.value);
        }
        const fit = candidates.found[index];
        if (touchesNone(fit, occupied) && accept(fit)) return fit;
      }
    },
    clear: (footprint, others = NOBODY) => touchesNothingBuilt(footprint) && touchesNone(footprint, others),
  };
}

function touchesNone(footprint: Footprint, others: readonly Footprint[]): boolean {
  for (const other of others) if (footprintsTouch(footprint, other)) return false;
  return true;
}

function moved([x, z]: PlanPoint, [ux, uz]: PlanPoint, ahead: number, right: number): PlanPoint {
  return [x + ahead * ux - right * uz, z + ahead * uz + right * ux];
}

/**
 * Returns a function that tells whether a point is paved: on an apron or, at some airports, along a stand's guide line.
 */
function createPavingTest({ meta, aprons, stands = [] }: StandSite): (point: PlanPoint) => boolean {
  const guides = AIRPORT_FACTS[meta.icao].hasPavedGuides ? stands : [];
  const outlines = [
    ...aprons.map(({ points }) => points),
    ...guides.flatMap(({ points }) => points.slice(1).map((to, index) => strip(points[index], to, GUIDE_HALF_WIDTH_M))),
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
