import { aircraftFootprint } from '../../../app/src/aircraft/placement/footprints';
import { rectangleAlong } from '../../../app/src/aircraft/placement/ground-obstacles';
import {
  DOCKING,
  pivotPoint,
  restPose,
  type TaichungBridge,
  taichungBridges,
  tunnelLine,
} from '../../../app/src/airports/taichung/bridges/bridge-list';
import { boardingDoorOf, centerAtBridge } from '../../../app/src/airports/taichung/bridges/stand-fitting';
import type { TaichungSceneData } from '../../../app/src/airports/taichung/build-taichung';
import { TAICHUNG_FRAME } from '../../../app/src/airports/taichung/frame';
import { centroid, pointInPolygon } from '../../../app/src/core/plan';
import { roundPoint } from '../../lib/plan';
import { type AirportPlan, type BuiltAirport, buildAirport } from '../build-airport';
import type { Structure } from '../gate-check';
import { MAP_STATE } from '../sources';
import type { StandRow } from '../stand-rows';
import {
  isOnTerminalSite,
  TERMINAL_APPEARANCE,
  TERMINAL_OUTLINES,
  TERMINALS_FRAME,
  terminalsToScene,
} from './terminal-appearance';

const TERMINALS = {
  'RCMQ-INT': { name: '國際線航廈', routes: ['international'] },
  'RCMQ-DOM': { name: '國內線航廈', routes: ['domestic'] },
} as const;
const LARGEST_TYPE = 'A321';
/** The type whose nose wheel determines where aircraft stop at every stand. */
const USUAL_AIRLINER = 'A320';
const BRIDGE = { halfWidthM: 2, cabinReachM: 2.5, heightM: 9.2 };

/** The boarding bridges, starting at the forecourt, because the stands are numbered in this order. */
const bridges = [...taichungBridges].sort((one, other) => other.x - one.x);

function createStandRow(bridge: TaichungBridge, index: number): StandRow {
  const { routes } = TERMINALS[bridge.terminal];
  const center = centerAtBridge(bridge, boardingDoorOf(USUAL_AIRLINER)!);
  const towardsRoad = [0, 1] as const; // in the terminals' frame, like `center`; parked aircraft face this way
  const [noseWheel] = aircraftFootprint(USUAL_AIRLINER, center, towardsRoad).wheels;
  const stop = terminalsToScene(noseWheel);
  const facing = TERMINALS_FRAME.towardsRoad;
  return {
    refs: [`${index + 1}`],
    firstStop: stop,
    facing,
    largestType: LARGEST_TYPE,
    routes,
    bridgeAheadM: bridge.z - noseWheel[1],
  };
}

/**
 * Returns a gate's position: where the stand's axis meets the terminal. The door to the boarding bridge is farther to
 * the side, and would be nearer to the next stand.
 */
const findGatePosition = ({ x, z }: TaichungBridge) => roundPoint(terminalsToScene([x - DOCKING.centreLineM, z]));

/** Returns the fixed part of a boarding bridge, and the movable part in its parked position. */
function createBridgeObstacles(bridge: TaichungBridge): Structure[] {
  const { x, z } = restPose(bridge);
  const { halfWidthM, cabinReachM, heightM } = BRIDGE;
  const outlines = [
    rectangleAlong(...tunnelLine(bridge), halfWidthM),
    rectangleAlong(pivotPoint(bridge), [x - cabinReachM, z], halfWidthM + 1),
  ];
  return outlines.map((outline) => ({
    name: bridge.id,
    polygon: outline.map(terminalsToScene),
    minY: 0,
    maxY: heightM,
  }));
}

const plan: AirportPlan = {
  icao: 'RCMQ',
  name: '臺中國際機場',
  shortName: '臺中機場',
  note: `機場平面依 ${MAP_STATE} OpenStreetMap；停機位、空橋與建築高度為估計。`,
  taxiways: { width: 23 },
  buildings: [
    { at: [1097, 2228], id: 'RCMQ-INT', kind: 'terminal', name: TERMINALS['RCMQ-INT'].name, height: 23 },
    { at: [920, 2120], id: 'RCMQ-DOM', kind: 'terminal', name: TERMINALS['RCMQ-DOM'].name, height: 14 },
  ],
  addDetails(building) {
    const points = TERMINAL_OUTLINES[building.id];
    if (!points) return building;
    return { ...building, points, center: roundPoint(centroid(points)), height_status: 'visual-estimate' };
  },
  showsName: ([, z]) => z > 1200,
  stands: () => bridges.map(createStandRow),
  gates: bridges.map(({ terminal }, index) => ({
    ref: `${index + 1}`,
    terminal: TERMINALS[terminal].name,
    stands: [`${index + 1}`],
  })),
};

export function buildTaichungData(): BuiltAirport & { data: TaichungSceneData } {
  const { data, occupiedStands } = buildAirport(plan);
  const named = data.taxiways.filter(({ ref }) => ref);
  const ends = named.flatMap(({ points }) => [points[0], points[points.length - 1]]);
  const { points: [from, to] = [], width = 0 } = data.features.find(({ kind }) => kind === 'runway')!;
  const runway = rectangleAlong(from, to, width / 2);
  return {
    data: {
      ...data,
      meta: { ...data.meta, ...TAICHUNG_FRAME },
      features: data.features
        .filter(({ kind, points }) => kind !== 'building' || !isOnTerminalSite(points!))
        .map((feature) => {
          if (feature.kind !== 'gate') return feature;
          return { ...feature, center: findGatePosition(bridges[Number(feature.ref) - 1]) };
        }),
      bridges: [], // the page builds them
      // The page draws a yellow mark on the ground at each of these points. Runways have none.
      taxiway_control_points: [...new Set(ends)]
        .filter(([x, z]) => !pointInPolygon(runway, x, z))
        .map((center) => ({ center })),
      terminal_appearance: TERMINAL_APPEARANCE,
    },
    occupiedStands,
    structures: bridges.flatMap(createBridgeObstacles),
  };
}
