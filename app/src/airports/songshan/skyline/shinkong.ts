/*
 * Stacks extruded slabs into a tower, adds a spire if the recorded height exceeds the slabs, and
 * finally merges the meshes by material. It also moves the shared origin of the window pattern to
 * the tower's centre and ground.
 */
import { CylinderGeometry, type Object3D } from 'three';
import { boundsCentre } from '../../../core/plan';
import { addSurface } from '../../../scene/blocks/geometry/scene-objects';
import { shinkongSlabs } from '../city/tables';
import { maxBy, type Ring } from '../landmarks/kit';
import type { CityLandmarkRecord } from '../scene-data';
import type { SkylineMaterials } from './materials';
import { extrudeTapered, mergeByMaterial } from './solids';

const STONE_BELOW_M = 20;

type Slab = { points: Ring; base: number; top: number; holes?: readonly Ring[] };

/**
 * Builds a tower from stacked slabs. These are its mapped parts. Only the Shinkong tower has prepared slabs instead,
 * because its mapped parts overlap.
 */
export function buildSteppedTower(
  group: Object3D,
  record: CityLandmarkRecord,
  ground: number,
  materials: SkylineMaterials,
): void {
  const { shinkongBase, shinkongGlass, shinkongOrigin } = materials;
  shinkongOrigin.set(record.center[0], ground, record.center[1]);
  const slabs: readonly Slab[] = record.id === shinkongSlabs.source_id ? shinkongSlabs.parts : (record.parts ?? []);
  if (slabs.length === 0) return;
  // The material depends on a slab's top alone, so a slab from 0 to 30 m is glass all the way
  // down.
  for (const { points, base, top, holes } of slabs) {
    extrudeTapered(
      group,
      points,
      ground + base,
      ground + top,
      top < STONE_BELOW_M ? shinkongBase : shinkongGlass,
      1,
      1,
      holes,
    );
  }
  const { points, top } = maxBy(slabs, (slab) => slab.top);
  const spireM = (record.height ?? top) - top;
  if (spireM > 0) {
    const [x, z] = boundsCentre(points);
    const spire = new CylinderGeometry(0.7, 1.2, spireM, 6).translate(x, ground + top + spireM / 2, z);
    // `CylinderGeometry` has an index, which `mergeByMaterial` doesn't accept, so the spire is
    // converted before it joins the stone slabs.
    addSurface(group, '', spire.toNonIndexed(), shinkongBase);
  }
  mergeByMaterial(group);
}
