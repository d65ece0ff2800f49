import { MathUtils, Path } from 'three';
import { distance, evenlySpaced, type PlanPoint } from '../../../core/plan';
import { atHeight } from '../sheets';
import type { TerminalParameters } from '../terminals/appearance';
import type { LaneSection } from './lanes';
import { FORECOURT_Y } from './layout';
import type { ForecourtLayout } from './outlines';
import type { EntrancePlatform } from './platform';

type CoursePoint = { point: PlanPoint; tangent: PlanPoint };

export const MOUTH = { extraWidthM: 1.2, lengthM: 12 };
/**
 * The exit road leads from the entrance platform to the street. It passes both terminals at the entrance level,
 * descends to the ground and joins the street. Each value is an x in terminal coordinates, except `mergeAt`, which is
 * [x, z].
 */
export const EXIT_ROAD = { levelEndX: -266, groundX: -314, mergeAt: [-370, 45.897] as const };
/** Control points of the curve on which the road joins the street. The first one lies straight ahead of the road. */
const MERGE_CURVE = { firstControlX: -334, secondControl: [-350, 44.9206] as const };
const STEPS = { approach: 96, straight: 8, level: 70, descent: 24, merge: 32 };

/**
 * Plans the road up to the entrance level. It starts at the end of the approach road, runs around the forecourt on the
 * apron side, and through the annex onto the entrance platform.
 */
export function planUphillRoad(
  parameters: TerminalParameters,
  forecourt: ForecourtLayout,
  platform: EntrancePlatform,
): LaneSection[] {
  const laneWidth = parameters.forecourt_lane_width_m;
  const { entryX, entryZ } = platform.elevatedEntrancePlatform;
  const x = forecourt.feederEndX - 7;
  const approach = new Path()
    .moveTo(x, forecourt.feederZ - laneWidth / 2 - 1.5)
    .lineTo(x, -5)
    .bezierCurveTo(x, -21, x - 12, -33, x - 28, -33)
    .bezierCurveTo(x - 50, -33, 147, -33, 147, -20)
    .lineTo(147, 0);
  const straight = evenlySpaced(0, 1, STEPS.straight).map(
    (share): CoursePoint => ({ point: [entryX, entryZ * share], tangent: [0, 1] }),
  );
  const course: CoursePoint[] = [
    ...sampleCurve(approach, evenlySpaced(0, 1, STEPS.approach)),
    ...straight.slice(1),
    ...platform.platformRoadChannel.slice(1),
  ];
  let distanceDriven = 0;
  return course.map(({ point, tangent }, i) => {
    if (i > 0) distanceDriven += distance(course[i - 1].point, point);
    const rise =
      parameters.elevated_entry_height_m *
      MathUtils.smoothstep(distanceDriven, 0, parameters.elevated_entry_rise_length_m);
    const width = laneWidth + MOUTH.extraWidthM * (1 - Math.min(1, distanceDriven / MOUTH.lengthM)) ** 2;
    return { point: atHeight(point, FORECOURT_Y.road + rise), tangent, width };
  });
}

export function planExitRoad(
  parameters: TerminalParameters,
  { elevatedEntrancePlatform: { top, exitX, exitZ } }: EntrancePlatform,
): LaneSection[] {
  const { levelEndX, groundX, mergeAt } = EXIT_ROAD;
  const width = parameters.forecourt_lane_width_m;
  const crossSectionAt = (x: number, y: number): LaneSection => ({ point: [x, y, exitZ], tangent: [-1, 0], width });
  const { firstControlX, secondControl } = MERGE_CURVE;
  const mergePath = new Path().moveTo(groundX, exitZ);
  const [mergeCurve] = mergePath.bezierCurveTo(firstControlX, exitZ, ...secondControl, ...mergeAt).curves;
  const level = evenlySpaced(exitX, levelEndX, STEPS.level).map((x) => crossSectionAt(x, top));
  const descent = evenlySpaced(0, 1, STEPS.descent).map((share) => {
    const drop = parameters.elevated_entry_height_m * MathUtils.smoothstep(share, 0, 1);
    return crossSectionAt(MathUtils.lerp(levelEndX, groundX, share), top - drop);
  });
  const merge = sampleCurve(mergeCurve, evenlySpaced(0, 1, STEPS.merge)).map(({ point, tangent }) => ({
    point: atHeight(point, FORECOURT_Y.road),
    tangent,
    width,
  }));
  return [...level, ...descent.slice(1), ...merge.slice(1)];
}

const sampleCurve = (curve: Path['curves'][number], shares: readonly number[]): CoursePoint[] =>
  shares.map((t) => ({ point: curve.getPoint(t).toArray(), tangent: curve.getTangent(t).toArray() }));
