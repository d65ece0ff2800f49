import { distance, lerpPlanPoint, type PlanPoint, type Polyline } from '../../core/plan';
import type { AirportSceneData, BridgeLine, SceneFeature } from '../../scene/contracts/scene-data';

/** How an aircraft stops at a Taoyuan gate. */
type RctpGatePlan = {
  /** The unit vector to which the nose points. */
  u: PlanPoint;
  /** Where the nose wheel stops. */
  stop: PlanPoint;
  /** The bridge end from which the stop is measured. */
  anchor: PlanPoint;
  /** Radians: `u` is [cos, sin] of it. */
  angle: number;
  /** The gate lies at the corner of a concourse, where not every aircraft fits. */
  corner: boolean;
};

type GateSite = Pick<AirportSceneData, 'meta' | 'bridges'>;

/** From the bridge end, seen by who sits in the aircraft. */
const STOP_M = { right: 7, ahead: 3 };
const CORNER_GATE = /^[AB]([123])$/;
const CORNER_TURN = { step: Math.PI / 4, last: Math.PI / 12 }; // 75°, 30° and −15° off the usual heading
const CONCOURSE_TURN = { T3: -Math.atan(0.063), others: -0.068 };

const plans = new WeakMap<GateSite, WeakMap<SceneFeature, RctpGatePlan | null>>();

/** Null for every gate where aircraft don't stop nose-in at a bridge, and for other airports. */
export function rctpGatePlanFor(data: GateSite, gate: SceneFeature): RctpGatePlan | null {
  let known = plans.get(data);
  if (!known) plans.set(data, (known = new WeakMap()));
  let plan = known.get(gate);
  if (plan === undefined) known.set(gate, (plan = planOf(data, gate)));
  return plan;
}

function planOf(data: GateSite, gate: SceneFeature): RctpGatePlan | null {
  const { kind, ref = '', stand, boarding_type, placement, terminal } = gate;
  if (data.meta.icao !== 'RCTP' || kind !== 'gate' || !stand || boarding_type === 'bus' || placement === 'ins') {
    return null;
  }
  const corner = CORNER_GATE.exec(ref);
  const side = gate.side ?? (/^[AD]/.test(ref) ? -1 : 1);
  const turn = corner ? (3 - Number(corner[1])) * CORNER_TURN.step - CORNER_TURN.last : 0;
  const concourse = terminal?.startsWith('T3') ? CONCOURSE_TURN.T3 : CONCOURSE_TURN.others;
  const angle = concourse - side * (Math.PI / 2 + turn);
  const u: PlanPoint = [Math.cos(angle), Math.sin(angle)];
  const anchor = bridgeEndOf(data, gate);
  const [x, z] = anchor;
  const stop: PlanPoint = [
    x - STOP_M.right * u[1] + STOP_M.ahead * u[0],
    z + STOP_M.right * u[0] + STOP_M.ahead * u[1],
  ];
  return { u, stop, anchor, angle, corner: corner !== null };
}

/** Of all ends of the gate's bridges the one nearest to its stand; the gate's own place when it has no bridge. */
export function bridgeEndOf({ bridges }: Pick<GateSite, 'bridges'>, { id, center, stand }: SceneFeature): PlanPoint {
  const ends = bridges.flatMap(({ gate_id, points }) =>
    gate_id === id && points.length > 0 ? [points[0], points[points.length - 1]] : [],
  );
  if (!stand || ends.length === 0) return center;
  return ends.reduce((best, end) => (distance(end, stand) < distance(best, stand) ? end : best));
}

/** The bridge's points, at a Taoyuan gate from the terminal to the stand. Callers must not change the list. */
export function bridgePointsOrdered(data: GateSite & Pick<AirportSceneData, 'features'>, bridge: BridgeLine): Polyline {
  const { points, gate_id } = bridge;
  const gate = data.features.find(({ id }) => id === gate_id);
  if (!gate?.stand || !rctpGatePlanFor(data, gate)) return points;
  const startsAtStand = distance(points[0], gate.stand) < distance(points[points.length - 1], gate.stand);
  return startsAtStand ? [...points].reverse() : points;
}

// ── Paint ──

/** Around a stop no mapped guide line is painted. Metres behind the stop and to its right. */
const CLEARED_M = { along: [-16, 82], across: [-30, 30] } as const;
const LEAD_IN_M = { behind: 80, ahead: 12 };
const STOP_BAR_M = 3; // to each side

type Line = readonly [from: PlanPoint, to: PlanPoint];

/** The guide lines to paint on the stands: at gates with a plan a straight one with a bar where the nose wheel stops. */
export function standGuideSegments(data: AirportSceneData): readonly Polyline[] {
  const gatePlans = data.features.flatMap((feature) =>
    feature.status === 'planned' ? [] : (rctpGatePlanFor(data, feature) ?? []),
  );
  const mapped = data.stands.map(({ points }) => points);
  if (gatePlans.length === 0) return mapped;

  const lines = mapped.flatMap((points) =>
    points.slice(1).flatMap((to, index) => {
      let left: readonly Line[] = [[points[index], to]];
      for (const plan of gatePlans) {
        if (!isFarFrom(plan, points[index], to)) left = left.flatMap((line) => outsideOf(plan, line));
      }
      return left;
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

/** Spares most lines the exact cut: it would leave these whole. */
function isFarFrom({ stop }: RctpGatePlan, from: PlanPoint, to: PlanPoint): boolean {
  const reach = CLEARED_M.along[1] + CLEARED_M.across[1];
  return (
    Math.min(from[0], to[0]) > stop[0] + reach ||
    Math.max(from[0], to[0]) < stop[0] - reach ||
    Math.min(from[1], to[1]) > stop[1] + reach ||
    Math.max(from[1], to[1]) < stop[1] - reach
  );
}

/** What is left of a line outside the cleared box (Liang-Barsky). */
function outsideOf({ stop, u: [ux, uz] }: RctpGatePlan, line: Line): readonly Line[] {
  const [from, to] = line;
  const along = ([x, z]: PlanPoint) => -((x - stop[0]) * ux + (z - stop[1]) * uz);
  const across = ([x, z]: PlanPoint) => (z - stop[1]) * ux - (x - stop[0]) * uz;
  let enters = 0;
  let leaves = 1;
  for (const [start, end, [min, max]] of [
    [along(from), along(to), CLEARED_M.along],
    [across(from), across(to), CLEARED_M.across],
  ] as const) {
    const run = end - start;
    if (Math.abs(run) < 1e-9) {
      if (start < min || start > max) return [line];
      continue;
    }
    const [first, second] = [(min - start) / run, (max - start) / run];
    enters = Math.max(enters, Math.min(first, second));
    leaves = Math.min(leaves, Math.max(first, second));
  }
  if (enters >= leaves) return [line];
  const at = (share: number) => lerpPlanPoint(from, to, share);
  const left: Line[] = [];
  if (enters > 1e-6) left.push([from, at(enters)]);
  if (leaves < 1 - 1e-6) left.push([at(leaves), to]);
  return left;
}
