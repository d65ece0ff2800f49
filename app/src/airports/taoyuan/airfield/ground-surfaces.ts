import { Group, type Material, Mesh } from 'three';
import { standGuideSegments } from '../../../aircraft/placement/taoyuan-gate-plans';
import { boundsRing, type PlanBounds, type PolygonSet, type Polyline } from '../../../core/plan';
import type { GroundLook } from '../../../scene/blocks/geometry/ground-look';
import {
  addOuterGround,
  buildPolygonGeometry,
  surfaceLayerHeights,
} from '../../../scene/blocks/geometry/surface-geometry';
import type { TaoyuanSite } from '../build-operations';
import { paletteMaterial } from '../palette';

const TERRAIN_Y = -0.05;
export const MODEL_BOUNDS: PlanBounds = [-4800, 4800, -3400, 3400];
const FIELD_COLORS = [0x7c8352, 0x9b906c, 0x778153, 0x8b8762];
const FIELD = { count: 18, columns: 9, pitch: 900, firstX: -3900, rowZ: [-2200, 2100], width: 750, depth: 650 };
const TAXIWAY_M = { width: 23, centreLine: 0.65 };
const STAND_M = { width: 23, above: 0.01, guideLine: 0.55 };

// Planned aprons of the Terminal 3 construction, used if the airport's data has no apron polygons of its own.
const PLANNED_APRONS: readonly Polyline[] = [
  [
    [-1120, -390],
    [-340, -440],
    [-325, -180],
    [-1080, -130],
  ],
  [
    [-1080, 250],
    [-300, 200],
    [-285, 440],
    [-1060, 490],
  ],
];

export function buildTerrain(
  { data, groups: { terrain }, mats, batchBox }: TaoyuanSite,
  addGroundDetail: GroundLook['addGroundDetail'],
): void {
  const ground = createFlatSurface(data.surfaceLayout?.terrain ?? [[boundsRing(MODEL_BOUNDS)]], mats.grass, TERRAIN_Y);
  ground.name = 'Airport terrain with excavated road approaches';
  terrain.add(ground);
  addOuterGround(terrain, mats.grass, MODEL_BOUNDS, TERRAIN_Y);

  // Farm fields just below the ground's mesh. They show through its holes.
  const fields = FIELD_COLORS.map((color) => addGroundDetail(paletteMaterial(color), 'earth'));
  for (let i = 0; i < FIELD.count; i++) {
    const x = FIELD.firstX + (i % FIELD.columns) * FIELD.pitch;
    const z = FIELD.rowZ[i < FIELD.columns ? 0 : 1];
    batchBox(terrain, FIELD.width, 1, FIELD.depth, fields[i % fields.length], x, -0.7, z, Math.sin(i) * 0.08);
  }
}

/** Adds the existing aprons, and above them the planned ones, which only the planned scenario shows. */
export function buildAprons(
  { data, groups: { airfield }, mats, planned: plannedObjects, polygon }: TaoyuanSite,
  plannedApronMaterial: Material,
): void {
  const plannedApronGroup = new Group();
  plannedApronGroup.name = 'T3 planned aprons';
  if (data.surfaceLayout) {
    airfield.add(createFlatSurface(data.surfaceLayout.aprons, mats.concrete, surfaceLayerHeights.apron));
    plannedApronGroup.add(
      createFlatSurface(data.surfaceLayout.plannedAprons, plannedApronMaterial, surfaceLayerHeights.plannedApron),
    );
  } else {
    for (const { points } of data.aprons) {
      if (points.length > 3) airfield.add(polygon(points, mats.concrete, 0, surfaceLayerHeights.apron));
    }
    for (const outline of PLANNED_APRONS) {
      plannedApronGroup.add(polygon(outline, plannedApronMaterial, 0, surfaceLayerHeights.plannedApron));
    }
  }
  airfield.add(plannedApronGroup);
  plannedObjects.push(plannedApronGroup);
}

export function buildTaxiways({ data, groups: { airfield }, mats, addRibbons }: TaoyuanSite): void {
  const lines = data.taxiways.map((taxiway) => taxiway.points);
  if (data.surfaceLayout) {
    airfield.add(createFlatSurface(data.surfaceLayout.taxiways, mats.taxi, surfaceLayerHeights.taxiway));
  } else {
    addRibbons(airfield, lines, mats.taxi, TAXIWAY_M.width, surfaceLayerHeights.taxiway);
  }
  addRibbons(airfield, lines, mats.yellow, TAXIWAY_M.centreLine, surfaceLayerHeights.taxiPaint);
}

export function buildStands({ data, groups: { airfield, gates }, mats, addRibbons }: TaoyuanSite): void {
  const lines = data.stands.map((stand) => stand.points);
  addRibbons(airfield, lines, mats.concrete, STAND_M.width, surfaceLayerHeights.apron + STAND_M.above);
  addRibbons(gates, standGuideSegments(data), mats.yellow, STAND_M.guideLine, surfaceLayerHeights.standPaint);
}

function createFlatSurface(polygons: PolygonSet, material: Material, height: number): Mesh {
  const mesh = new Mesh(buildPolygonGeometry(polygons, height), material);
  mesh.receiveShadow = true;
  return mesh;
}
