import type { PlanPoint, PolygonSet, Polyline } from '../../core/plan';
import type { ElevationGrid } from '../../scene/blocks/geometry/height-grid';
import type { AirportSceneData, SceneFeature } from '../../scene/contracts/scene-data';

export type PlanBox = readonly [x0: number, z0: number, x1: number, z1: number];
/** Its straight side runs through the centre. */
export type HalfEllipse = { center: readonly [x: number, z: number]; radii: readonly [x: number, z: number] };

export type CarPark = { id: string; bounds: PlanBox; rows_axis: string; entry?: Polyline };

/** The ground before the terminals. */
export type Forecourt = {
  parking: readonly CarPark[];
  plaza: HalfEllipse;
  walkway: { bounds: PlanBox };
  bus_lanes: readonly { z: number }[];
  bus_extent: readonly [start: number, end: number];
  civic_garden?: HalfEllipse;
  /** The pavement between the lanes and round the car parks. */
  paved?: Polyline;
  domestic_drive: { points: Polyline; width: number };
};

/** A hill that keeps its relief inside the dense city. */
export type ProtectedHill = { points: Polyline };
/** A corridor where a tunnel enters a hill; the relief stays near it. */
export type TunnelSlope = { points: Polyline; radius: number; fade: number };
/** An open trench that runs in +z into a tunnel's mouth at `center`. */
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

/** What /api/airport holds for Songshan beside that of every airport. */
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

/** A high building of the skyline. Rings are in scene metres, heights from the ground at its centre. */
export type CityLandmarkRecord = Pick<SceneFeature, 'id' | 'kind' | 'name' | 'center' | 'points' | 'height'> & {
  source_ids: string[];
  tower_points?: Polyline;
  parts?: { points: Polyline; base: number; top: number; holes?: readonly Polyline[] }[];
};

export type LandmarkStatus =
  'illustrated-exterior' | 'background-exterior' | 'architect-design' | 'construction-one-third';
export type LandmarkTier = { bottom: number; top: number; ring: Polyline; holes: readonly Polyline[] };

/** A site of /static/data/taipei-landmark-sites.json. Rings have a positive shoelace sum and no repeated point. */
export type LandmarkSite = {
  id: string;
  name: string;
  /** Where its front looks; of any length. */
  facing: PlanPoint;
  /** One for each part that is modelled by itself. */
  rings: readonly Polyline[];
  /** Courtyards of the first ring. */
  holes: readonly Polyline[];
  /** The mapped buildings that it replaces. */
  sourceIds: string[];
  status: LandmarkStatus;
  selectable?: boolean;
  /** Some of its outlines are drawn by eye. */
  estimate?: boolean;
  /** Background towers only. */
  material?: 'glass' | 'curtainLight' | 'paleGlass' | 'curtainBlue';
  tiers?: LandmarkTier[];
  walkway?: Polyline;
};
