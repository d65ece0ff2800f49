import type { SourceLink } from '../../../core/capabilities';
import type { PlanBounds, PolygonSet, Polyline } from '../../../core/plan';
import type { ContextBuilding } from '../../../scene/blocks/buildings/classes';
import type { RoadSegment } from '../../../scene/blocks/roads/surfaces';
import type { TaichungFrame } from '../frame';

/** The file /static/airports/RCMQ/surroundings.json.gz: scene metres, rings without a closing repeat. */
export type TaichungSurroundingsData = {
  meta: TaichungFrame & {
    airport: string;
    /** Both false: nothing here is fit to steer traffic, and the terrain is no survey. */
    traffic_eligible: boolean;
    terrain_accepted: boolean;
    /** Where the ground is level, at height 0. */
    core_bounds: PlanBounds;
    /** Street lamps stand only here. */
    bounds?: PlanBounds;
  };
  /** Every 100 m; `origin_amsl_m` is how high the scene's y = 0 lies above the sea. */
  elevation: ElevationGrid & { origin_amsl_m: number };
  /** Every 600 m. */
  horizon_elevation: ElevationGrid;
  /** Where areas overlap, the earlier one counts. */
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
  /** Of the first and the last nodes. */
  bounds: PlanBounds;
  /** Metres above the sea, row by row. */
  heights: number[];
  /** Nodes that lie in the sea, whatever their height says. */
  sea_mask: (number | boolean)[];
  /** Cells that are all sea, by `cellKey`. */
  sea_cells?: string[];
  /** The land of cells on the coast, by `cellKey`. */
  coast_cells?: Record<string, PolygonSet[]>;
};

export const cellKey = ([minX, maxX, minZ, maxZ]: PlanBounds): string => `${minX},${minZ},${maxX},${maxZ}`;

export type LandcoverArea = { kind: string; polygons: PolygonSet };

export type FacilityRecord = ContextBuilding & {
  /** "hangar" and "shelter" (a pillbox) have models of their own; any other is a plain building. */
  kind: string;
  /** The map does not say what it is: its kind was told from its size and its place. */
  kind_estimated?: boolean;
  name?: string;
  height: number;
  /** The smallest rectangle round the footprint, and the share of it that the footprint covers. */
  rectangle?: Polyline;
  rectangle_coverage?: number;
  /** Which side of the rectangle faces the pavement. Doors are there and opposite; otherwise in the short sides. */
  door_side?: number;
  timestamp: string;
  /** Of the mapped object, where the map tells it. */
  version?: number;
};

/** The street before the terminals. */
export type TaichungLandsideRecord = {
  /** Only 2 gives a frontage. */
  version: number;
  /** The roads that the frontage draws itself. */
  detail_road_ids: string[];
  /** The rectangle round an area sets the directions of its stalls. */
  parking_areas: { rectangle: Polyline; polygons: PolygonSet }[];
  main_way_ids: number[];
  main_length_m: number;
};

export type MappedTaxiway = {
  /** The way's number, a colon and the number of the piece. */
  id: string;
  source_way?: number;
  points: Polyline;
  width: number;
  visual_estimate?: boolean;
};
