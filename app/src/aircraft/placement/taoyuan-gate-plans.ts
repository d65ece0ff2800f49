import { distance, lerpPlanPoint, type PlanPoint, type Polyline } from '../../core/plan';
import {
  type AirportSceneData,
  type BridgeLine,
  PLACED_BY_HEADING,
  type SceneFeature,
} from '../../scene/contracts/scene-data';

/** Where and in which direction an aircraft parks at a gate of Taoyuan Airport. */
type RctpGatePlan = {
  /** Unit vector towards the nose. */
  u: PlanPoint;
  /** Where the nose wheel stops. */
  stop: PlanPoint;
  /** The end of the boarding bridge from which `stop` is measured. */
  anchor: PlanPoint;
  /** Direction of `u` in radians: `u` is [cos, sin] of it. */
  angle: number;
  /** Whether the gate lies at the corner of a concourse, where only some aircraft fit. */
  corner: boolean;
};

type GateSite = Pick<AirportSceneData, 'meta' | 'bridges'>;

/** Where the nose wheel stops, relative to the end of the boarding bridge, as seen from the cockpit. */
const STOP_OFFSET_M = { right: 7, ahead: 3 };
const CORNER_OFFSET = Math.PI / 12;
/**
 * Gates at the corners of the concourses, with the angles by which aircraft are turned there from the usual heading.
 */
const CORNER_TURNS = new Map([
  ['A1', Math.PI / 2 - CORNER_OFFSET],
  ['A2', Math.PI / 4 - CORNER_OFFSET],
  ['A3', -CORNER_OFFSET],
  ['B1', Math.PI / 2 - CORNER_OFFSET],
  ['B2', Math.PI / 4 - CORNER_OFFSET],
  ['B3', -CORNER_OFFSET],
]);
const CONCOURSE_ANGLE = { T3: -Math.atan(0.063), others: -0.068 };

const plansByAirport = new WeakMap<GateSite, WeakMap<SceneFeature, RctpGatePlan | null>>();

/**
 * Returns how aircraft park at a gate of Taoyuan Airport. Null for other airports, and for gates where aircraft do not
 * stop nose-in at a boarding bridge.
 */
export function rctpGatePlanFor(data: GateSite, gate: SceneFeature): RctpGatePlan | null {
  let airportPlans = plansByAirport.get(data);
  if (!airportPlans) {
    airportPlans = new WeakMap();
    plansByAirport.set(data, airportPlans);
  }
  let plan = airportPlans.get(gate);
  if (plan === undefined) {
    plan = createTaoyuanGatePlan(data, gate);
    airportPlans.set(gate, plan);
  }
  return plan;
}

function createTaoyuanGatePlan(data: GateSite, gate: SceneFeature): RctpGatePlan | null {
  if (data.meta.icao !== 'RCTP' || !isAtBridge(gate)) return null;
  const angle = taoyuanParkingAngle(gate);
  const [ux, uz] = [Math.cos(angle), Math.sin(angle)];
  const bridgeEnd = bridgeEndOf(data, gate);
  const stop: PlanPoint = [
    bridgeEnd[0] - STOP_OFFSET_M.right * uz + STOP_OFFSET_M.ahead * ux,
    bridgeEnd[1] + STOP_OFFSET_M.right * ux + STOP_OFFSET_M.ahead * uz,
  ];
  const isCornerGate = CORNER_TURNS.has(gate.ref ?? '');
  return { u: [ux, uz], stop, anchor: bridgeEnd, angle, corner: isCornerGate };
}

function isAtBridge({ kind, stand, boarding_type, placement }: SceneFeature): boolean {
  const isRemoteStand = placement === PLACED_BY_HEADING || boarding_type === 'bus';
  return kind === 'gate' && Boolean(stand) && !isRemoteStand;
}

/** Returns the direction in which aircraft park at a gate: at right angles to the concourse, except at its corners. */
function taoyuanParkingAngle({ ref = '', side, terminal }: SceneFeature): number {
  const isAtConcourseAOrD = /^[AD]/.test(ref);
  const sideOfConcourse = side ?? (isAtConcourseAOrD ? -1 : 1); // 1 at larger z than the concourse, -1 at smaller z
  const concourseAngle = terminal?.startsWith('T3') ? CONCOURSE_ANGLE.T3 : CONCOURSE_ANGLE.others;
  const cornerTurn = CORNER_TURNS.get(ref) ?? 0;
  const angleTowardsConcourse = -sideOfConcourse * (Math.PI / 2 + cornerTurn);
  return concourseAngle + angleTowardsConcourse;
}

/**
 * Returns that end of the gate's bridges which is nearest to its stand, or the gate's own position if it has no bridge.
 */
export function bridgeEndOf({ bridges }: Pick<GateSite, 'bridges'>, { id, center, stand }: SceneFeature): PlanPoint {
  const ends = bridges.flatMap(({ gate_id, points }) =>
    gate_id === id && points.length > 0 ? [points[0], points[points.length - 1]] : [],
  );
  if (!stand || ends.length === 0) return center;
  return ends.reduce((best, end) => (distance(end, stand) < distance(best, stand) ? end : best));
}

/**
 * Returns the points of a bridge. At a Taoyuan gate they run from the terminal to the stand. Callers must not change
 * the list.
 */
export function bridgePointsOrdered(data: GateSite & Pick<AirportSceneData, 'features'>, bridge: BridgeLine): Polyline {
  const { points, gate_id } = bridge;
  const gate = data.features.find(({ id }) => id === gate_id);
  if (!gate?.stand || !rctpGatePlanFor(data, gate)) return points;
  const startsAtStand = distance(points[0], gate.stand) < distance(points[points.length - 1], gate.stand);
  return startsAtStand ? [...points].reverse() : points;
}

// ── Guide lines ──

/**
 * The area at a gate in which the mapped guide lines are not painted. Metres behind the point where the nose wheel
 * stops, and to its right.
 */
const REMOVED_MARKINGS_M = { behindStop: { min: -16, max: 82 }, toRight: { min: -30, max: 30 } };
const LEAD_IN_M = { behind: 80, ahead: 12 };
const STOP_BAR_M = 3; // half the length of the bar

type Line = readonly [from: PlanPoint, to: PlanPoint];

/**
 * Returns the guide lines to paint on the stands. They come from the map, except at gates for which `rctpGatePlanFor`
 * knows how aircraft park. These get a straight line, with a bar where the nose wheel stops.
 */
export function standGuideSegments(data: AirportSceneData): readonly Polyline[] {
  const gatePlans = data.features.flatMap((feature) =>
    feature.status === 'planned' ? [] : (rctpGatePlanFor(data, feature) ?? []),
  );
  const mapped = data.stands.map(({ points }) => points);
  if (gatePlans.length === 0) return mapped;

  const lines = mapped.flatMap((points) =>
    points.slice(1).flatMap((to, index) => {
      let remaining: readonly Line[] = [[points[index], to]];
      for (const plan of gatePlans) {
        if (!isLineFarFromGate(plan, points[index], to))
          remaining = remaining.flatMap((line) => removePartAtGate(plan, line));
      }
      return remaining;
    }),
  );
  const painted = gatePlans.flatMap(({ stop: [x, z], u: [ux, uz] }): Line[] => [
    [
      [x - LEAD_IN_M.behind * ux, z - LEAD_IN_M.behind * uz],
      [x + LEAD_IN_M.ahead * ux, z + LEAD_IN_M.ahead * uz],
    ],
    [
      [x + STOP_BAR_M * uz, z - STOP_BAR_M * ux],
      [x - STOP_BAR_M * uz, z + STOP_BAR_M * ux],
    ],
  ]);
  return [...lines, ...painted].map((line) => [...line]);
}

/** Whether a line is so far from a gate that none of it lies in the area where markings are removed. */
function isLineFarFromGate({ stop }: RctpGatePlan, from: PlanPoint, to: PlanPoint): boolean {
  const { behindStop, toRight } = REMOVED_MARKINGS_M;
  const farthestCornerM = Math.hypot(behindStop.max, toRight.max);
  return (
    Math.min(from[0], to[0]) > stop[0] + farthestCornerM ||
    Math.max(from[0], to[0]) < stop[0] - farthestCornerM ||
    Math.min(from[1], to[1]) > stop[1] + farthestCornerM ||
    Math.max(from[1], to[1]) < stop[1] - farthestCornerM
  );
}

/** Removes the part of a line that lies in the area of `REMOVED_MARKINGS_M` at a gate. Returns the remaining pieces. */
function removePartAtGate(plan: RctpGatePlan, line: Line): readonly Line[] {
  const [from, to] = line;
  const start = toGateFrame(plan, from);
  const end = toGateFrame(plan, to);
  const lengthwise = sharesWithinLimits(start.behindStop, end.behindStop, REMOVED_MARKINGS_M.behindStop);
  const sideways = sharesWithinLimits(start.toRight, end.toRight, REMOVED_MARKINGS_M.toRight);
  const entersAt = Math.max(0, lengthwise.fromShare, sideways.fromShare);
  const leavesAt = Math.min(1, lengthwise.toShare, sideways.toShare);
  if (entersAt >= leavesAt) return [line];

  const remaining: Line[] = [];
  if (entersAt > 1e-6) remaining.push([from, lerpPlanPoint(from, to, entersAt)]);
  if (leavesAt < 1 - 1e-6) remaining.push([lerpPlanPoint(from, to, leavesAt), to]);
  return remaining;
}

/** Returns how far a point lies behind the place where the nose wheel stops, and how far to the right of it, metres. */
function toGateFrame({ stop, u: forward }: RctpGatePlan, [x, z]: PlanPoint): { behindStop: number; toRight: number } {
  const [forwardX, forwardZ] = forward;
  return {
    behindStop: -((x - stop[0]) * forwardX + (z - stop[1]) * forwardZ),
    toRight: (z - stop[1]) * forwardX - (x - stop[0]) * forwardZ,
  };
}

const ALWAYS = { fromShare: -Infinity, toShare: Infinity };
const NEVER = { fromShare: Infinity, toShare: -Infinity };

/**
 * A value changes evenly from `startValue` to `endValue`. Returns the shares of this change at which it enters the
 * limits and leaves them. They may be below 0 or above 1. If the value never reaches the limits, `fromShare` is larger
 * than `toShare`.
 */
function sharesWithinLimits(
  startValue: number,
  endValue: number,
  { min, max }: { min: number; max: number },
): { fromShare: number; toShare: number } {
  const change = endValue - startValue;
  const isConstant = Math.abs(change) < 1e-9;
  if (isConstant) {
    const isWithin = startValue >= min && startValue <= max;
    return isWithin ? ALWAYS : NEVER;
  }
  const shareAtMin = (min - startValue) / change;
  const shareAtMax = (max - startValue) / change;
  return { fromShare: Math.min(shareAtMin, shareAtMax), toShare: Math.max(shareAtMin, shareAtMax) };
}
