import { type BufferGeometry, MeshStandardMaterial, type Object3D } from 'three';
import { meanPoint, type PolygonSet, type Polyline, scaleAbout } from '../../../core/plan';
import { buildPolygonGeometry } from '../../../scene/blocks/geometry/surface-geometry';
import type { GroundHeight } from '../../../scene/contracts/scene-model';
import { addGroup, addSurface } from '../build-tools';
import { civicPavingMaterial } from './paving';
import { civicSquares } from './tables';

const plain = (color: number, roughness: number) => new MeshStandardMaterial({ color, roughness });
const LAYERS = [
  { of: 'paving', material: civicPavingMaterial, liftM: 0.13 },
  { of: 'paths', material: plain(0x9a9a90, 0.98), liftM: 0.11 },
  { of: 'gardens', material: plain(0xa9a89a, 0.95), liftM: 0.19 }, // shows as the kerb round each bed
  { of: 'beds', material: plain(0x718856, 1), liftM: 0.205 },
  { of: 'pools', material: plain(0x56777b, 0.38), liftM: 0.16 },
] as const;
const BED_SHARE = 0.96;

export function buildCivicSquares(terrain: Object3D, height: GroundHeight): void {
  for (const square of civicSquares) {
    const group = addGroup(terrain, square.name);
    const layers = { ...square, beds: square.gardens.map(([outline, ...holes]) => [bedOf(outline), ...holes]) };
    for (const { of, material, liftM } of LAYERS) {
      if (layers[of].length > 0) addSurface(group, drapePolygons(layers[of], liftM, height), material);
    }
  }
}

const bedOf = (garden: Polyline): Polyline => scaleAbout(garden, meanPoint(garden), BED_SHARE);

/** Flat facets between corners that stand on the terrain. */
export function drapePolygons(polygons: PolygonSet, liftM: number, height: GroundHeight): BufferGeometry {
  const geometry = buildPolygonGeometry(polygons, 0);
  const { position } = geometry.attributes;
  for (let i = 0; i < position.count; i++) position.setY(i, height(position.getX(i), position.getZ(i)) + liftM);
  geometry.computeVertexNormals();
  return geometry;
}
