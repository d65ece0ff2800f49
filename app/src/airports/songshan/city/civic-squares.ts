/*
 * Lays the mapped areas of each civic square over the terrain as thin stacked surfaces.
 * `buildCivicSquares` gives each square its own group and adds one mesh per layer that has
 * polygons. `drapePolygons` shapes that mesh, and the layer's lift decides what covers what.
 */
import { type BufferGeometry, MeshStandardMaterial, type Object3D } from 'three';
import { meanPoint, type PolygonSet, type Polyline, scaleAbout } from '../../../core/plan';
import { addGroup, addSurface } from '../../../scene/blocks/geometry/scene-objects';
import { buildPolygonGeometry } from '../../../scene/blocks/geometry/surface-geometry';
import type { GroundHeight } from '../../../scene/contracts/scene-model';
import { civicPavingMaterial } from './paving';
import { civicSquares } from './tables';

const createMaterial = (color: number, roughness: number) => new MeshStandardMaterial({ color, roughness });
/**
 * `liftM` alone sets the stacking, not the order of this list: paths 0.11, paving 0.13, pools
 * 0.16, gardens 0.19, beds 0.205. Equal lifts would make overlapping layers flicker.
 */
const LAYERS = [
  { part: 'paving', material: civicPavingMaterial, liftM: 0.13 },
  { part: 'paths', material: createMaterial(0x9a9a90, 0.98), liftM: 0.11 },
  // The gardens lie under the slightly smaller planting beds, so that their edge shows as the kerb of the beds.
  { part: 'gardens', material: createMaterial(0xa9a89a, 0.95), liftM: 0.19 },
  { part: 'beds', material: createMaterial(0x718856, 1), liftM: 0.205 },
  { part: 'pools', material: createMaterial(0x56777b, 0.38), liftM: 0.16 },
] as const;
const BED_SHARE = 0.96;

export function buildCivicSquares(terrain: Object3D, heightAt: GroundHeight): void {
  for (const square of civicSquares) {
    const group = addGroup(terrain, square.name);
    const layers = { ...square, beds: square.gardens.map(([outline, ...holes]) => [shrinkToBed(outline), ...holes]) };
    for (const { part, material, liftM } of LAYERS) {
      if (layers[part].length > 0) addSurface(group, '', drapePolygons(layers[part], liftM, heightAt), material);
    }
  }
}

/**
 * Shrinks towards the mean of the corners, so the kerb is wider at distant corners: 10 m away a
 * corner moves 0.4 m, 50 m away 2 m.
 */
const shrinkToBed = (garden: Polyline): Polyline => scaleAbout(garden, meanPoint(garden), BED_SHARE);

/** Builds polygons whose corners lie `liftM` above the terrain. */
export function drapePolygons(polygons: PolygonSet, liftM: number, heightAt: GroundHeight): BufferGeometry {
  const geometry = buildPolygonGeometry(polygons, 0);
  const { position } = geometry.attributes;
  for (let i = 0; i < position.count; i++) position.setY(i, heightAt(position.getX(i), position.getZ(i)) + liftM);
  // The polygon was built flat, so its normals must be recomputed after the corners have moved.
  geometry.computeVertexNormals();
  return geometry;
}
