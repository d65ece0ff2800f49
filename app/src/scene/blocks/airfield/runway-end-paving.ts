/*
 * Turns the outlines and chevron paths of `runwayEndPavingTable`, which are relative to a runway's
 * end, into meshes in the scene. Each designator in the runway's name selects a table entry and an
 * end of the runway, and the table's points are then mapped to the scene from there. An entry
 * gives one mesh for each pavement and a single merged mesh for its chevrons.
 */
import { type Material, Mesh, MeshStandardMaterial, type Object3D } from 'three';
import { distance, offsetPoint, type PlanPoint } from '../../../core/plan';
import type { SceneFeature } from '../../contracts/scene-data';
import { mergeAndDispose } from '../geometry/join-geometries';
import { buildPolygonGeometry, buildRibbonGeometry } from '../geometry/surface-geometry';
import { runwayEndPavingTable } from './runway-end-paving-table';

const CHEVRON_M = 0.9;
/**
 * The paint lies slightly above the paving, because two surfaces at the same height would flicker.
 */
const PAINT_ABOVE_M = 0.04;

// Materials are shared by all runways and never disposed.
let chevronPaint: Material | undefined;
const pavingMaterials = new Map<number, Material>();

/**
 * Adds the paved areas beyond the ends of a runway, with their yellow chevrons. Aircraft do not use these areas. Adds
 * nothing if the table has no entry for the runway.
 */
export function buildRunwayEndPaving(group: Object3D, runway: SceneFeature, height: number): void {
  const ends = runwayEndPavingTable[runway.id];
  const points = runway.points ?? [];
  if (!ends || points.length < 2) return;
  const last = points[points.length - 1];
  // The order of the name must match the order of the points: for `10/28`, designator 10 belongs
  // to the first point and 28 to the last.
  (runway.name ?? '').split('/').forEach((designator, index) => {
    const entry = ends[designator];
    if (!entry) return;
    const [end, oppositeEnd] = index === 0 ? [points[0], last] : [last, points[0]];
    const length = distance(end, oppositeEnd);
    // Unit vector that points away from the runway. For a runway from x = 0 to x = 3000 it is [-1,
    // 0] at the first end, so a table point 55 m outward lands at x = -55.
    const outwardDirection: PlanPoint = [(end[0] - oppositeEnd[0]) / length, (end[1] - oppositeEnd[1]) / length];
    const toScene = ([outward, right]: PlanPoint) => offsetPoint(end, outwardDirection, outward, right);
    const addToGroup = (mesh: Mesh, name: string) => {
      mesh.name = `RWY ${designator} ${name}`;
      mesh.receiveShadow = true;
      Object.assign(mesh.userData, endPavingUserData);
      group.add(mesh);
    };
    for (const [color, outline] of entry.pavements) {
      addToGroup(
        new Mesh(buildPolygonGeometry([[outline.map(toScene)]], height), getPavingMaterial(color)),
        'non-operational end paving',
      );
    }
    const width = entry.width ?? CHEVRON_M;
    const strokes = entry.paths.map((path) => buildRibbonGeometry(path.map(toScene), width, height + PAINT_ABOVE_M));
    chevronPaint ??= new MeshStandardMaterial({ color: 0xe4bd62, roughness: 0.86 });
    addToGroup(new Mesh(mergeAndDispose(strokes), chevronPaint), 'yellow runway-end chevrons');
  });
}

export const endPavingUserData = {
  coreAirfieldMarking: true,
  nonOperationalEndPaving: true,
  estimatedPaintDimensions: true,
} as const;

/**
 * Creates one material for each colour, on first use, so pavements of the same colour share it.
 */
function getPavingMaterial(color: number): Material {
  let material = pavingMaterials.get(color);
  if (!material) {
    material = new MeshStandardMaterial({ color, roughness: 0.98 });
    pavingMaterials.set(color, material);
  }
  return material;
}
