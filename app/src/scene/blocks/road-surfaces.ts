// Not built yet: driving surfaces, railings and patches; the record of a mapped road is complete.
import type { BufferGeometry, Object3D } from 'three';
import type { PlanPoint } from '../scene-data';

/** One mapped piece of road. Surroundings name its class `kind`, the airport's own roads `highway`. */
export type RoadSegment = {
  id?: string | number;
  source_way?: number;
  points: PlanPoint[];
  width?: number;
  kind?: string;
  highway?: string;
  name?: string;
  bridge?: boolean;
  tunnel?: boolean | 'yes' | 'no';
  layer?: string | number;
  oneway?: string | boolean;
  service?: string;
  elevations?: number[];
  height?: number;
  buried?: boolean;
  covered?: boolean;
  /** Read by the builder of the airport alone. */
  widths?: number[];
  frontage?: string;
  onPodium?: boolean;
  circulation?: string;
  clearParking?: boolean;
  laneChangeNeighbors?: string[];
  planned?: boolean;
  earthwork?: string;
  parkingSurface?: boolean;
  pavementOnly?: boolean;
  lanes?: number;
  laneMerge?: unknown;
};

/** Remembers in the road group's user data where coaches can drive. `road` tells the middle line of a ribbon. */
export function registerDrivingSurface(_group: Object3D, _geometry: BufferGeometry, _road?: RoadSegment): void {}
