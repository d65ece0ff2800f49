// Not built yet: the classification itself; the record of a mapped building is complete.
import type { PlanPoint } from '../scene-data';

/** A mapped building of an airport's surroundings. */
export type ContextBuilding = {
  id: string | number;
  points: PlanPoint[];
  center: PlanPoint;
  height?: number;
  tags?: Record<string, string>;
  building?: string;
  building_type?: string;
  use?: string;
  /** 0 homes, 1 offices, 2 shops, 3 hotels, 4 never lit */
  lighting_use?: number;
  roof_material?: string;
  osm_id?: string;
  source_way?: string | number;
  source?: { way?: string | number };
  landmarkReview?: Record<string, unknown>;
  opacity?: number;
  selection_id?: string;
};
