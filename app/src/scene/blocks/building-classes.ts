// Not built yet: the classification itself; the record of a mapped building is complete.
import type { BufferGeometry } from 'three';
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

/** [height, seed, kind of facade (0 homes, 1 offices, 2 industry, 3 without windows, 4 landmark), 1 when lit] */
export type FacadeMeta = [height: number, seed: number, kind: number, lit: number];

export const computeFacadeMeta = (building: ContextBuilding, _lit = true): FacadeMeta => [
  building.height ?? 0,
  0,
  3,
  0,
];

export const pickFacadePalette = (_building: ContextBuilding) => ({ wall: 0xffffff, roof: 0xffffff, window: 'none' });

export const applyRoofReview = (geometry: BufferGeometry, _building: ContextBuilding): BufferGeometry => geometry;
