import { type Group, type Material, MathUtils, type Object3D } from 'three';
import { edgesOf, lerpPlanPoint, type PlanPoint, signedArea } from '../../../core/plan';
import type { Point } from '../../../scene/blocks/geometry/merged-shapes';
import { addGroup } from '../../../scene/blocks/geometry/scene-objects';
import { createBeamBatch } from '../kit/instances';
import { addFlatPolygon, addSolid, quadCorners, triangleGeometry } from '../kit/meshes';
import { type KaohsiungMaterials, sharedMaterial } from '../materials';
import { DRAWN_STATUS, type KaohsiungFeature } from '../scene-data';

/** A height, and the factor by which the footprint is scaled there. */
type Level = readonly [y: number, scale: number];

const GLASS = { color: 0x365c60, roughness: 0.36, metalness: 0.22 };
const STRIP = { from: 0.35, to: 0.65, outM: 0.025 }; // `from` and `to` are shares of a facet's width
const CORNER_FRAME_M = 0.18;

/**
 * Builds the base, tapering shaft, service belt, cab and roof of the tower. Its outline at each level is the footprint,
 * scaled about its centre.
 */
export function buildControlTower(
  parent: Object3D,
  { tower_detail: tower, center, points = [] }: KaohsiungFeature,
  materials: KaohsiungMaterials,
): Group | null {
  if (tower?.profile !== 'source-anchored-faceted-tower' || tower.status !== DRAWN_STATUS) return null;
  const group = addGroup(parent, 'kaohsiung-current-tower');
  const { building, roof } = materials;
  const glass = sharedMaterial(materials, 'towerGlass', GLASS);
  const ring = signedArea(points) > 0 ? points.toReversed() : points; // so that the facets face outward
  const facets = edgesOf(ring);

  function pointAt([x, z]: PlanPoint, [y, scale]: Level, outwardM = 0): Point {
    const [fromCentreX, fromCentreZ] = [x - center[0], z - center[1]];
    const factor = scale + outwardM / Math.hypot(fromCentreX, fromCentreZ);
    return [center[0] + fromCentreX * factor, y, center[1] + fromCentreZ * factor];
  }
  const facetCorners = (a: PlanPoint, b: PlanPoint, low: Level, high: Level, outwardM = 0) =>
    quadCorners(
      pointAt(a, low, outwardM),
      pointAt(b, low, outwardM),
      pointAt(b, high, outwardM),
      pointAt(a, high, outwardM),
    );
  const addBand = (name: string, low: Level, high: Level, material: Material) =>
    addSolid(group, name, triangleGeometry(facets.flatMap(([a, b]) => facetCorners(a, b, low, high))), material);
  function addCap(name: string, level: Level): void {
    const outline = ring.map((corner) => pointAt(corner, level)).map(([x, , z]): PlanPoint => [x, z]);
    const [y] = level;
    addFlatPolygon(group, name, outline, y, roof);
  }
  const shaftLevel = (y: number): Level => [
    y,
    MathUtils.mapLinear(y, tower.base_top, tower.shaft_top, tower.shaft_bottom_scale, tower.shaft_top_scale),
  ];

  addBand('tower-base', [0, 1], [tower.base_top, 1], building);
  addCap('tower-base-top', [tower.base_top, 1]);
  addBand('tower-shaft', shaftLevel(tower.base_top), shaftLevel(tower.shaft_top), building);
  for (const [a, b] of facets) {
    const [low, high] = [shaftLevel(tower.strip_bottom), shaftLevel(tower.strip_top)];
    const corners = facetCorners(lerpPlanPoint(a, b, STRIP.from), lerpPlanPoint(a, b, STRIP.to), low, high, STRIP.outM);
    addSolid(group, 'tower-shaft-strip', triangleGeometry(corners), glass);
  }

  const beltTop: Level = [tower.cabin_bottom, tower.service_scale];
  addBand('tower-service-belt', [tower.shaft_top, tower.service_scale], beltTop, roof);
  addCap('tower-service-top', beltTop);

  const cabFloor: Level = [tower.cabin_bottom, tower.cabin_bottom_scale];
  const cabCeiling: Level = [tower.cabin_top, tower.cabin_top_scale];
  addBand('tower-observation-glass', cabFloor, cabCeiling, glass);
  const frames = createBeamBatch(group, building);
  for (const corner of ring) frames.beam(pointAt(corner, cabFloor), pointAt(corner, cabCeiling), CORNER_FRAME_M);
  frames.finish('tower-corner-frames');

  const roofTop: Level = [tower.roof_top, tower.roof_scale];
  addBand('tower-roof-edge', [tower.cabin_top, tower.roof_scale], roofTop, roof);
  addCap('tower-roof', roofTop);
  return group;
}
