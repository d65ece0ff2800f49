import type { Material } from 'three';
import type { MergedShapes } from '../../../scene/blocks/geometry/merged-shapes';
import type { StationStructure } from '../network-data';
import type { Platform } from './platform-layout';

export type StructureMaterials = Record<'concrete' | 'roof' | 'glass' | 'accent', Material>;

/** Data that all parts of a station's building share. Frame: x along the line, z across it, y up from the rails. */
export type StationSite = {
  id: string;
  structure: StationStructure;
  length: number;
  width: number;
  platforms: readonly Platform[];
  /** Height of the concourse floor. */
  concourseY: number;
  /** Returns the height of the terrain at a point of the station's frame. */
  ground(x: number, z: number): number;
  shapes: MergedShapes;
  paint: StructureMaterials & { facade: Material };
};

export const BOTH_SIDES = [-1, 1];

/** Returns on which side of the station a platform lies, −1 or 1. A platform in the middle counts as 1. */
export const sideOf = ({ z }: Platform): number => (z < -0.01 ? -1 : 1);

/** Whether one vault covers the whole station, as at Xihu. There, the concourse lies above the tracks. */
export const hasXihuRoof = ({ roof }: StationStructure): boolean => roof === 'xihu';

export const isFlatRoof = (roof = ''): boolean => roof === 'split-flat' || roof.startsWith('flat-');
