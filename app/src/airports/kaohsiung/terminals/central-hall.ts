import type { Group, Matrix4, Object3D } from 'three';
import { evenlySpaced, planLine, segmentsOf } from '../../../core/plan';
import type { FaceOutline } from '../../../scene/blocks/geometry/merged-shapes';
import { BOTH_SIDES } from '../../../scene/blocks/geometry/scene-objects';
import { addInstancedMesh, boxInstanceMatrix, createBeamBatch, UNIT_BOX } from '../kit/instances';
import { addBox, addSolid } from '../kit/meshes';
import { addBeamsAround, evenlySpacedAtMost, extrudeAlongZ, type Sign } from '../kit/profiles';
import type { KaohsiungMaterials } from '../materials';
import { VISUAL_ESTIMATE } from '../scene-data';
import { addAlignedBox, addFrameGroup } from './detail-frame';
import { frontageEnds, type HallDetail } from './hall-dimensions';
import { buildLandsidePhotoCorrection } from './landside-correction';
import { terminalGlass } from './materials';
import { hasCentralArchFacade } from './parts';
import type { FacadeDimensions, TerminalDetail } from './records';

// Metres. `out` is measured from the wall that carries the part.
const GLASS = { out: 0.11, thickness: 0.2 };
const LOUVER = { out: 0.27, height: 0.25, depth: 0.4 };
const FIN = { out: 0.3, width: 0.5, depth: 0.6 };
const CONNECTOR_POST = { out: 0.13, width: 0.22, depth: 0.2, spacing: 6 };
const FRIEZE = { thickness: 0.35, out: 0.19, glass: 0.08, side: 0.5, sill: 0.2, head: 0.3 };
const PROJECTION = { out: 1.95, width: 4.1, splitGap: 0.05, windowWidth: 4, windowOut: 0.12 };

/**
 * Builds the hall's glazing and its upper part. If `facadeFromPhotos` has a central arch, the upper part follows the
 * photographs; otherwise it is a plain volume with a frieze.
 */
export function buildCentralHallDetail(
  parent: Object3D,
  detail: HallDetail,
  materials: KaohsiungMaterials,
  facadeFromPhotos?: FacadeDimensions,
): Group | undefined {
  if (detail.status !== VISUAL_ESTIMATE) return undefined;
  const group = addFrameGroup(parent, 'central-hall-detail', detail.frame);
  addConnectorGlazing(group, detail, materials);
  addFrontageGlazing(group, detail, materials);
  if (hasCentralArchFacade(facadeFromPhotos)) {
    buildLandsidePhotoCorrection(group, detail, facadeFromPhotos, materials);
  } else {
    addPlainUpperVolume(group, detail, materials);
    addFrieze(group, detail, materials, facadeFromPhotos);
  }
  return group;
}

function addPlainUpperVolume(group: Object3D, detail: HallDetail, materials: KaohsiungMaterials): void {
  const { upper_u_min, upper_u_max, upper_v_min, upper_v_max, hall_height: base, upper_height: height } = detail;
  const [width, depth] = [upper_u_max - upper_u_min, upper_v_max - upper_v_min];
  const [u, y, v] = [(upper_u_min + upper_u_max) / 2, base + height / 2, (upper_v_min + upper_v_max) / 2];
  const glass = terminalGlass(materials);
  const rows = Math.floor((height - LOUVER.height) / detail.upper_louver_spacing) + 1;
  const louverHeights = Array.from(
    { length: rows },
    (_, row) => base + LOUVER.height / 2 + row * detail.upper_louver_spacing,
  );
  const louversAndFins: Matrix4[] = [];

  /** Adds glass, louvres and fins in front of the wall towards +v (`sign` 1) or −v (−1). */
  function addFrontOrRear(sign: Sign): void {
    const wallV = (distanceOut: number) => v + sign * (depth / 2 + distanceOut);
    addAlignedBox(group, `upper-glass-${sign}`, [width, height, GLASS.thickness], [u, y, wallV(GLASS.out)], glass);
    for (const louverY of louverHeights) {
      louversAndFins.push(boxInstanceMatrix(u, louverY, wallV(LOUVER.out), width, LOUVER.height, LOUVER.depth));
    }
    for (const finU of evenlySpacedAtMost(upper_u_min, upper_u_max, detail.upper_fin_spacing)) {
      louversAndFins.push(boxInstanceMatrix(finU, y, wallV(FIN.out), FIN.width, height, FIN.depth));
    }
  }

  /** Adds glass and louvres in front of the wall towards +u (`sign` 1) or −u (−1). */
  function addSide(sign: Sign): void {
    const wallU = (distanceOut: number) => u + sign * (width / 2 + distanceOut);
    addAlignedBox(group, `upper-side-glass-${sign}`, [GLASS.thickness, height, depth], [wallU(GLASS.out), y, v], glass);
    for (const louverY of louverHeights) {
      louversAndFins.push(boxInstanceMatrix(wallU(LOUVER.out), louverY, v, LOUVER.depth, LOUVER.height, depth));
    }
  }

  for (const sign of BOTH_SIDES) {
    addFrontOrRear(sign);
    addSide(sign);
  }
  addInstancedMesh(group, 'upper-louvers-and-fins', UNIT_BOX, materials.building, louversAndFins);
}

function addConnectorGlazing(group: Object3D, detail: HallDetail, materials: KaohsiungMaterials): void {
  const { u_min, u_max, v, bottom, top } = detail.connector_glazing;
  const [height, y] = [top - bottom, (top + bottom) / 2];
  const glass = terminalGlass(materials);
  addAlignedBox(
    group,
    'connector-glazing',
    [u_max - u_min, height, GLASS.thickness],
    [(u_min + u_max) / 2, y, v],
    glass,
  );
  const { out, width, depth, spacing } = CONNECTOR_POST;
  const posts = evenlySpacedAtMost(u_min, u_max, spacing).map((u) =>
    boxInstanceMatrix(u, y, v - out, width, height, depth),
  );
  addInstancedMesh(group, 'connector-frames', UNIT_BOX, materials.building, posts);
}

function addFrontageGlazing(group: Object3D, detail: HallDetail, materials: KaohsiungMaterials): void {
  const [west, east] = frontageEnds(detail, GLASS.out);
  const { length, yaw, toWorld } = planLine(west, east);
  const [u, v] = toWorld(length / 2);
  const glass = terminalGlass(materials);
  detail.frontage_glazing.forEach(({ bottom, top }, i) => {
    const name = `hall-frontage-glazing-${i}`;
    const band = addBox(group, name, [length, top - bottom, GLASS.thickness], [u, (top + bottom) / 2, v], yaw, glass);
    band.receiveShadow = false;
  });
}

function addFrieze(
  group: Object3D,
  {
    frieze_u_min: from,
    frieze_u_max: to,
    frieze_v: v,
    frieze_height: height,
    frieze_bays,
    hall_height: base,
  }: HallDetail,
  materials: KaohsiungMaterials,
  facadeFromPhotos: FacadeDimensions | undefined,
): void {
  const centre = [(from + to) / 2, base + height / 2, v] as const;
  addAlignedBox(group, 'landside-frieze-backing', [to - from, height, FRIEZE.thickness], centre, materials.building);
  const triangles = segmentsOf(evenlySpaced(from, to, frieze_bays)).map(
    ([left, right]): FaceOutline => [
      [left + FRIEZE.side, base + FRIEZE.sill],
      [right - FRIEZE.side, base + FRIEZE.sill],
      [(left + right) / 2, base + height - FRIEZE.head],
    ],
  );
  triangles.forEach((triangle, k) => {
    const pane = extrudeAlongZ(triangle, v + FRIEZE.out, FRIEZE.glass);
    addSolid(group, `landside-triangle-${k}`, pane, terminalGlass(materials)).receiveShadow = false;
  });
  if (!facadeFromPhotos || !hasTriangleOutlines(facadeFromPhotos)) return;
  const outlines = createBeamBatch(group, materials.building);
  for (const triangle of triangles) {
    const corners = triangle.map(([u, y]) => [u, y, v + facadeFromPhotos.face_offset!] as const);
    addBeamsAround(outlines, corners, facadeFromPhotos.frame_width);
  }
  outlines.finish('south-triangle-outlines');
}

function hasTriangleOutlines({ status, face, profile, frame_width, face_offset }: FacadeDimensions): boolean {
  const isTagged = status === VISUAL_ESTIMATE && face === 'S' && profile === 'landside-triangle-outlines';
  return isTagged && Number.isFinite(frame_width) && frame_width > 0 && Number.isFinite(face_offset);
}

/** Builds the narrow projections that widen the hall at both ends of its front. */
export function buildHallSideProjections(
  parent: Object3D,
  detail: TerminalDetail,
  materials: KaohsiungMaterials,
): Group {
  const group = addFrameGroup(parent, 'hall-small-side-projections', detail.frame);
  const { out, width, splitGap, windowWidth, windowOut } = PROJECTION;
  const [rear, height] = [detail.hall_split_v + splitGap, detail.hall_height];
  frontageEnds(detail).forEach(([endU, frontV], i) => {
    const sign = BOTH_SIDES[i];
    const u = endU + sign * out;
    const centre = [u, height / 2, (rear + frontV) / 2] as const;
    addAlignedBox(group, `hall-side-extension-${sign}`, [width, height, frontV - rear], centre, materials.building);
    for (const { bottom, top } of detail.frontage_glazing) {
      const size = [windowWidth, top - bottom, GLASS.thickness] as const;
      const windowCentre = [u, (top + bottom) / 2, frontV + windowOut] as const;
      addAlignedBox(group, `hall-side-front-window-${sign}`, size, windowCentre, terminalGlass(materials));
    }
  });
  return group;
}
