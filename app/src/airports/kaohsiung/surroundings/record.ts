import type { SourceLink } from '../../../core/capabilities';
import type { PlanBounds } from '../../../core/plan';
import type { ContextBuilding } from '../../../scene/blocks/buildings/classes';
import type { MappedLampRecord } from '../../../scene/blocks/lights/regional-road-lights';

export type SurroundingBuilding = ContextBuilding & {
  height_status: string;
  source_height: number | null;
  source_levels: string | null;
  building_kind: string;
};

/** The mapped buildings and the street lamps next to the airport. */
export type KaohsiungSurroundingsData = {
  meta: {
    airport: string;
    phase: string;
    /**
     * Digests of the data from which this record was made: the airport's roads and outline, and the mapped buildings.
     */
    source_scene_sha256: string;
    osm_sha256: string;
    osm_base: string;
    bounds: PlanBounds;
    scope: string;
    mapped_lamp_nodes: number;
    lamp_placement: string;
  };
  buildings: SurroundingBuilding[];
  lamps: MappedLampRecord[];
  /** Number of mapped buildings that were left out, by reason. */
  skipped_buildings: Record<string, number>;
  sources: SourceLink[];
  limitations: string[];
};
