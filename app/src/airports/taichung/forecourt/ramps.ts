import { CatmullRomCurve3, MathUtils, Vector3 } from 'three';
import { evenlySpaced, type Polyline, segmentsOf } from '../../../core/plan';
import { addMembers, createSheet, type FrameMember, lowerPoint, raisePoint } from '../sheets';
import type { TerminalParameters } from '../terminals/appearance';
import type { TerminalBuild } from '../terminals/terminal-build';
import {
  addLaneSurface,
  extrudeLaneEdge,
  LANE_SIDES,
  type LaneSection,
  laneEdge,
  laneOutline,
  type Side,
} from './lanes';
import { FORECOURT_Y, markAsGround } from './layout';
import type { ForecourtLayout } from './outlines';

const PARKING = { steps: 48, levelShare: 0.16, wallStartM: 4, sunkBelow: 0.0249 };
/**
 * The deeper the road lies, the higher the top of its retaining walls: `minTopY` at ground level, and `extraTopM` more
 * from a depth of `fullAtDepthM` on.
 */
const WALL = { thickness: 0.35, minTopY: 0.14, extraTopM: 0.56, fullAtDepthM: 0.8 };
const WALK = { steps: 24, width: 2.2, foot: 0.06, risingShare: 0.67 };
// biome-ignore format: along the ramp
const WALK_LINE: Polyline = [[138, 29], [130, 29], [124, 29], [122, 27], [122, 19]];
const RAIL = { height: 1, thickness: 0.065, postInterval: 3 };

/** Plans the lane that leads from the end of the approach road down to the basement car park. */
export function planParkingLane(
  parameters: TerminalParameters,
  { feederEndX: roadEndX, feederZ: roadZ }: ForecourtLayout,
): LaneSection[] {
  // biome-ignore format: along the lane
  const turnOff: Polyline = [[roadEndX + 13, roadZ - 3], [roadEndX + 13, roadZ - 11]];
  // The entrance of the car park stays at its z, wherever the approach road lies.
  // biome-ignore format: along the lane
  const descent: Polyline = [[roadEndX + 13, 1], [roadEndX + 8, -22], [roadEndX, -32], [roadEndX - 22, -44], [roadEndX - 54, -38]];
  const heightAt = (t: number) =>
    FORECOURT_Y.road - parameters.parking_ramp_depth_m * MathUtils.smoothstep(t, PARKING.levelShare, 1);
  return planRamp([...turnOff, ...descent], PARKING.steps, parameters.forecourt_lane_width_m, heightAt);
}

/**
 * Builds the lane down to the car park between its retaining walls, and the short pedestrian ramp with rails that leads
 * to the terminal.
 */
export function buildForecourtRamps({ root, parameters, materials }: TerminalBuild, forecourt: ForecourtLayout) {
  const road = createSheet(root, 'Estimated descending parking lane', materials.road);
  const paving = createSheet(root, 'Estimated raised pedestrian ramp', materials.paving);
  const walls = createSheet(root, 'Estimated ramp retaining walls', materials.portico);

  const lane = planParkingLane(parameters, forecourt);
  let distanceDriven = 0;
  for (const [from, to] of segmentsOf(lane)) {
    addLaneSurface(road, from, to);
    if (distanceDriven >= PARKING.wallStartM) {
      for (const side of LANE_SIDES) extrudeLaneEdge(walls, from, to, side, retainingWallProfile);
    }
    distanceDriven += new Vector3(...from.point).distanceTo(new Vector3(...to.point));
  }
  // Closes the end of the lane, through which one could otherwise look below the ground.
  const end = lane.at(-1)!;
  const [, [, top]] = retainingWallProfile(end.point[1]);
  walls.slab(laneOutline([end, { ...end, point: pointAhead(end, WALL.thickness) }], WALL.thickness), end.point[1], top);

  const walkway = planRamp(
    WALK_LINE,
    WALK.steps,
    WALK.width,
    (t) => WALK.foot + parameters.pedestrian_ramp_rise_m * Math.min(1, t / WALK.risingShare),
  );
  for (const [from, to] of segmentsOf(walkway)) {
    addLaneSurface(paving, from, to);
    for (const side of LANE_SIDES) extrudeLaneEdge(walls, from, to, side, walkwaySideProfile);
  }
  markAsGround(road.finish(), paving.finish(), walls.finish());
  addMembers(
    root,
    'Estimated pedestrian ramp rails',
    materials.frame,
    LANE_SIDES.flatMap((side) => planRail(walkway, side)),
  );

  const firstSunk = lane.findIndex(({ point }) => point[1] < PARKING.sunkBelow);
  return {
    parkingRamp: {
      estimated: true,
      operationalNetwork: false,
      depth: parameters.parking_ramp_depth_m,
      samples: lane.map(({ point }) => point),
      width: parameters.forecourt_lane_width_m,
      footprint: laneOutline(lane, 0),
      levelApronLength: PARKING.wallStartM,
    },
    pedestrianRamp: {
      estimated: true,
      rise: parameters.pedestrian_ramp_rise_m,
      samples: walkway.map(({ point }) => point),
      width: WALK.width,
    },
    groundHoles: [laneOutline(lane.slice(Math.max(0, firstSunk - 1)), WALL.thickness)],
  };
}

/** Returns the rail on one side of the pedestrian ramp, and its posts. */
function planRail(walkway: readonly LaneSection[], side: Side): FrameMember[] {
  const { height, thickness, postInterval } = RAIL;
  const railPoints = walkway.map((section) => raisePoint(laneEdge(section, side), height));
  const rail = segmentsOf(railPoints).map(([a, b]) => ({ a, b, thickness }));
  const postTops = railPoints.filter((_, i) => i % postInterval === 0);
  const posts = postTops.map((top) => ({ a: lowerPoint(top, height), b: top, thickness }));
  return [...rail, ...posts];
}

function planRamp(line: Polyline, steps: number, width: number, heightAt: (t: number) => number): LaneSection[] {
  const curve = new CatmullRomCurve3(line.map(([x, z]) => new Vector3(x, 0, z)));
  return evenlySpaced(0, 1, steps).map((t) => {
    const [{ x, z }, tangent] = [curve.getPoint(t), curve.getTangent(t)];
    return { point: [x, heightAt(t), z], tangent: [tangent.x, tangent.z], width };
  });
}

const walkwaySideProfile = (y: number): [number, number][] => [
  [0, y],
  [0, FORECOURT_Y.paving],
];
function retainingWallProfile(roadY: number): [number, number][] {
  const depth = FORECOURT_Y.road - roadY;
  const topY = WALL.minTopY + WALL.extraTopM * MathUtils.clamp(depth / WALL.fullAtDepthM, 0, 1);
  return [
    [0, roadY],
    [0, topY],
    [WALL.thickness, topY],
    [WALL.thickness, roadY],
  ];
}

const pointAhead = ({ point: [x, y, z], tangent: [dx, dz] }: LaneSection, metres: number) =>
  [x + dx * metres, y, z + dz * metres] as const;
