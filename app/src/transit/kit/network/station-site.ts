import type { Material } from 'three';
import type { MergedShapes } from '../../../scene/blocks/geometry/merged-shapes';
import type { StationStructure } from '../network-data';
import type { Platform } from './platform-layout';

export type StructureMaterials = Record<'concrete' | 'roof' | 'glass' | 'accent', Material>;

/** What the parts of a station's building share. Its frame: x along the line, z across it, y up from the rails. */
export type StationSite = {
  id: string;
  structure: StationStructure;
  length: number;
  width: number;
  platforms: readonly Platform[];
  /** The height of the concourse's floor. */
  concourse: number;
  ground(x: number, z: number): number;
  shapes: MergedShapes;
  paint: StructureMaterials & { facade: Material };
};

export const BOTH_SIDES = [-1, 1];

/** The side of the station on which a platform lies; an island in the middle counts as +. */
export const sideOf = ({ z }: Platform): number => (z < -0.01 ? -1 : 1);

export const isFlatRoof = (roof = ''): boolean => roof === 'split-flat' || roof.startsWith('flat-');

/** `from`, and on in steps as far as `to`. */
export const every = (step: number, from: number, to: number): number[] =>
  Array.from({ length: Math.max(0, Math.floor((to - from) / step + 1e-9) + 1) }, (_, i) => from + i * step);
