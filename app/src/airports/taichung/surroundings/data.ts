import type { SourceLink } from '../../../core/capabilities';
import type { PlanBounds, PolygonSet, Polyline } from '../../../core/plan';
import type { ContextBuilding } from '../../../scene/blocks/buildings/classes';
import type { RoadSegment } from '../../../scene/blocks/roads/surfaces';
import type { TaichungFrame } from '../frame';

/**
 * /static/airports/RCMQ/surroundings.json.gz. Positions are scene metres, and rings do not repeat their first point.
 */
export type TaichungSurroundingsData = {
  meta: TaichungFrame & {
    airport: string;
    /** Both are always false: the data is too coarse for traffic, and the terrain is not surveyed. */
    traffic_eligible: boolean;
    terrain_accepted: boolean;
    /** The area in which the ground is level, at height 0. */
    core_bounds: PlanBounds;
    /** The area in which there are street lamps. */
    bounds?: PlanBounds;
  };
  /** Heights every 100 m. `origin_amsl_m` is the height of the scene's y = 0 above sea level. */
  elevation: ElevationGrid & { origin_amsl_m: number };
  /** Heights every 600 m. */
  horizon_elevation: ElevationGrid;
  /** Where areas overlap, the first one counts. */
  landcover: LandcoverArea[];
  coastal_water: PolygonSet;
  inland_water?: PolygonSet;
  streams: { points: Polyline; width: number }[];
  buildings: ContextBuilding[];
  facilities: FacilityRecord[];
  roads: RoadSegment[];
  landside?: TaichungLandsideRecord;
  aprons: PolygonSet;
  taxiways: MappedTaxiway[];
  sources?: SourceLink[];
};

export type ElevationGrid = {
  columns: number;
  rows: number;
  step: number;
  /** Positions of the first and the last nodes. */
  bounds: PlanBounds;
  /** Metres above sea level, row by row. */
  heights: number[];
  /** Whether each node lies in the sea. If so, its height is ignored. */
  sea_mask: (number | boolean)[];
  /** Keys (`cellKey`) of the cells that lie completely in the sea. */
  sea_cells?: string[];
  /** The land within each cell on the coast, by `cellKey`. */
  coast_cells?: Record<string, PolygonSet[]>;
};

export const cellKey = ([minX, maxX, minZ, maxZ]: PlanBounds): string => `${minX},${minZ},${maxX},${maxZ}`;

export type LandcoverArea = { kind: string; polygons: PolygonSet };

export type FacilityRecord = ContextBuilding & {
  /** "hangar" and "shelter" (a pillbox) have models of their own. All others are plain buildings. */
  kind: string;
  /** Set if the map does not contain the kind, so that it was estimated from the building's size and position. */
  kind_estimated?: boolean;
  name?: string;
  height: number;
  /** The smallest rectangle around the footprint. `rectangle_coverage` is the share of it that the footprint covers. */
  rectangle?: Polyline;
  rectangle_coverage?: number;
  /**
   * Index of the rectangle's side that faces the pavement. The doors are in this side and the opposite one. If there is
   * no index, they are in the short sides.
   */
  door_side?: number;
  timestamp: string;
  /** Version of the mapped object, if the map contains it. */
  version?: number;
};

/** The street in front of the terminals. */
export type TaichungLandsideRecord = {
  /** Version of this record's format. The street is built only if it is 2. */
  version: number;
  /** Ids of the roads that the model of this street draws. The other roads are drawn with the surroundings. */
  detail_road_ids: string[];
  /** Car parks. The stalls are aligned with the rectangle around the area. */
  parking_areas: { rectangle: Polyline; polygons: PolygonSet }[];
  main_way_ids: number[];
  main_length_m: number;
};

export type MappedTaxiway = {
  /** The way's number, a colon and the number of the part. */
  id: string;
  source_way?: number;
  points: Polyline;
  width: number;
  visual_estimate?: boolean;
};
