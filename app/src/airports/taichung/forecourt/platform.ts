import { distance, evenlySpaced, type PlanPoint, segmentsOf } from '../../../core/plan';
import { atHeight, createSheet, toPlanPoint } from '../sheets';
import type { TerminalParameters } from '../terminals/appearance';
import type { TerminalBuild } from '../terminals/terminal-build';
import { laneEdge } from './lanes';
import { FORECOURT_Y } from './layout';

export type LaneSample = Record<'point' | 'tangent' | 'left' | 'right', PlanPoint>;
export type EntrancePlatform = ReturnType<typeof planEntrancePlatform>;

/** Thickness of the platform, the decks and the walkway. */
export const SLAB_M = 0.35;
const TURN = { radiusM: 28, steps: 32 };
/**
 * The lane that leaves the platform lies beyond the end of the forecourt's loop. This is the distance from there to the
 * lane's centre line, plus the width of a lane.
 */
const EXIT_BEYOND_LOOP_M = 4;
const PLATFORM = { lengthM: 23.4, cornerM: 4, cornerSteps: 8, laneSteps: 24 };
const PARAPET = { width: 0.24, height: 0.8 };
const COLUMNS = { thickness: 0.4, insetM: 3, faceDistancesM: [2, 10] };

/**
 * Returns a lane along a quarter circle. It starts at x = `entryX` in the direction +z, and ends at (`exitX`, `exitZ`)
 * in the direction −x.
 */
function quarterArcLane(exitX: number, entryX: number, exitZ: number, width: number): LaneSample[] {
  const radius = entryX - exitX;
  return evenlySpaced(0, 1, TURN.steps).map((t) => {
    const [cos, sin] = [Math.cos((Math.PI / 2) * t), Math.sin((Math.PI / 2) * t)];
    const pointAtRadius = (distance: number): PlanPoint => [exitX + distance * cos, exitZ - radius + distance * sin];
    return {
      point: pointAtRadius(radius),
      tangent: [-sin, cos],
      left: pointAtRadius(radius - width / 2),
      right: pointAtRadius(radius + width / 2),
    };
  });
}

export function planEntrancePlatform(parameters: TerminalParameters) {
  const laneWidth = parameters.forecourt_lane_width_m;
  const top = FORECOURT_Y.road + parameters.elevated_entry_height_m;
  const exitX = parameters.length_m / 2 - 1;
  const loopEndZ = parameters.forecourt_straight_half_m + parameters.forecourt_loop_radius_m;
  const exitZ = loopEndZ + EXIT_BEYOND_LOOP_M - laneWidth;
  const [entryX, entryZ] = [exitX + TURN.radiusM, exitZ - TURN.radiusM];
  const curvedLane = quarterArcLane(exitX, entryX, exitZ, laneWidth);
  return {
    platformRoadChannel: curvedLane,
    elevatedEntrancePlatform: { top, underside: top - SLAB_M, entryX, entryZ, exitX, exitZ, estimated: true },
  };
}

/** Builds the raised entrance platform next to the annex, inside the curve of the elevated road. */
export function buildEntrancePlatform({ root, parameters, materials, members }: TerminalBuild): EntrancePlatform {
  const plan = planEntrancePlatform(parameters);
  const { top, underside, entryZ, exitX, exitZ } = plan.elevatedEntrancePlatform;
  const halfLane = parameters.forecourt_lane_width_m / 2;
  const edgeX = exitX + PLATFORM.lengthM;
  const annexFaceZ = parameters.annex_z_offset_m + parameters.annex_width_m / 2;
  const cornerRadius = Math.min(PLATFORM.cornerM, 0.3 * (exitZ + halfLane - annexFaceZ));
  const cornerCentre: PlanPoint = [edgeX - cornerRadius, annexFaceZ + cornerRadius];
  const roundedCorner = arcPoints(cornerCentre, cornerRadius, [-Math.PI / 2, 0], PLATFORM.cornerSteps);
  // The platform's curved side follows the inner edge of the lane, from the platform's outer end (x = edgeX) to the
  // lane's exit.
  const laneRadius = TURN.radiusM - halfLane;
  const angleAtPlatformEdge = Math.acos(PLATFORM.lengthM / laneRadius);
  const laneAngles = [angleAtPlatformEdge, Math.PI / 2] as const;
  const [laneStart, ...restOfLane] = arcPoints([exitX, entryZ], laneRadius, laneAngles, PLATFORM.laneSteps);
  const parapetLine: PlanPoint[] = [[exitX, annexFaceZ], ...roundedCorner, laneStart];

  const slab = createSheet(root, 'Estimated elevated entrance platform', materials.portico);
  slab.slab([...parapetLine, ...restOfLane], underside, top);
  slab.finish();
  const parapet = createSheet(root, 'Estimated entrance platform parapet', materials.portico);
  for (const [from, to] of segmentsOf(parapetLine)) {
    const length = distance(from, to);
    if (length < 1e-6) continue;
    const tangent: PlanPoint = [(to[0] - from[0]) / length, (to[1] - from[1]) / length];
    const [a, b] = [from, to].map((point) => ({ point: atHeight(point, top), tangent, width: PARAPET.width }));
    parapet.slab(
      [laneEdge(a, 1), laneEdge(b, 1), laneEdge(b, -1), laneEdge(a, -1)].map(toPlanPoint),
      top,
      top + PARAPET.height,
    );
  }
  parapet.finish();
  for (const faceDistance of COLUMNS.faceDistancesM) {
    const foot: PlanPoint = [edgeX - COLUMNS.insetM, annexFaceZ + faceDistance];
    members.push({ a: atHeight(foot, 0), b: atHeight(foot, underside), thickness: COLUMNS.thickness });
  }
  return plan;
}

/** Returns points along an arc. Its angles are measured from +x towards +z. */
function arcPoints(
  [x, z]: PlanPoint,
  radius: number,
  [startAngle, endAngle]: readonly [number, number],
  steps: number,
): PlanPoint[] {
  return evenlySpaced(0, 1, steps).map((share): PlanPoint => {
    const angle = startAngle + (endAngle - startAngle) * share;
    return [x + radius * Math.cos(angle), z + radius * Math.sin(angle)];
  });
}
