import { ENCLOSED_GEOMETRY } from '../../../app/src/airports/kaohsiung/airfield/enclosed-bridge';
import type {
  BridgeVisualDetails,
  KaohsiungBridge,
  KaohsiungFeature,
} from '../../../app/src/airports/kaohsiung/scene-data';
import { sceneToFrame } from '../../../app/src/airports/kaohsiung/terminals/detail-frame';
import { distance, type PlanPoint } from '../../../app/src/core/plan';
import type { BridgeLine } from '../../../app/src/scene/contracts/scene-data';
import { roundPoint } from '../../lib/plan';
import { CONCOURSES, TERMINAL_FRAME, terminalToScene } from './international-terminal';

const VISUAL_ESTIMATE = 'visual-estimate';
const TUBE_SIZE = { width: 3, height: 2.9, base_height: 4.2 }; // metres, estimated by eye

/** Returns a boarding bridge as an enclosed tube that starts at the nearest wall of a pier. */
export function encloseBoardingBridge(bridge: BridgeLine): KaohsiungBridge {
  const [start, ...rest] = bridge.points;
  return {
    ...bridge,
    points: [moveToNearestPierWall(start), ...rest],
    geometry: ENCLOSED_GEOMETRY,
    ...TUBE_SIZE,
    width_status: VISUAL_ESTIMATE,
    height_status: VISUAL_ESTIMATE,
  };
}

/** Moves a point to the nearest wall of a pier. These walls run along v, so only u changes. */
function moveToNearestPierWall(point: PlanPoint): PlanPoint {
  const [u, v] = sceneToFrame(TERMINAL_FRAME, point);
  const { wings: piers } = CONCOURSES;
  const wallsU = piers.flatMap(({ u_min, u_max }) => [u_min, u_max]);
  const nearestWallU = wallsU.reduce((best, wallU) => (Math.abs(wallU - u) < Math.abs(best - u) ? wallU : best));
  return terminalToScene(nearestWallU, v);
}

/** Returns the data for drawing the free end of each boarding bridge. `junctions` is empty, because none branches. */
export function createBridgeVisualDetails(bridges: readonly BridgeLine[]): BridgeVisualDetails {
  return {
    status: VISUAL_ESTIMATE,
    model: { status: VISUAL_ESTIMATE, seal_depth: 0.3, frame_width: 0.22, junction_width: 3.2 },
    free_ends: bridges.map(({ id, points }, index) => {
      const [joint, tip] = points.slice(-2);
      const length = distance(joint, tip);
      return {
        node: index + 1,
        point: tip,
        bridge_ids: [id],
        role: 'unassigned-free-path-end',
        direction: roundPoint([(tip[0] - joint[0]) / length, (tip[1] - joint[1]) / length]),
      };
    }),
    junctions: [],
  };
}

export function createBridgesFeature(bridges: readonly BridgeLine[]): KaohsiungFeature {
  const [westPier, eastPier] = CONCOURSES.wings;
  return {
    id: 'JET-BRIDGES',
    kind: 'jet_bridge_paths',
    name: '國際航廈空橋',
    center: terminalToScene((westPier.u_max + eastPier.u_min) / 2, westPier.v_max / 2),
    bridge_ids: bridges.map(({ id }) => id),
    accuracy: '空橋位置依航廈輪廓推估；斷面、高度與支撐為外觀估計',
  };
}
