/*
 * Builds a garage under construction. Slabs and hoarding follow the footprint of the feature,
 * while the steel frame stands on a grid fixed in scene coordinates and keeps only the columns
 * inside that footprint. The crane ignores the footprint altogether. Beams of the frame and the
 * crane are collected in batches and appear once `finish` is called, so it must come after the
 * last beam.
 */
import type { Group, Object3D } from 'three';
import { edgesOf, type Polyline, planLine, pointInPolygon } from '../../../core/plan';
import type { Point } from '../../../scene/blocks/geometry/merged-shapes';
import { addGroup } from '../../../scene/blocks/geometry/scene-objects';
import { addInstancedMesh, type BeamBatch, boxInstanceMatrix, createBeamBatch, UNIT_BOX } from '../kit/instances';
import { extrudeFootprint } from '../kit/meshes';
import { createPlainMaterial, type KaohsiungMaterials } from '../materials';
import type { KaohsiungFeature } from '../scene-data';

export const GARAGE_WORKSITE_ID = 'WORKS-119613298';

// Scene metres. The model shows a typical building site, not the real progress of the works.
const SLABS = { tops: [0.3, 4.2, 8.4, 12.6], thickness: 0.3 };
const GRID = { fromX: -340, toX: -284, fromZ: 744, toZ: 784, step: 8 };
const STEEL = { foot: 0.3, floors: [4.2, 8.4, 12.6, 16.8, 22.2], column: 0.4, beam: [0.3, 0.4] } as const;
/**
 * With its centre at 1.2, the hoarding reaches from 0.05 to 2.35.
 */
const HOARDING = { y: 1.2, height: 2.3, thickness: 0.15 };
/**
 * The pieces meet by their coordinates: the jib passes the mast 1 m below its top, and the tie
 * runs from the mast's top to a point on the jib. Move them together.
 */
const CRANE: readonly (readonly [from: Point, to: Point, section: number])[] = [
  [[-329, 0.3, 772], [-329, 28, 772], 0.8], // mast
  [[-340, 27, 778.3], [-286, 27, 747.3], 0.65], // jib
  [[-329, 28, 772], [-308, 27, 759.9], 0.1], // tie
];

/** Builds the unfinished garage east of the terminals: slabs, a bare steel frame, a hoarding and a crane. */
export function buildEastGarageWorksite(
  parent: Object3D,
  { points: footprint = [] }: KaohsiungFeature,
  { concrete }: KaohsiungMaterials,
): Group {
  const group = addGroup(parent, 'east-garage-construction', {
    accuracy:
      'Source worksite footprint, six-level project, illustrative partial slabs/steel frame; completion and opening unverified',
  });
  for (const top of SLABS.tops) {
    // The base is the top less the thickness, so the slab with its top at 4.2 starts at 3.9.
    const slab = extrudeFootprint(footprint, SLABS.thickness, top - SLABS.thickness, concrete);
    slab.name = 'garage-partial-concrete-slab';
    group.add(slab);
  }

  const frame = createBeamBatch(group, createPlainMaterial(0x829963, 0.75));
  addSteelFrame(frame, footprint);
  frame.finish('garage-exposed-steel-frame');

  // `beam()` can't be used here: boards that run along z would lie flat instead of standing upright.
  const boards = edgesOf(footprint).map(([from, to]) => {
    const { length, yaw, toWorld } = planLine(from, to);
    const [x, z] = toWorld(length / 2);
    return boxInstanceMatrix(x, HOARDING.y, z, length, HOARDING.height, HOARDING.thickness, yaw);
  });
  addInstancedMesh(group, 'garage-worksite-hoarding', UNIT_BOX, createPlainMaterial(0x577e91, 0.8), boards);

  const crane = createBeamBatch(group, createPlainMaterial(0xd8ad41, 0.6));
  for (const member of CRANE) crane.beam(...member);
  crane.finish('garage-construction-crane');
  return group;
}

function addSteelFrame({ beam }: BeamBatch, footprint: Polyline): void {
  for (let x = GRID.fromX; x <= GRID.toX; x += GRID.step) {
    for (let z = GRID.fromZ; z <= GRID.toZ; z += GRID.step) {
      if (!pointInPolygon(footprint, x, z)) continue;
      beam([x, STEEL.foot, z], [x, STEEL.floors.at(-1)!, z], STEEL.column);
      // Looking only towards +x and +z gives each beam once: the one between x = −340 and −332
      // comes from the column at −340.
      const nextColumns = [
        [x + GRID.step, z],
        [x, z + GRID.step],
      ] as const;
      for (const [nextX, nextZ] of nextColumns) {
        if (!pointInPolygon(footprint, nextX, nextZ)) continue;
        for (const y of STEEL.floors) beam([x, y, z], [nextX, y, nextZ], ...STEEL.beam);
      }
    }
  }
}
