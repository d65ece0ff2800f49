/*
 * Divides a terminal's front into equal bays and builds two bands of glass with posts and rails,
 * then a canopy with a lip. Positions come from `createFrontageCoordinates`, which is exported so
 * that other parts can be placed along the same front. Panes and canopy are separate boxes, while
 * posts and rails are collected as matrices and drawn as one instanced mesh at the end.
 */
import type { Group, Material, Matrix4, Object3D } from 'three';
import { planLine } from '../../../core/plan';
import type { Point } from '../../../scene/blocks/geometry/merged-shapes';
import { addGroup } from '../../../scene/blocks/geometry/scene-objects';
import { addInstancedMesh, boxInstanceMatrix, UNIT_BOX } from '../kit/instances';
import { addBox } from '../kit/meshes';
import type { KaohsiungMaterials } from '../materials';
import { VISUAL_ESTIMATE } from '../scene-data';
import { domesticGlass, domesticMetal } from './materials';
import type { DomesticDetail } from './records';

// Metres. `fromWall` is the distance in front of the wall, towards the road.
const PANE = { gap: 0.55, depth: 0.1, fromWall: 0.07 };
/**
 * The frame reaches from 0.07 to 0.25 in front of the wall and the pane from 0.02 to 0.12, so the
 * frame grips the pane and stands out beyond it.
 */
const FRAME = { section: 0.18, fromWall: 0.16 };
const LIP = { height: 0.32, depth: 0.18 };

/**
 * Returns coordinates along the domestic terminal's front. A point is given by its share of the front's length, its
 * distance in front of the wall and its height.
 */
export function createFrontageCoordinates([from, to]: DomesticDetail['frontage']) {
  const { length, yaw, toWorld } = planLine(from, to);
  function pointAt(share: number, fromWall: number, height: number): Point {
    // The sign is flipped because `toWorld` counts its second argument towards the building.
    const [x, z] = toWorld(share * length, -fromWall);
    return [x, height, z];
  }
  return { length, yaw, pointAt };
}

/** Adds two bands of framed windows, and the canopy above the kerb. */
export function buildDomesticLandsideDetail(
  parent: Object3D,
  detail: DomesticDetail,
  materials: KaohsiungMaterials,
): Group | undefined {
  // Leaves before the group is made, so the parent stays unchanged.
  if (detail.status !== VISUAL_ESTIMATE || detail.profile !== 'domestic-landside-bands-canopy') return undefined;
  const group = addGroup(parent, 'domestic-landside-detail');
  const { length, yaw, pointAt } = createFrontageCoordinates(detail.frontage);
  const addPart = (name: string, size: Point, centre: Point, material: Material) =>
    addBox(group, name, size, centre, yaw, material);
  // Rounding up keeps a bay from exceeding the given spacing: a front of 100 m with a spacing of 8
  // gets 13 bays of about 7.69 m.
  const bays = Math.ceil(length / detail.bay_spacing);
  const frames: Matrix4[] = [];

  for (const [band, bottom, top] of [
    ['lower', detail.glass_bottom, detail.glass_top],
    ['clerestory', detail.clerestory_bottom, detail.clerestory_top],
  ] as const) {
    const [height, middle] = [top - bottom, (top + bottom) / 2];
    for (let i = 0; i < bays; i++) {
      const centre = pointAt((i + 0.5) / bays, PANE.fromWall, middle);
      addPart(
        `domestic-${band}-pane-${i}`,
        [length / bays - PANE.gap, height, PANE.depth],
        centre,
        domesticGlass(materials),
      );
    }
    // One post more than there are bays, so that both ends of the front have one.
    for (let i = 0; i <= bays; i++) {
      const centre = pointAt(i / bays, FRAME.fromWall, middle);
      frames.push(boxInstanceMatrix(...centre, detail.frame_width, height, FRAME.section, yaw));
    }
    for (const level of [bottom, top]) {
      frames.push(boxInstanceMatrix(...pointAt(0.5, FRAME.fromWall, level), length, FRAME.section, FRAME.section, yaw));
    }
  }

  const { canopy_projection: projection, canopy_top: top, canopy_thickness: thickness } = detail;
  const metal = domesticMetal(materials);
  // Boxes are placed by their centre: half the projection puts the back edge at the wall, and half
  // the thickness puts the top at `canopy_top`.
  addPart(
    'domestic-curb-canopy',
    [length, thickness, projection],
    pointAt(0.5, projection / 2, top - thickness / 2),
    metal,
  );
  addPart(
    'domestic-canopy-lip',
    [length, LIP.height, LIP.depth],
    pointAt(0.5, projection, top - LIP.height / 2),
    metal,
  );
  // The list cannot be empty, as each band adds two rails whatever the number of bays; the
  // non-null assertion relies on this.
  const frameMesh = addInstancedMesh(group, 'domestic-window-frames', UNIT_BOX, materials.building, frames)!;
  frameMesh.castShadow = frameMesh.receiveShadow = false;
  return group;
}
