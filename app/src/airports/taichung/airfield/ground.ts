/*
 * Builds the flat surfaces of the airfield and its small marker discs, and adds them to the site's
 * groups. Grass lies below height zero, with aprons, runway, control points and stand markers
 * stacked above it in that order. The surfaces are separate meshes in shared site materials, while
 * a set of discs is a single instanced mesh.
 */
import { CircleGeometry, type Group, InstancedMesh, type Material, Matrix4, Mesh } from 'three';
import { boundsRing, type PlanBounds, type PlanPoint } from '../../../core/plan';
import { buildRunwayEndPaving } from '../../../scene/blocks/airfield/runway-end-paving';
import { addSurface } from '../../../scene/blocks/geometry/scene-objects';
import { buildPolygonGeometry, buildRibbonGeometry } from '../../../scene/blocks/geometry/surface-geometry';
import type { ApronArea, SceneFeature } from '../../../scene/contracts/scene-data';
import { GROUND_BELOW_M, type TaichungSite } from '../site';

export const PREVIEW_GROUND = 'Taichung preview ground';

/**
 * The heights differ by a few centimetres so that overlapping layers do not flicker. Keep their
 * order when changing one: apron 0.01, runway 0.035, control points 0.065, stands 0.08.
 */
const APRON_Y = 0.01;
const RUNWAY_Y = 0.035;
const STAND_MARKER = { radius: 3, sides: 12, y: 0.08, name: 'AIP stand reference points (not aircraft footprints)' };
const CONTROL_POINT = { radius: 1.5, sides: 8, y: 0.065, name: 'Unconnected AIP taxiway control points' };

/** Returns level grass over a rectangle, with openings where roads lead below the ground. */
export function buildLevelGround(
  { materials, terminalAppearance }: TaichungSite,
  bounds: PlanBounds,
  name: string,
): Mesh {
  const holes = terminalAppearance?.groundHoles ?? [];
  // The first ring is the outline and the rings after it are openings. Without a terminal
  // appearance the rectangle stays whole.
  const ground = new Mesh(buildPolygonGeometry([[boundsRing(bounds), ...holes]], -GROUND_BELOW_M), materials.grass);
  ground.name = name;
  ground.receiveShadow = true;
  return ground;
}

/** Adds simple ground, which stays only if there is no surroundings file. */
export function addPreviewGround(site: TaichungSite, bounds: PlanBounds): void {
  site.groups.terrain.add(buildLevelGround(site, bounds, PREVIEW_GROUND));
}

export function addAprons({ groups, materials }: TaichungSite, aprons: readonly ApronArea[]): void {
  const addAreas = (name: string, areas: readonly ApronArea[], material: Material) => {
    // An empty group adds no mesh.
    if (!areas.length) return;
    // Wraps an area's points as a polygon with one ring, hence without holes.
    const outlines = areas.map(({ points }) => [points]);
    addSurface(groups.airfield, name, buildPolygonGeometry(outlines, APRON_Y), material);
  };
  const amongTaxiways = aprons.filter((area) => area.amongTaxiways);
  addAreas(
    'Aprons',
    aprons.filter((area) => !area.amongTaxiways),
    materials.concrete,
  );
  addAreas('Pavement among taxiways', amongTaxiways, materials.taxi);
}

export function addRunway(group: Group, runway: SceneFeature, asphalt: Material): void {
  // The surface and the paving at the runway's ends get the same height, so they lie flush.
  addSurface(group, '', buildRibbonGeometry(runway.points ?? [], runway.width ?? 0, RUNWAY_Y), asphalt);
  buildRunwayEndPaving(group, runway, RUNWAY_Y);
}

export function addStandMarkers({ groups, materials }: TaichungSite, features: readonly SceneFeature[]): void {
  const stands = features.filter(({ kind }) => kind === 'stand');
  groups.gates.add(buildDiscs(stands, STAND_MARKER, materials.marker));
}

export function addControlPoints({ groups, materials }: TaichungSite, points: readonly { center: PlanPoint }[]): void {
  groups.airfield.add(buildDiscs(points, CONTROL_POINT, materials.marker));
}

function buildDiscs(
  points: readonly { center: PlanPoint }[],
  { radius, sides, y, name }: typeof STAND_MARKER,
  material: Material,
): InstancedMesh {
  // A circle geometry stands upright, facing +z; the quarter turn about x lays it flat, facing up.
  const discs = new InstancedMesh(new CircleGeometry(radius, sides).rotateX(-Math.PI / 2), material, points.length);
  const matrix = new Matrix4();
  points.forEach(({ center: [x, z] }, i) => {
    // One matrix serves for the whole loop, because `makeTranslation` overwrites it and
    // `setMatrixAt` copies its numbers.
    discs.setMatrixAt(i, matrix.makeTranslation(x, y, z));
  });
  discs.name = name;
  discs.receiveShadow = true;
  return discs;
}
