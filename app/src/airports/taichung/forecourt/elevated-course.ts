import { MathUtils, Path } from 'three';
import { distance, evenlySpaced, type PlanPoint } from '../../../core/plan';
import { atHeight } from '../sheets';
import type { TerminalParameters } from '../terminals/appearance';
import type { LaneSection } from './lanes';
import { FORECOURT_Y } from './layout';
import type { ForecourtLayout } from './outlines';
import type { EntrancePlatform } from './platform';

type Heading = { point: PlanPoint; tangent: PlanPoint };

export const MOUTH = { widerM: 1.2, lengthM: 12 };
/**
 * The long road passes both terminals at the entrance level, descends to the ground and joins the street. Values are x
 * in terminal coordinates, that of `mergeAt` is [x, z].
 */
export const LONG_ROAD = { levelTo: -266, downAt: -314, mergeAt: [-370, 45.897] as const };
const STEPS = { approach: 96, straight: 8, level: 70, descent: 24, merge: 32 };

/**
 * Plans the road up to the entrance level. It starts at the end of the feeder road, runs around the forecourt on the
 * apron side, and through the annex onto the entrance platform.
 */
export function layUphillRoad(
  p: TerminalParameters,
  forecourt: ForecourtLayout,
  platform: EntrancePlatform,
): LaneSection[] {
  const lane = p.forecourt_lane_width_m;
  const { entryX, entryZ } = platform.elevatedEntrancePlatform;
  const x = forecourt.feederEndX - 7;
  const approach = new Path()
    .moveTo(x, forecourt.feederZ - lane / 2 - 1.5)
    .lineTo(x, -5)
    .bezierCurveTo(x, -21, x - 12, -33, x - 28, -33)
    .bezierCurveTo(x - 50, -33, 147, -33, 147, -20)
    .lineTo(147, 0);
  const course: Heading[] = [
    ...headingsOf(approach, evenlySpaced(0, 1, STEPS.approach)),
    ...evenlySpaced(0, 1, STEPS.straight)
      .slice(1)
      .map((t): Heading => ({ point: [entryX, entryZ * t], tangent: [0, 1] })),
    ...platform.platformRoadChannel.slice(1),
  ];
  let driven = 0;
  return course.map(({ point, tangent }, i) => {
    if (i > 0) driven += distance(course[i - 1].point, point);
    const climbed = p.elevated_entry_height_m * MathUtils.smoothstep(driven, 0, p.elevated_entry_rise_length_m);
    const width = lane + MOUTH.widerM * (1 - Math.min(1, driven / MOUTH.lengthM)) ** 2;
    return { point: atHeight(point, FORECOURT_Y.road + climbed), tangent, width };
  });
}

export function layLongRoad(p: TerminalParameters, platform: EntrancePlatform): LaneSection[] {
  const { top, exitX, exitZ } = platform.elevatedEntrancePlatform;
  const { levelTo, downAt, mergeAt } = LONG_ROAD;
  const width = p.forecourt_lane_width_m;
  const straight = (x: number, y: number): LaneSection => ({ point: [x, y, exitZ], tangent: [-1, 0], width });
  const merge = new Path().moveTo(downAt, exitZ).bezierCurveTo(-334, exitZ, -350, 44.9206, ...mergeAt).curves[0];
  return [
    ...evenlySpaced(exitX, levelTo, STEPS.level).map((x) => straight(x, top)),
    ...evenlySpaced(0, 1, STEPS.descent)
      .slice(1)
      .map((t) =>
        straight(MathUtils.lerp(levelTo, downAt, t), top - p.elevated_entry_height_m * MathUtils.smoothstep(t, 0, 1)),
      ),
    ...headingsOf(merge, evenlySpaced(0, 1, STEPS.merge).slice(1)).map(({ point, tangent }) => ({
      point: atHeight(point, FORECOURT_Y.road),
      tangent,
      width,
    })),
  ];
}

const headingsOf = (curve: Path['curves'][number], shares: readonly number[]): Heading[] =>
  shares.map((t) => ({ point: curve.getPoint(t).toArray(), tangent: curve.getTangent(t).toArray() }));
