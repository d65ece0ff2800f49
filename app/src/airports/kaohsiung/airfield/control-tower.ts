/*
 * Models a faceted control tower by stacking scaled copies of one footprint. Each part is
 * described by a lower and an upper `Level`, `pointAt` turns footprint corners into scene points
 * at those levels, and the walls between them become one mesh per band. Bands are open above and
 * below, so flat polygons close the base, the service floor and the roof. All parts share the same
 * ring of corners, whose direction must be settled before any facet is made.
 */
import { type Group, type Material, MathUtils, type Object3D } from 'three';
import { edgesOf, lerpPlanPoint, type PlanPoint, signedArea } from '../../../core/plan';
import type { Point } from '../../../scene/blocks/geometry/merged-shapes';
import { addGroup } from '../../../scene/blocks/geometry/scene-objects';
import { createBeamBatch } from '../kit/instances';
import { addFlatPolygon, addSolid, quadCorners, triangleGeometry } from '../kit/meshes';
import { type KaohsiungMaterials, sharedMaterial } from '../materials';
import { type KaohsiungFeature, VISUAL_ESTIMATE } from '../scene-data';

/** The outline of the tower at the height `y` is the footprint, scaled by `scale` about its centre. */
type Level = { y: number; scale: number };

const GLASS = { color: 0x365c60, roughness: 0.36, metalness: 0.22 };
/**
 * The strip covers the middle 30% of a facet: on one 4 m wide, it runs from 1.4 to 2.6 m. The
 * small offset keeps it from coinciding with the shaft's wall and flickering.
 */
const STRIP = { from: 0.35, to: 0.65, outM: 0.025 }; // `from` and `to` are shares of a facet's width
const CORNER_FRAME_M = 0.18;

/** Builds the tower's base, its tapering shaft, the service floor below the cab, the cab and the roof. */
export function buildControlTower(
  parent: Object3D,
  { tower_detail: tower, center, points = [] }: KaohsiungFeature,
  materials: KaohsiungMaterials,
): Group | null {
  // This check comes before the group is created, so a feature without a matching tower leaves the
  // parent unchanged.
  if (tower?.profile !== 'source-anchored-faceted-tower' || tower.status !== VISUAL_ESTIMATE) return null;
  const group = addGroup(parent, 'kaohsiung-current-tower');
  const { building, roof } = materials;
  const glass = sharedMaterial(materials, 'towerGlass', GLASS);
  const ring = signedArea(points) > 0 ? points.toReversed() : points; // so that the facets face outward
  const facets = edgesOf(ring);

  function pointAt([x, z]: PlanPoint, { y, scale }: Level, outwardM = 0): Point {
    const [fromCentreX, fromCentreZ] = [x - center[0], z - center[1]];
    // Dividing by the distance turns metres into a share of it. For a corner 5 m from the centre,
    // a scale of 0.8 and 0.025 m outward give 0.805, which is 4.025 m. A point exactly at the
    // centre would give NaN, even without an offset.
    const factor = scale + outwardM / Math.hypot(fromCentreX, fromCentreZ);
    return [center[0] + fromCentreX * factor, y, center[1] + fromCentreZ * factor];
  }
  // The corners go along the lower edge and back along the upper one. Together with the direction
  // of `ring`, this order decides which side of the wall is the front.
  const facetCorners = (a: PlanPoint, b: PlanPoint, low: Level, high: Level, outwardM = 0) =>
    quadCorners(
      pointAt(a, low, outwardM),
      pointAt(b, low, outwardM),
      pointAt(b, high, outwardM),
      pointAt(a, high, outwardM),
    );
  const addBand = (name: string, low: Level, high: Level, material: Material) =>
    addSolid(group, name, triangleGeometry(facets.flatMap(([a, b]) => facetCorners(a, b, low, high))), material);
  function addFlatTop(name: string, level: Level): void {
    const outline = ring.map((corner) => pointAt(corner, level)).map(([x, , z]): PlanPoint => [x, z]);
    addFlatPolygon(group, name, outline, level.y, roof);
  }
  // The scale changes linearly with height, so strips that start and end partway up follow the
  // shaft's slope. If it went from 1 at 4 m to 0.8 at 24 m, it would be 0.9 at 14 m.
  const shaftLevel = (y: number): Level => ({
    y,
    scale: MathUtils.mapLinear(y, tower.base_top, tower.shaft_top, tower.shaft_bottom_scale, tower.shaft_top_scale),
  });

  const baseTop: Level = { y: tower.base_top, scale: 1 };
  addBand('tower-base', { y: 0, scale: 1 }, baseTop, building);
  addFlatTop('tower-base-top', baseTop);
  addBand('tower-shaft', shaftLevel(tower.base_top), shaftLevel(tower.shaft_top), building);
  for (const [a, b] of facets) {
    const [low, high] = [shaftLevel(tower.strip_bottom), shaftLevel(tower.strip_top)];
    const corners = facetCorners(lerpPlanPoint(a, b, STRIP.from), lerpPlanPoint(a, b, STRIP.to), low, high, STRIP.outM);
    addSolid(group, 'tower-shaft-strip', triangleGeometry(corners), glass);
  }

  // Using one scale for both levels makes the belt's walls vertical, unlike those of the shaft.
  const serviceFloorTop: Level = { y: tower.cabin_bottom, scale: tower.service_scale };
  addBand('tower-service-belt', { y: tower.shaft_top, scale: tower.service_scale }, serviceFloorTop, roof);
  addFlatTop('tower-service-top', serviceFloorTop);

  // The cab starts at the height of the service floor's top but has its own scale, and its glass
  // leans if the scales of floor and ceiling differ.
  const cabFloor: Level = { y: tower.cabin_bottom, scale: tower.cabin_bottom_scale };
  const cabCeiling: Level = { y: tower.cabin_top, scale: tower.cabin_top_scale };
  addBand('tower-observation-glass', cabFloor, cabCeiling, glass);
  const frames = createBeamBatch(group, building);
  // The beams use the same two levels as the glass, so they follow its edges however it leans.
  for (const corner of ring) frames.beam(pointAt(corner, cabFloor), pointAt(corner, cabCeiling), CORNER_FRAME_M);
  frames.finish('tower-corner-frames');

  const roofTop: Level = { y: tower.roof_top, scale: tower.roof_scale };
  addBand('tower-roof-edge', { y: tower.cabin_top, scale: tower.roof_scale }, roofTop, roof);
  addFlatTop('tower-roof', roofTop);
  return group;
}
