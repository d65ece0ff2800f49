import type { PlanPoint, PolygonSet, Polyline } from '../../core/plan';
import type { AirportSceneData, BridgeLine, SceneFeature } from '../../scene/contracts/scene-data';
import type {
  ConcourseDetail,
  ConnectorDimensions,
  DomesticDetail,
  FacadeDimensions,
  TerminalDetail,
  WingShellDimensions,
} from './terminals/records';

/**
 * The `status` of records whose sizes are estimates. Only such records are built; those with another status are
 * ignored.
 */
export const VISUAL_ESTIMATE = 'visual-estimate';

/** One volume of a building. */
export type FeaturePart = {
  points: Polyline;
  name?: string;
  height?: number;
  base_height?: number;
  render_profile?: string;
};

/** An elevated road, with the height of its deck at each point. */
export type ElevatedRoadPath = {
  id: string;
  points: Polyline;
  width: number;
  elevations_m: number[];
  height_status: string;
  oneway?: string;
  source?: { type?: string; way?: number };
};

/**
 * Heights are in metres above the ground. A scale is a factor by which the footprint is scaled about the feature's
 * centre.
 */
export type TowerDetail = {
  profile: string;
  status: string;
  base_top: number;
  shaft_top: number;
  shaft_bottom_scale: number;
  shaft_top_scale: number;
  strip_bottom: number;
  strip_top: number;
  service_scale: number;
  cabin_bottom: number;
  cabin_top: number;
  cabin_bottom_scale: number;
  cabin_top_scale: number;
  roof_top: number;
  roof_scale: number;
};

export type KaohsiungFeature = Omit<SceneFeature, 'parts'> & {
  parts?: FeaturePart[];
  paths?: ElevatedRoadPath[];
  bridge_ids?: string[];
  tower_detail?: TowerDetail;
  domestic_detail?: DomesticDetail;
  concourse_detail?: ConcourseDetail;
  terminal_detail?: TerminalDetail;
};

/** An enclosed bridge is a tube with this outer `width` and `height`. Its floor lies at `base_height`. */
export type KaohsiungBridge = BridgeLine & {
  geometry?: string;
  width?: number;
  height?: number;
  width_status?: string;
  height_status?: string;
};

/** A point where bridges end or branch. */
export type BridgeNode = { node: number; point: PlanPoint; bridge_ids: string[]; role: string };

export type BridgeVisualDetails = {
  status: string;
  model: { status: string; seal_depth: number; frame_width: number; junction_width: number };
  free_ends: (BridgeNode & { direction: PlanPoint })[];
  junctions: BridgeNode[];
};

/** The response of /api/airport for Kaohsiung. */
export type KaohsiungSceneData = Omit<AirportSceneData, 'features' | 'bridges'> & {
  features: KaohsiungFeature[];
  bridges: KaohsiungBridge[];
  waterSurface?: PolygonSet;
  /** Present if the data matches the landside layout that the app contains. Its contents are not read. */
  domestic_integration_audit?: Record<string, unknown>;
  bridge_visual_details?: BridgeVisualDetails;
  wing_shell_revision?: WingShellDimensions;
  connector_revision?: ConnectorDimensions;
  terminal_facade_revision?: FacadeDimensions;
};
