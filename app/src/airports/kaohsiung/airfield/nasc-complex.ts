import { type Group, MathUtils, type Object3D } from 'three';
import { clipToXRange, type PlanLine, type Polyline, planLine } from '../../../core/plan';
import type { Point } from '../../../scene/blocks/geometry/merged-shapes';
import { addGroup } from '../../../scene/blocks/geometry/scene-objects';
import { addInstancedMesh, boxInstanceMatrix, UNIT_BOX } from '../kit/instances';
import { addBox, extrudeFootprint } from '../kit/meshes';
import { type KaohsiungMaterials, sharedMaterial } from '../materials';
import type { KaohsiungFeature } from '../scene-data';

/**
 * Estimated dimensions of the base of the National Airborne Service Corps (NASC). Its warehouse, hangar and office
 * building stand in a row. The ends are metres along the side that faces the apron, all others are heights.
 */
const nascComplexSpec = Object.freeze({
  featureId: 'FACILITY-1004866372',
  way: 1004866372,
  warehouseEnd: 35,
  hangarEnd: 95,
  warehouseLow: 5,
  warehouseHigh: 10.7,
  hangarTop: 12,
  officeLow: 18,
  officeTop: 21,
  doorBottom: 0.3,
  doorTop: 9.2,
});

export type NascSection = {
  /** "duty" is the office building. */
  name: 'warehouse' | 'hangar' | 'duty';
  /** The outline in coordinates of `frame`: along and across the side that faces the apron. */
  points: Polyline;
  heightAt(along: number): number;
  frame: PlanLine;
};

const CORNERS = 6;
const MATERIALS = {
  nascRed: { color: 0xb94d44, roughness: 0.84 },
  nascGreenRoof: { color: 0x78866a, roughness: 0.95 },
  nascGlass: { color: 0x45616a, roughness: 0.46 },
};
const DOOR_Y = (nascComplexSpec.doorBottom + nascComplexSpec.doorTop) / 2;
const DOOR_HEIGHT_M = nascComplexSpec.doorTop - nascComplexSpec.doorBottom;
const SEAMS = { count: 9, fromM: 36.4, spacingM: 5.72, across: -0.08, size: [0.07, DOOR_HEIGHT_M, 0.22] as Point };

/** A box on the apron side. Its centre is given as [along, height, across]. */
type ApronSideBox = readonly [name: string, centre: Point, size: Point, material: keyof typeof MATERIALS];
const APRON_SIDE: readonly ApronSideBox[] = [
  ['nasc-apron-sliding-door-band', [65, DOOR_Y, -0.08], [57.2, DOOR_HEIGHT_M, 0.16], 'nascGlass'],
  ['nasc-red-apron-header', [65, 10.5, -0.1], [60, 2.5, 0.3], 'nascRed'],
  ...[35.6, 94.4].map(
    (along): ApronSideBox => ['nasc-red-door-jamb', [along, 5.2, -0.12], [1.2, 10.4, 0.35], 'nascRed'],
  ),
  ...[3, 6.5, 10, 13.5].map(
    (y): ApronSideBox => ['nasc-duty-apron-window-band', [108.2, y, -0.08], [22.5, 1.5, 0.18], 'nascGlass'],
  ),
];

/** Returns the coordinate system whose first axis is the footprint's first edge, which faces the apron. */
function nascBaseFrame({ points: outline = [] }: KaohsiungFeature): PlanLine {
  const [apronSideStart, apronSideEnd] = outline;
  return planLine(apronSideStart, apronSideEnd);
}

/** Divides the base into its three buildings. */
function splitNascSections(feature: KaohsiungFeature): NascSection[] {
  const { warehouseEnd, hangarEnd, warehouseLow, warehouseHigh, hangarTop, officeLow, officeTop } = nascComplexSpec;
  const frame = nascBaseFrame(feature);
  const outline = feature.points!.map(frame.toLocal);
  const distancesAlong = outline.map(([along]) => along);
  const [start, end] = [Math.min(...distancesAlong), Math.max(...distancesAlong)];
  const sections = [
    { name: 'warehouse', from: start, to: warehouseEnd, roof: { startHeight: warehouseLow, endHeight: warehouseHigh } },
    { name: 'hangar', from: warehouseEnd, to: hangarEnd, roof: { startHeight: hangarTop, endHeight: hangarTop } },
    { name: 'duty', from: hangarEnd, to: end, roof: { startHeight: officeLow, endHeight: officeTop } },
  ] as const;
  return sections.map(({ name, from, to, roof }) => ({
    name,
    points: clipToXRange(outline, from, to),
    heightAt(along) {
      const share = MathUtils.clamp((along - from) / (to - from), 0, 1);
      return MathUtils.lerp(roof.startHeight, roof.endHeight, share);
    },
    frame,
  }));
}

/**
 * Builds the base of the National Airborne Service Corps. Returns null unless the feature has exactly the outline that
 * the model was made for.
 */
export function buildNascComplex(
  parent: Object3D,
  feature: KaohsiungFeature,
  materials: KaohsiungMaterials,
): Group | null {
  const { featureId, way: osmWay, hangarTop } = nascComplexSpec;
  const { id, source, points, height } = feature;
  const isModelledBase = id === featureId && source?.way === osmWay;
  const hasModelledShape = points?.length === CORNERS && height === hangarTop;
  if (!isModelledBase || !hasModelledShape) return null;
  const group = addGroup(parent, 'nasc-source-matched-complex');
  const getMaterial = (key: keyof typeof MATERIALS) => sharedMaterial(materials, key, MATERIALS[key]);
  const { toWorld, toLocal, yaw } = nascBaseFrame(feature);

  for (const { name, points: outline, heightAt } of splitNascSections(feature)) {
    const roof = name === 'warehouse' ? getMaterial('nascGreenRoof') : materials.roof;
    const footprint = outline.map((corner) => toWorld(...corner));
    const building = extrudeFootprint(footprint, 1, 0, [roof, materials.building]);
    const vertices = building.geometry.getAttribute('position');
    for (let i = 0; i < vertices.count; i++) {
      const [along] = toLocal([vertices.getX(i), vertices.getZ(i)]);
      const isOnRoof = vertices.getY(i) > 0;
      if (isOnRoof) vertices.setY(i, heightAt(along));
    }
    building.geometry.computeVertexNormals();
    building.name = `nasc-${name}-closed-volume`;
    building.userData.section = name;
    group.add(building);
  }

  const toScene = ([along, y, across]: Point): Point => {
    const [x, z] = toWorld(along, across);
    return [x, y, z];
  };
  for (const [name, centre, size, material] of APRON_SIDE) {
    addBox(group, name, size, toScene(centre), yaw, getMaterial(material));
  }
  const seams = Array.from({ length: SEAMS.count }, (_, k) =>
    boxInstanceMatrix(...toScene([SEAMS.fromM + SEAMS.spacingM * (k + 1), DOOR_Y, SEAMS.across]), ...SEAMS.size, yaw),
  );
  addInstancedMesh(group, 'nasc-estimated-sliding-panel-seams', UNIT_BOX, materials.building, seams);
  return group;
}
