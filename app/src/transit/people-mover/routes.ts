import { MathUtils } from 'three';
import { terminalToScene } from '../../airports/taoyuan/terminals/terminal-frames';
import type { PlanPoint, Polyline } from '../../core/plan';
import type { TrackPoint } from '../kit/network-data';
import { createTrackPath } from '../kit/track-path';

export type ApmStop = {
  id: string;
  name: string;
  where: string;
  /** Whether the stop lies inside its terminal, and so needs no roof of its own. */
  isInsideTerminal: boolean;
};

export type ApmRoute = {
  id: string;
  name: string;
  line: 'N' | 'S';
  /** How many seconds earlier this route's cycle starts than that of the first route in the list. */
  offset: number;
  /** Id of the OpenStreetMap way from which the route was traced. */
  osm_way: string;
  /** The stops at Terminal 1 and Terminal 2. */
  stops: [ApmStop, ApmStop];
  /** Points of the centre line from Terminal 1 to Terminal 2. */
  points: TrackPoint[];
};

/** Distance between an end of the line and the middle of its stop. */
export const STOP_INSET_M = 13;
const RAIL_Y = { T1: 11, T2: 0.7 };
const DESCENT = { levelLengthM: 70, lengthM: 220 };
const STEP_M = 4;
/** Distance between a terminal's middle and the centre lines of the routes, along the terminal's z axis. */
const GUIDEWAY_Z = 161.5;
/** Where the line ends inside each terminal, and where it passes through the wall, in the terminal's frame. */
const T1_X = { end: -24, wall: -90 };
const T2_X = { end: -8, wall: 90 };

const createStop = (id: string, name: string, where: string): ApmStop => ({ id, name, where, isInsideTerminal: true });

/** Returns a route's centre line with heights: the traced line, and straight ends that lead into the terminals. */
function buildCentreLine(traced: Polyline, side: -1 | 1): TrackPoint[] {
  const z = side * GUIDEWAY_Z;
  const plan = [
    terminalToScene('T1', T1_X.end, z),
    terminalToScene('T1', T1_X.wall, z),
    ...traced,
    terminalToScene('T2', T2_X.wall, z),
    terminalToScene('T2', T2_X.end, z),
  ];
  const path = createTrackPath({ points: plan.map(([x, across]): TrackPoint => [x, 0, across]) });
  return Array.from({ length: Math.ceil(path.length / STEP_M) + 1 }, (_, i): TrackPoint => {
    const [x, , across] = path.sample(i * STEP_M);
    const distanceToT2 = path.length - i * STEP_M;
    const t1HeightShare = MathUtils.smoothstep(distanceToT2 - DESCENT.levelLengthM, 0, DESCENT.lengthM);
    return [x, MathUtils.lerp(RAIL_Y.T2, RAIL_Y.T1, t1HeightShare), across];
  });
}

/** The lines between the terminals, traced from the map. */
// biome-ignore format: a line for each trace
const TRACES: Record<'N' | 'S', PlanPoint[]> = {
  N: [[564.44, -208.89], [553.06, -206.96], [541.77, -204.38], [526.55, -202.24]],
  S: [[593.98, 110.78], [580.28, 111.22], [563.83, 111.21], [541.36, 111.4], [354.64, 124.37], [166.86, 136.7]],
};

export const apmRoutes: readonly ApmRoute[] = [
  {
    id: 'APM-N',
    name: '北側 A ↔ D',
    line: 'N',
    offset: 0,
    osm_way: '256726317',
    stops: [
      createStop('APM-A', '第一航廈 A 站', '2F 管制區 · A7 附近'),
      createStop('APM-D', '第二航廈 D 站', '2F 管制區 · D5 附近'),
    ],
    points: buildCentreLine(TRACES.N, -1),
  },
  {
    id: 'APM-S',
    name: '南側 B ↔ C',
    line: 'S',
    offset: 120,
    osm_way: '256726319',
    stops: [
      createStop('APM-B', '第一航廈 B 站', '2F 管制區 · B6 附近'),
      createStop('APM-C', '第二航廈 C 站', '2F 管制區 · C6 附近'),
    ],
    points: buildCentreLine(TRACES.S, 1),
  },
];
