import { type Group, type Material, MathUtils, type Object3D } from 'three';
import { edgesOf, lerpPlanPoint, type PlanPoint, signedArea } from '../../../core/plan';
import type { Point } from '../../../scene/blocks/geometry/merged-shapes';
import { createBeamBatch } from '../kit/instances';
import { addFlatRing, addGroup, addSolid, quadCorners, triangleGeometry } from '../kit/meshes';
import { type KaohsiungMaterials, sharedMaterial } from '../materials';
import { type KaohsiungFeature, VISUAL_ESTIMATE } from '../scene-data';

/** A height, and the factor on the footprint there. */
type Level = readonly [y: number, scale: number];

const GLASS = { color: 0x365c60, roughness: 0.36, metalness: 0.22 };
const STRIP = { from: 0.35, to: 0.65, proudM: 0.025 }; // shares of a facet's width
const CORNER_FRAME_M = 0.18;

/** Base, tapering shaft, service belt, cab and roof: each level is the footprint, scaled about its centre. */
export function buildControlTower(
  parent: Object3D,
  { tower_detail: tower, center, points = [] }: KaohsiungFeature,
  materials: KaohsiungMaterials,
): Group | null {
  if (tower?.profile !== 'source-anchored-faceted-tower' || tower.status !== VISUAL_ESTIMATE) return null;
  const group = addGroup(parent, 'kaohsiung-current-tower');
  const { building, roof } = materials;
  const glass = sharedMaterial(materials, 'towerGlass', GLASS);
  const ring = signedArea(points) > 0 ? points.toReversed() : points; // so that the facets face outward
  const facets = edgesOf(ring);

  function at([x, z]: PlanPoint, [y, scale]: Level, proud = 0): Point {
    const [dx, dz] = [x - center[0], z - center[1]];
    const reach = scale + (proud && proud / Math.hypot(dx, dz));
    return [center[0] + dx * reach, y, center[1] + dz * reach];
  }
  const facet = (a: PlanPoint, b: PlanPoint, low: Level, high: Level, proud = 0) =>
    quadCorners(at(a, low, proud), at(b, low, proud), at(b, high, proud), at(a, high, proud));
  const band = (name: string, low: Level, high: Level, material: Material) =>
    addSolid(group, name, triangleGeometry(facets.flatMap(([a, b]) => facet(a, b, low, high))), material);
  function cap(name: string, level: Level): void {
    const outline = ring.map((corner) => at(corner, level)).map(([x, , z]): PlanPoint => [x, z]);
    addFlatRing(group, name, outline, level[0], roof);
  }
  const onShaft = (y: number): Level => [
    y,
    MathUtils.mapLinear(y, tower.base_top, tower.shaft_top, tower.shaft_bottom_scale, tower.shaft_top_scale),
  ];

  band('tower-base', [0, 1], [tower.base_top, 1], building);
  cap('tower-base-top', [tower.base_top, 1]);
  band('tower-shaft', onShaft(tower.base_top), onShaft(tower.shaft_top), building);
  for (const [a, b] of facets) {
    const [low, high] = [onShaft(tower.strip_bottom), onShaft(tower.strip_top)];
    const corners = facet(lerpPlanPoint(a, b, STRIP.from), lerpPlanPoint(a, b, STRIP.to), low, high, STRIP.proudM);
    addSolid(group, 'tower-shaft-strip', triangleGeometry(corners), glass);
  }

  const beltTop: Level = [tower.cabin_bottom, tower.service_scale];
  band('tower-service-belt', [tower.shaft_top, tower.service_scale], beltTop, roof);
  cap('tower-service-top', beltTop);

  const cabFloor: Level = [tower.cabin_bottom, tower.cabin_bottom_scale];
  const cabCeiling: Level = [tower.cabin_top, tower.cabin_top_scale];
  band('tower-observation-glass', cabFloor, cabCeiling, glass);
  const frames = createBeamBatch(group, building);
  for (const corner of ring) frames.beam(at(corner, cabFloor), at(corner, cabCeiling), CORNER_FRAME_M);
  frames.finish('tower-corner-frames');

  const roofTop: Level = [tower.roof_top, tower.roof_scale];
  band('tower-roof-edge', [tower.cabin_top, tower.roof_scale], roofTop, roof);
  cap('tower-roof', roofTop);
  return group;
}
