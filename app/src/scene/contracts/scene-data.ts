import { AIRPORT_FACTS } from '../../airports/facts';
import type { AirportCode, SceneCapabilities, SourceLink } from '../../core/capabilities';
import type { PlanBounds, PlanPoint, PolygonSet, Polyline } from '../../core/plan';
import type { ContextBuilding } from '../blocks/buildings/classes';
import type { RoadSegment } from '../blocks/roads/surfaces';

/**
 * Value of a stand's `placement` if its aircraft park in the direction `stand_heading`. On all other stands, they park
 * as the boarding bridge requires.
 */
export const PLACED_BY_HEADING = 'ins';

/**
 * A mapped object of an airport, such as a building, a gate or a runway. The user can select it, and it can have a
 * label.
 */
export type SceneFeature = {
  id: string;
  kind: string;
  center: PlanPoint;
  name?: string;
  points?: Polyline;
  parts?: { points: Polyline; base_height?: number; height?: number }[];
  height?: number;
  base_height?: number;
  focus_height?: number;
  focus_distance?: number;
  /** Direction from the object to the camera, for objects that others hide from the usual side. */
  focus_direction?: readonly [number, number, number];
  label_visible?: boolean;
  label_name?: string;
  label_height?: number;
  label_category?: string;
  ref?: string;
  status?: string;
  accuracy?: string;
  source_url?: string;
  architecture?: string;
  height_status?: string;
  operational_status?: string;
  selection_id?: string;
  transport_guide?: boolean;
  road_context?: boolean;
  city_landmark?: boolean;
  rail_system?: string;
  boarding_type?: string;
  terminal?: string;
  floor?: number;
  candidate_stands?: string[];
  stand?: PlanPoint;
  side?: number;
  placement?: string;
  structure?: string;
  max_aircraft?: string;
  length?: number;
  width?: number;
  /**
   * Only for runways: metres from each end of the paving to its displaced threshold, in the reverse order of `points`.
   * `displaced[0]` is measured from `points[1]`, and `displaced[1]` from `points[0]`.
   */
  displaced?: [number, number];
  thresholds?: { ref: string; point: PlanPoint }[];
  annex?: boolean;
  type?: string;
  routes?: { number: string; direction?: string; operator?: string }[];
  position_quality?: string;
  aliases?: string[];
  osm_id?: string;
  source_way?: string;
  source?: { id?: string; type?: string; way?: string | number; version?: number | undefined; date?: string };
  tags?: Record<string, unknown>;
  landmarkReview?: Record<string, unknown>;
  /**
   * For a Y-shaped connecting building: the notch in its roof between the two arms. Three points: both ends of the
   * notch's open side, then its tip.
   */
  roof_inset?: Polyline;
  /** Only for observation decks: "lower" for the lower one. */
  terrace_level?: string;
  /** Only for observation decks: height of the roof on which the deck's substructure stands, metres. */
  platformBase?: number;
  /** Only for aircraft stands: the kinds of flights that may use the stand. */
  route_types?: ('domestic' | 'international')[];
  /** Only for aircraft stands: the direction in which aircraft park. */
  stand_heading?: PlanPoint;
  max_span?: number;
  max_length?: number;
};

/** Minor buildings have ids from OpenStreetMap. Terminals and other important ones have ids of their own. */
export const isMinorBuilding = ({ id }: Pick<SceneFeature, 'id'>): boolean => id.startsWith('OSM-');

export type Taxiway = { id: string; ref?: string; points: Polyline; width: number; current_status?: string };
export type ApronArea = {
  id?: string;
  points: Polyline;
  holes?: readonly Polyline[];
  name?: string;
  status?: string;
  /** Whether it lies between taxiways and therefore has their darker surface. */
  amongTaxiways?: true;
};
export type StandLine = { id?: string; ref?: string; points: Polyline; width?: number; status?: string };
export type BridgeLine = {
  id: string;
  gate_id: string;
  points: Polyline;
  floor_height?: number;
  end_floor_height?: number;
  base_height?: number;
};
export type ParkingArea = {
  id: string;
  name: string;
  points: Polyline;
  type?: string;
  osm_id?: string;
  annex?: ParkingAnnex;
  coachParking?: CoachParkingLayout;
  paving_points?: Polyline;
};
/** A building inside a car park. The `local_…` members are measured from Taoyuan's Terminal 2. */
export type ParkingAnnex = {
  center?: PlanPoint;
  local_center?: PlanPoint;
  width: number;
  depth: number;
  link_center?: PlanPoint;
  local_link_center?: PlanPoint;
  link_width: number;
  link_depth: number;
  frontage_bar?: { local_center: PlanPoint; width: number; depth: number };
};
/** Rows of parking bays for coaches, measured from one of Taoyuan's terminals. */
export type CoachParkingLayout = {
  frame: 'T1' | 'T2' | 'T3';
  local_bounds: [number, number, number, number];
  row_z: number[];
  first_x: number;
  last_x: number;
  pitch: number;
  angle_degrees: number;
  bay_length: number;
  bay_width: number;
  accuracy: string;
};
export type SurfaceLandcover = { type: string; polygons: PolygonSet };

export type SurfaceLayout = {
  terrain: PolygonSet;
  aprons: PolygonSet;
  plannedAprons: PolygonSet;
  taxiways: PolygonSet;
  roads: PolygonSet;
  parkingAisles: PolygonSet;
  landcover: SurfaceLandcover[];
  parking?: Record<string, PolygonSet>;
  t3_roof?: { polygons: PolygonSet; elevation: number };
  t1_bus_opening?: T1BusOpening;
};

/**
 * The sunken coach station beside Taoyuan's Terminal 1. Only `polygons` has scene coordinates, all others are measured
 * from the terminal.
 */
export type T1BusOpening = {
  polygons: PolygonSet;
  local_bounds?: number[];
  floor_y?: number;
  /**
   * The grass slope between the sunken lane and the ground, as a mesh or as cross-sections. Each cross-section has x, y
   * and z of the slope's foot, then of its top.
   */
  bank_mesh?: { positions: number[]; indices: number[] };
  bank_sections?: number[][];
  /** Bottom edges of those ramp walls that face Terminal 1's waiting hall. Each is a line of points [x, y, z]. */
  inner_ramp_walls?: number[][][];
};

/** Response of /api/airport. */
export type AirportSceneData = {
  meta: {
    icao: AirportCode;
    name: string;
    short_name: string;
    note?: string;
    origin: { lat: number; lon: number; elevation_m?: number; bearing?: number };
    bearing: number;
    coordinate_frame?: string;
    /** [minX, maxX, minZ, maxZ] */
    bounds: PlanBounds;
    airport_boundary: { points: Polyline };
  };
  capabilities: SceneCapabilities;
  features: SceneFeature[];
  taxiways: Taxiway[];
  aprons: ApronArea[];
  stands: StandLine[];
  bridges: BridgeLine[];
  roads: RoadSegment[];
  parking: ParkingArea[];
  landcover: { type: string; points: Polyline }[];
  context: ContextBuilding[];
  sources: SourceLink[];
  /** Songshan: stands that are long enough for the stretched versions of the Boeing 787. */
  stand_compatibility?: { long_787?: string[] };
  bridge_runtime?: { cabin_shape: 'round' | 'rectangular' };
  surfaceLayout?: SurfaceLayout;
  /** The raised parking decks. Read them through `parkingPodiumOf`, which also gives them a TypeScript type. */
  parkingPodium?: Record<string, unknown>;
  city_landmarks?: SceneFeature[];
  city_context_note?: string;
};

export type SceneDataLoader = (url: string, options?: SceneRequestOptions) => Promise<unknown>;
export type SceneRequestOptions = Omit<RequestInit, 'signal'> & { timeout?: number; signal?: AbortSignal };

const COMPARED_CAPABILITIES = [
  'airport',
  'scene_builder',
  'schedule_provider',
  'metro_provider',
  'default_scenario',
  'model_export',
  'apm',
  'preview',
  'retain_last_seen',
  'landing_simulation',
] as const satisfies readonly (keyof SceneCapabilities)[];

/**
 * Loads what every airport's scene needs. Throws if the data belong to another airport or to another version of the
 * page.
 */
export async function loadAirportSceneData(
  capabilities: SceneCapabilities,
  load: SceneDataLoader,
): Promise<{ data: AirportSceneData; metroData: unknown }> {
  const { airport } = capabilities;
  const query = `?airport=${airport}${AIRPORT_FACTS[airport].hasContextView ? '&view=core' : ''}`;
  const [response, metroData] = await Promise.all([
    load(`/api/airport${query}`),
    capabilities.ready.includes('metro') ? load(`/api/metro/network${query}`) : null,
  ]);
  const data = { ...emptyLists(), ...(response as AirportSceneData) };
  const dataCapabilities = data.capabilities;
  const isExpectedScene =
    data.meta?.icao === capabilities.airport &&
    dataCapabilities != null &&
    COMPARED_CAPABILITIES.every((key) => dataCapabilities[key] === capabilities[key]) &&
    (dataCapabilities.schedule_time_basis ?? 'dated') === capabilities.schedule_time_basis &&
    isSameList(dataCapabilities.ready, capabilities.ready) &&
    isSameList(dataCapabilities.scenarios, capabilities.scenarios);
  if (!isExpectedScene) throw new Error('機場頁面與場景設定不一致，請重新載入');
  return { data, metroData };
}

/** Empty lists for airports whose data do not contain them. */
const emptyLists = () =>
  ({
    features: [],
    taxiways: [],
    aprons: [],
    stands: [],
    bridges: [],
    roads: [],
    parking: [],
    landcover: [],
    context: [],
    sources: [],
  }) satisfies Partial<AirportSceneData>;

function isSameList(left: unknown, right: readonly string[]): boolean {
  return Array.isArray(left) && left.length === right.length && right.every((entry, index) => left[index] === entry);
}
