// The sunken coach lane beside Terminal 1, in the terminal's frame. The map has the road, but not its depth.

import { sceneToTerminal, terminalToScene } from '../../../app/src/airports/taoyuan/terminals/terminal-frames';
import { boundsRing, offsetPolyline, type PlanPoint } from '../../../app/src/core/plan';
import type { RoadSegment } from '../../../app/src/scene/blocks/roads/surfaces';
import type { T1BusOpening } from '../../../app/src/scene/contracts/scene-data';
import { T1_BUS_FLOOR_Y, T1_BUS_PIT } from '../../../app/src/transit/buses/t1-bus-place';
import { round2, roundPoint, unite } from '../../lib/plan';

/** `x` is the lane's centre line beside the platform. The lane is wide enough for coaches to turn in its bends. */
const LANE = { x: -104, width: 7.5 };
/**
 * x of the upper ends of the two ramps. The road comes from the west, goes down the entry ramp to the lane, and returns
 * to the west up the exit ramp. West of these ends, the scene uses the mapped road.
 */
const RAMP_TOPS = { entryX: -161, exitX: -174 };
const BANK_RUN = 2.2; // width of the grass bank for each metre of depth

/** A point of the lane's centre line. `depth` is a share of the lane's full depth. */
type LanePoint = readonly [x: number, z: number, depth: number];

/** Depths at regular steps around the bend between the lane and a ramp, as shares of the full depth. */
const BEND_DEPTHS = [1, 1, 1, 0.97, 0.92, 0.85, 0.76];

/**
 * Returns the quarter circle in which the lane bends west to a ramp. The bend begins at `startZ`, and leads towards +z
 * or −z.
 */
function createCoachLaneBend(startZ: number, radius: number, directionZ: 1 | -1): LanePoint[] {
  return BEND_DEPTHS.map((depth, step) => {
    const angle = (step / (BEND_DEPTHS.length - 1)) * (Math.PI / 2);
    return [LANE.x - radius * (1 - Math.cos(angle)), startZ + directionZ * radius * Math.sin(angle), depth];
  });
}

/** The lane in the direction of travel. */
const LANE_PATH: readonly LanePoint[] = [
  [-157, 106.85, 0],
  [-147, 106.85, 0.16],
  [-133, 106.8, 0.47],
  ...createCoachLaneBend(90.8, 16, 1).reverse(),
  [LANE.x, 3, 1],
  ...createCoachLaneBend(-83, 20, -1),
  [-138, -103.7, 0.47],
  [-153, -104.6, 0.16],
  [-164, -105.3, 0],
];
const LANE_POINTS = LANE_PATH.map(([x, z]): PlanPoint => [x, z]);
const LANE_HEIGHTS = LANE_PATH.map(([, , depth]) => round2(depth * T1_BUS_FLOOR_Y));

const toScene = ([x, z]: Readonly<PlanPoint>) => roundPoint(terminalToScene('T1', x, z));
/** Whether a scene point is west of an x in the terminal's frame. */
const isWestOf = (scenePoint: PlanPoint, terminalX: number) => sceneToTerminal('T1', ...scenePoint)[0] < terminalX;

function isInSunkenLane([sceneX, sceneZ]: PlanPoint): boolean {
  const [x, z] = sceneToTerminal('T1', sceneX, sceneZ);
  const { lane, platformSide } = T1_BUS_PIT;
  return x > lane.minX && x < platformSide.minX && z > lane.minZ && z < lane.maxZ;
}

/** Replaces the part of the mapped road beside the platform with the sunken lane and its ramps. */
export function sinkCoachLane(roads: readonly RoadSegment[]): RoadSegment[] {
  const mappedRoad = roads.find(({ points }) => points.some(isInSunkenLane));
  if (!mappedRoad) throw new Error('The map has no road along the coach platform of Terminal 1');
  const firstInLane = mappedRoad.points.findIndex(isInSunkenLane);
  const pointsBeforeLane = mappedRoad.points.slice(0, firstInLane).filter((point) => isWestOf(point, RAMP_TOPS.entryX));
  const pointsAfterLane = mappedRoad.points.slice(firstInLane).filter((point) => isWestOf(point, RAMP_TOPS.exitX));
  const lane: RoadSegment = {
    ...mappedRoad,
    width: LANE.width,
    frontage: 'T1-B1-coaches',
    points: [...pointsBeforeLane, ...LANE_POINTS.map(toScene), ...pointsAfterLane],
    elevations: [...pointsBeforeLane.map(() => 0), ...LANE_HEIGHTS, ...pointsAfterLane.map(() => 0)],
  };
  return roads.map((road) => (road === mappedRoad ? lane : road));
}

type Point3D = readonly [x: number, y: number, z: number];

/** Returns the z of the point with this x on the line between two others. */
const zAtX = (x: number, [fromX, , fromZ]: Point3D, [toX, , toZ]: Point3D): number =>
  fromZ + ((toZ - fromZ) * (x - fromX)) / (toX - fromX);

/**
 * Returns the shape of the opening in the ground for the sunken lane: lane, ramps, platform, and the grass bank towards
 * the car park.
 */
export function planCoachLaneOpening(): T1BusOpening {
  const half = LANE.width / 2;
  const hallEdge = offsetPolyline(LANE_POINTS, half);
  const bankFoot = offsetPolyline(LANE_POINTS, -half);
  const bankTop = offsetPolyline(
    LANE_POINTS,
    LANE_HEIGHTS.map((y) => y * BANK_RUN - half),
  );
  const { platformSide: platform } = T1_BUS_PIT;
  const platformOutline = boundsRing([platform.minX, platform.maxX, platform.minZ, platform.maxZ]);

  /**
   * Returns the line of the wall along a ramp's outer edge down to the platform's side, and from there around the
   * platform's end.
   */
  function traceInnerWall(rampEdge: readonly Point3D[], platformEndZ: number): number[][] {
    const firstIndexAtPlatform = rampEdge.findIndex(([x]) => x >= platform.minX);
    const rampZAtPlatform = zAtX(platform.minX, rampEdge[firstIndexAtPlatform - 1], rampEdge[firstIndexAtPlatform]);
    const corners = [
      [platform.minX, rampZAtPlatform],
      [platform.minX, platformEndZ],
      [platform.maxX, platformEndZ],
    ].map(([x, z]) => [x, T1_BUS_FLOOR_Y, z]);
    return [...rampEdge.slice(0, firstIndexAtPlatform), ...corners].map((point) => point.map(round2));
  }
  const edge = hallEdge.map(([x, z], i): Point3D => [x, LANE_HEIGHTS[i], z]);

  return {
    polygons: unite([[[...hallEdge, ...bankTop.toReversed()].map(toScene)], [platformOutline.map(toScene)]]),
    floor_y: T1_BUS_FLOOR_Y,
    bank_sections: bankFoot.map(([x, z], i) => [x, LANE_HEIGHTS[i], z, bankTop[i][0], 0, bankTop[i][1]].map(round2)),
    inner_ramp_walls: [traceInnerWall(edge, platform.maxZ), traceInnerWall(edge.toReversed(), platform.minZ)],
  };
}
