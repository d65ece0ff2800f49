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

/** Position of the stop relative to the end of the bridge, as seen from the cockpit. */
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

const plans = new WeakMap<GateSite, WeakMap<SceneFeature, RctpGatePlan | null>>();

/**
 * Returns how aircraft park at a gate of Taoyuan Airport. Null for other airports, and for gates where aircraft do not
 * stop nose-in at a boarding bridge.
 */
export function rctpGatePlanFor(data: GateSite, gate: SceneFeature): RctpGatePlan | null {
  let sitePlans = plans.get(data);
  if (!sitePlans) plans.set(data, (sitePlans = new WeakMap()));
  let plan = sitePlans.get(gate);
  if (plan === undefined) sitePlans.set(gate, (plan = createGatePlan(data, gate)));
  return plan;
}

function createGatePlan(data: GateSite, gate: SceneFeature): RctpGatePlan | null {
  if (data.meta.icao !== 'RCTP' || !isAtBridge(gate)) return null;
  const angle = parkingAngleAt(gate);
  const [ux, uz] = [Math.cos(angle), Math.sin(angle)];
  const bridgeEnd = bridgeEndOf(data, gate);
  const stop: PlanPoint = [
    bridgeEnd[0] - STOP_OFFSET_M.right * uz + STOP_OFFSET_M.ahead * ux,
    bridgeEnd[1] + STOP_OFFSET_M.right * ux + STOP_OFFSET_M.ahead * uz,
  ];
  return { u: [ux, uz], stop, anchor: bridgeEnd, angle, corner: CORNER_TURNS.has(gate.ref ?? '') };
}

function isAtBridge({ kind, stand, boarding_type, placement }: SceneFeature): boolean {
  const isRemoteStand = placement === PLACED_BY_HEADING || boarding_type === 'bus';
  return kind === 'gate' && Boolean(stand) && !isRemoteStand;
}

/** Returns the direction in which aircraft park at a gate: at right angles to the concourse, except at its corners. */
function parkingAngleAt({ ref = '', side = /^[AD]/.test(ref) ? -1 : 1, terminal }: SceneFeature): number {
  const concourseAngle = terminal?.startsWith('T3') ? CONCOURSE_ANGLE.T3 : CONCOURSE_ANGLE.others;
  const cornerTurn = CORNER_TURNS.get(ref) ?? 0;
  return concourseAngle - side * (Math.PI / 2 + cornerTurn);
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

/** The area around a stop in which the mapped guide lines are not painted. Metres behind the stop and to its right. */
const CLEARED_M = { along: [-16, 82], across: [-30, 30] } as const;
const LEAD_IN_M = { behind: 80, ahead: 12 };
const STOP_BAR_M = 3; // half the length of the bar

type Line = readonly [from: PlanPoint, to: PlanPoint];

/**
 * Returns the guide lines to paint on the stands. A gate with a plan has a straight one, with a bar where the nose
 * wheel stops.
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
        if (!isFarFromClearedArea(plan, points[index], to))
          remaining = remaining.flatMap((line) => clipToOutside(plan, line));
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

/** Whether a line is so far from the cleared area that it need not be clipped. */
function isFarFromClearedArea({ stop }: RctpGatePlan, from: PlanPoint, to: PlanPoint): boolean {
  const reach = CLEARED_M.along[1] + CLEARED_M.across[1];
  return (
    Math.min(from[0], to[0]) > stop[0] + reach ||
    Math.max(from[0], to[0]) < stop[0] - reach ||
    Math.min(from[1], to[1]) > stop[1] + reach ||
    Math.max(from[1], to[1]) < stop[1] - reach
  );
}

/** Returns the parts of a line that lie outside the cleared area. */
function clipToOutside(plan: RctpGatePlan, line: Line): readonly Line[] {
  const [from, to] = line;
  const start = toGateFrame(plan, from);
  const end = toGateFrame(plan, to);
  const along = sharesWithin(start.along, end.along, CLEARED_M.along);
  const across = sharesWithin(start.across, end.across, CLEARED_M.across);
  const entersAt = Math.max(0, along.from, across.from);
  const leavesAt = Math.min(1, along.to, across.to);
  if (entersAt >= leavesAt) return [line];

  const remaining: Line[] = [];
  if (entersAt > 1e-6) remaining.push([from, lerpPlanPoint(from, to, entersAt)]);
  if (leavesAt < 1 - 1e-6) remaining.push([lerpPlanPoint(from, to, leavesAt), to]);
  return remaining;
}

/** Returns the distances of a point behind a gate's stop and to its right. */
function toGateFrame({ stop, u: [ux, uz] }: RctpGatePlan, [x, z]: PlanPoint): { along: number; across: number } {
  return {
    along: -((x - stop[0]) * ux + (z - stop[1]) * uz),
    across: (z - stop[1]) * ux - (x - stop[0]) * uz,
  };
}

const ALWAYS = { from: -Infinity, to: Infinity };
const NEVER = { from: Infinity, to: -Infinity };

/**
 * A value runs evenly from `start` (share 0) to `end` (share 1). Returns the shares at which it would enter the limits
 * and leave them. They may be below 0 or above 1. If the value never reaches the limits, `from` is larger than `to`.
 */
function sharesWithin(start: number, end: number, [min, max]: readonly [number, number]): { from: number; to: number } {
  const run = end - start;
  const isConstant = Math.abs(run) < 1e-9;
  if (isConstant) {
    const isWithin = start >= min && start <= max;
    return isWithin ? ALWAYS : NEVER;
  }
  const minAt = (min - start) / run;
  const maxAt = (max - start) / run;
  return { from: Math.min(minAt, maxAt), to: Math.max(minAt, maxAt) };
}
