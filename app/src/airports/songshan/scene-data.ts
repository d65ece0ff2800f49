import type { PlanPoint, PolygonSet, Polyline } from '../../core/plan';
import type { ElevationGrid } from '../../scene/blocks/geometry/height-grid';
import type { AirportSceneData, SceneFeature } from '../../scene/contracts/scene-data';

export type PlanBox = readonly [x0: number, z0: number, x1: number, z1: number];
/**
 * An ellipse of which only one half is built. The plaza is the northern half of its ellipse, the garden the southern
 * half.
 */
export type HalfEllipse = { center: readonly [x: number, z: number]; radii: readonly [x: number, z: number] };

export type CarPark = { id: string; bounds: PlanBox; rows_axis: string; entry?: Polyline };

/** The area in front of the terminals. */
export type Forecourt = {
  parking: readonly CarPark[];
  plaza: HalfEllipse;
  walkway: { bounds: PlanBox };
  bus_lanes: readonly { z: number }[];
  bus_extent: readonly [start: number, end: number];
  civic_garden?: HalfEllipse;
  /** The paved area between the lanes and around the car parks. */
  paved?: Polyline;
  domestic_drive: { points: Polyline; width: number };
};

/** The outline of a hill that keeps its height, although hills in the dense city are levelled. */
export type ProtectedHill = { points: Polyline };
/** A corridor along which a tunnel enters a hill. The hill keeps its height near the corridor. */
export type TunnelSlope = { points: Polyline; radius: number; fade: number };
/**
 * An open trench for rails that runs towards +z and ends in a tunnel's mouth at `center`. `approach` is the trench's
 * length. The terrain has a finer grid around the trench, and keeps it for `inside` metres behind the mouth.
 */
export type RailPortalCutting = {
  center: PlanPoint;
  halfWidth: number;
  approach: number;
  inside: number;
  railY: number;
  step?: number;
};
export type BasinElevation = ElevationGrid & {
  protectedHills?: readonly ProtectedHill[];
  mountainTunnelSlopes?: readonly TunnelSlope[];
  railPortalCuttings?: readonly RailPortalCutting[];
};

export type CityPark = { id: string | number; points: Polyline };
export type WaterfrontPath = { points: Polyline; width: number; bridge?: boolean };
export type RoadLightingTrack = { points: readonly (readonly [x: number, y: number, z: number])[] };

/** The response of /api/airport for Songshan. */
export type SongshanData = AirportSceneData & {
  forecourt?: Forecourt;
  terrainElevation?: BasinElevation;
  terrainSurface?: PolygonSet;
  waterSurface?: PolygonSet;
  taxiwaySurface?: { pavement: PolygonSet; centerlines: PolygonSet };
  roadLightingTracks?: readonly RoadLightingTrack[];
  city_parks?: readonly CityPark[];
  waterfront_paths?: readonly WaterfrontPath[];
};

/** A tall building of the skyline. Its outlines are in scene metres, its heights above the ground at its centre. */
export type CityLandmarkRecord = Pick<SceneFeature, 'id' | 'kind' | 'name' | 'center' | 'points' | 'height'> & {
  source_ids: string[];
  tower_points?: Polyline;
  parts?: { points: Polyline; base: number; top: number; holes?: readonly Polyline[] }[];
};

export type LandmarkStatus =
  'illustrated-exterior' | 'background-exterior' | 'architect-design' | 'construction-one-third';
export type LandmarkTier = { bottom: number; top: number; ring: Polyline; holes: readonly Polyline[] };

/**
 * A landmark site from /static/data/taipei-landmark-sites.json. Its rings have a positive signed area and don't repeat
 * their first point.
 */
export type LandmarkSite = {
  id: string;
  name: string;
  /** Direction that the front faces. Its length doesn't matter. */
  facing: PlanPoint;
  /** One outline for each part that has its own model. */
  rings: readonly Polyline[];
  /** Courtyards within the first ring. */
  holes: readonly Polyline[];
  /** Ids of the mapped buildings that the landmark replaces. */
  sourceIds: string[];
  status: LandmarkStatus;
  selectable?: boolean;
  /** Whether some outlines are estimated from photographs instead of mapped. */
  estimate?: boolean;
  // The following are set for background towers only.
  material?: 'glass' | 'curtainLight' | 'paleGlass' | 'curtainBlue';
  tiers?: LandmarkTier[];
  walkway?: Polyline;
};
