import type { Object3D } from 'three';
import type { FootprintFrame } from './footprint-frame';
import type { LandmarkShapeBuilder } from './shape-builder';

/**
 * Builds what stands on one outline of a site. Most plan sizes are shares of the frame's width `w` and depth `d`, so
 * that a model follows its outline; heights are metres. All are estimates from public plans and photographs.
 */
export type LandmarkModel = (
  builder: LandmarkShapeBuilder,
  frame: FootprintFrame,
  outlineIndex: number,
  modelGroup: Object3D,
) => void;
