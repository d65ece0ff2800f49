import { Box3, type InstancedMesh, Matrix4, type Mesh, type Object3D } from 'three';
import type { Footprint, FootprintPart, HeightBand, PlanBox } from '../../../aircraft/placement/footprints';
import { boxesOverlap } from '../../../aircraft/placement/ground-obstacles';
import type { SlicedBuild } from '../../../scene/blocks/geometry/sliced-build';
import { createPlanCells } from '../../routing/plan-cells';

type StructureBox = PlanBox & HeightBand;

/** Returns whether a footprint overlaps the box around a building or another structure. Allocates nothing. */
type StructureTest = (footprint: Footprint) => boolean;

export const CELL_M = 64;
/** Meshes that are lower than this are paving or markings, and no obstacles. */
export const PAVING_TOP_M = 0.3;
const HEADROOM_M = 0.3;
const BOXES_PER_STEP = 2000;

/**
 * Creates a test of whether a footprint touches a building or another structure. Meshes that are added or moved later
 * are not included.
 */
export function* boxStructuresInSlices(groups: readonly Object3D[]): SlicedBuild<StructureTest> {
  const cells = createPlanCells(CELL_M, (): StructureBox[] => []);
  const matrix = new Matrix4();
  const box = new Box3();
  let boxCount = 0;
  for (const group of groups) {
    group.updateWorldMatrix(true, true);
    for (const mesh of collectStructureMeshes(group)) {
      const { geometry, isInstancedMesh } = mesh;
      if (!geometry.boundingBox) geometry.computeBoundingBox();
      for (let instance = 0; instance < (isInstancedMesh ? mesh.count : 1); instance++) {
        boxCount++;
        if (boxCount % BOXES_PER_STEP === 0) yield;
        if (isInstancedMesh) mesh.getMatrixAt(instance, matrix);
        else matrix.identity();
        const { min, max } = box.copy(geometry.boundingBox!).applyMatrix4(matrix.premultiply(mesh.matrixWorld));
        const isObstacle = max.y > PAVING_TOP_M;
        if (!isObstacle) continue;
        const structure = { minX: min.x, maxX: max.x, minY: min.y, maxY: max.y, minZ: min.z, maxZ: max.z };
        for (const cell of cells.overlapping([min.x, max.x, min.z, max.z])) cell.push(structure);
      }
    }
  }

  return (footprint) => {
    // `parts` is only read if a structure is near, because many footprints compute their parts at that moment.
    const { bounds } = footprint;
    for (const cell of cells.existingCellsIn(bounds.minX, bounds.maxX, bounds.minZ, bounds.maxZ)) {
      for (const structure of cell) {
        if (boxesOverlap(bounds, structure) && meetsPart(structure, footprint.parts)) return true;
      }
    }
    return false;
  };
}

function meetsPart(structure: StructureBox, parts: readonly FootprintPart[]): boolean {
  for (const { minY, maxY, bounds } of parts) {
    const isAbove = minY - HEADROOM_M >= structure.maxY;
    const isBelow = maxY + HEADROOM_M <= structure.minY;
    if (!isAbove && !isBelow && boxesOverlap(bounds, structure)) return true;
  }
  return false;
}

/**
 * Returns the meshes of an object and its children. Leaves out the city, and merged meshes, which only repeat others.
 */
function collectStructureMeshes(object: Object3D, found: InstancedMesh[] = []): InstancedMesh[] {
  const { cityContext: isOutsideAirport, drawnTogether: isMergedCopy } = object.userData;
  if (isOutsideAirport || isMergedCopy) return found;
  if ((object as Mesh).isMesh) found.push(object as InstancedMesh);
  for (const child of object.children) collectStructureMeshes(child, found);
  return found;
}
