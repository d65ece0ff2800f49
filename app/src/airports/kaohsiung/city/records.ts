import type { SourceLink } from '../../../core/capabilities';
import type { PlanBounds, PlanPoint, PolygonSet, Polyline } from '../../../core/plan';
import type { ContextBuilding } from '../../../scene/blocks/buildings/classes';
import type { RoadSegment } from '../../../scene/blocks/roads/surfaces';
import type { SceneFeature } from '../../../scene/contracts/scene-data';
import type { TrackPoint } from '../../../transit/kit/network-data';

// The three files and the tables from which the city is built. Everything is in scene metres.

/** /static/data/kaohsiung-city.json */
export type KaohsiungCityData = {
  meta: { airport: string; bounds: [minX: number, maxX: number, minZ: number, maxZ: number] };
  /** Within the coast; lakes and rivers lie on top of it. */
  landSurface: PolygonSet;
  waterSurface: PolygonSet;
  greenSurface: PolygonSet;
  /** Docks, works and railway yards: nothing is drawn there, but the ground is paved. */
  yardSurface?: PolygonSet;
  /** Mapped ones have the map's number; the id of one that was raised on house numbers begins with "estimate-". */
  buildings: ContextBuilding[];
  roads: RoadSegment[];
  transit: {
    stations: { id: string; name: string; line: string; position: TrackPoint; underground: boolean }[];
    tracks: { line: string; points: TrackPoint[]; bridge: boolean; underground: boolean }[];
  };
  sources: SourceLink[];
};

/** Row by row from the north-west: column c of row r lies at (minX + c · step, minZ + r · step). */
export type ElevationGrid = {
  bounds: PlanBounds;
  columns: number;
  rows: number;
  step: number;
  heights: number[];
  /** The height of the scene's datum, which every sample includes. */
  airport_elevation: number;
};

/** /static/data/kaohsiung-city-elevation.json */
export type KaohsiungCityElevation = ElevationGrid & { credit: string; source: string; sampled_at: string };

/** /static/data/kaohsiung-horizon.json; its surfaces begin where those of the city end. */
export type KaohsiungHorizonData = { landSurface: PolygonSet; waterSurface: PolygonSet; elevation?: ElevationGrid };

export type SkylineTower = {
  name: string;
  height: number;
  floors: number;
  /** The facade's colour, "#rrggbb". */
  finish: string;
  pattern: 'grid' | 'band' | 'vertical' | 'glass' | 'balcony' | 'brace';
  crown: 'flat' | 'cap' | 'tiered' | 'hip';
  /** Ids of the city's buildings, or outlines that are estimates. */
  parts: (string | Polyline)[];
  /** The shaft's size as a share of the footprint's. */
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
  /** Of the mapped outlines that the footprints were taken from. */
  source_snapshot_sha256: string;
  osm_base: string;
  features: KaohsiungLandmark[];
};
