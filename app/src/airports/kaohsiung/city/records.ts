import type { SourceLink } from '../../../core/capabilities';
import type { PlanBounds, PlanPoint, PolygonSet, Polyline } from '../../../core/plan';
import type { ContextBuilding } from '../../../scene/blocks/buildings/classes';
import type { RoadSegment } from '../../../scene/blocks/roads/surfaces';
import type { SceneFeature } from '../../../scene/contracts/scene-data';
import type { TrackPoint } from '../../../transit/kit/network-data';

// Types of the three data files from which the city is built, and of the tables in this folder that add to them. All
// coordinates are metres in the scene.

/** /static/data/kaohsiung-city.json */
export type KaohsiungCityData = {
  meta: { airport: string; bounds: [minX: number, maxX: number, minZ: number, maxZ: number] };
  /** Land within the coastline. Lakes and rivers are drawn on top of it. */
  landSurface: PolygonSet;
  waterSurface: PolygonSet;
  greenSurface: PolygonSet;
  /** Docks, industrial sites and railway yards. Their ground is drawn as paved. */
  yardSurface?: PolygonSet;
  /**
   * Mapped buildings have the map's id. Ids that begin with "estimate-" belong to buildings that were estimated from
   * house numbers.
   */
  buildings: ContextBuilding[];
  roads: RoadSegment[];
  transit: {
    stations: { id: string; name: string; line: string; position: TrackPoint; underground: boolean }[];
    tracks: { line: string; points: TrackPoint[]; bridge: boolean; underground: boolean }[];
  };
  sources: SourceLink[];
};

/**
 * Heights in rows from north to south, each from west to east. Column c of row r lies at (minX + c · step, minZ + r ·
 * step).
 */
export type ElevationGrid = {
  bounds: PlanBounds;
  columns: number;
  rows: number;
  step: number;
  heights: number[];
  /** Height of the scene's y = 0 above sea level. Subtract it from `heights`, which are above sea level, too. */
  airport_elevation: number;
};

/** /static/data/kaohsiung-city-elevation.json */
export type KaohsiungCityElevation = ElevationGrid & { credit: string; source: string; sampled_at: string };

/** /static/data/kaohsiung-horizon.json. Its surfaces begin where those of the city end. */
export type KaohsiungHorizonData = { landSurface: PolygonSet; waterSurface: PolygonSet; elevation?: ElevationGrid };

export type SkylineTower = {
  name: string;
  height: number;
  floors: number;
  /** Colour of the facade, "#rrggbb". */
  finish: string;
  pattern: 'grid' | 'band' | 'vertical' | 'glass' | 'balcony' | 'brace';
  crown: 'flat' | 'cap' | 'tiered' | 'hip';
  /** Ids of the city's buildings, or estimated outlines. */
  parts: (string | Polyline)[];
  /** Size of the shaft as a share of the footprint's size. */
  setback?: number;
  podium?: number;
  offset?: PlanPoint;
};

export type KaohsiungLandmark = Omit<SceneFeature, 'parts'> & {
  name: string;
  landmark_type: 'sky85' | 'station' | 'music' | 'exhibition';
  points: Polyline;
  parts: { osm_id: string; points: Polyline }[];
  source_url: string;
};

export type KaohsiungLandmarkData = {
  airport: 'RCKH';
  /** Digest of the map data from which the footprints were taken. */
  source_snapshot_sha256: string;
  osm_base: string;
  features: KaohsiungLandmark[];
};
