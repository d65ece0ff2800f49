/*
 * Builds the glazed outside of the hall from plan dimensions, with u used as x, v as z and height
 * as y inside a group that carries the detail's frame. The connector and frontage glass are added
 * in either case; the upper part then takes one of two paths, chosen by the facade record. Parts
 * are laid out in thin layers in front of a wall, so the offsets in the constants must be changed
 * together. Repeated bars are first gathered as matrices or beams and turned into a mesh once the
 * loops have ended.
 */
import type { Group, Matrix4, Object3D } from 'three';
import { evenlySpaced, planLine, segmentsOf } from '../../../core/plan';
import type { FaceOutline } from '../../../scene/blocks/geometry/merged-shapes';
import { BOTH_SIDES } from '../../../scene/blocks/geometry/scene-objects';
import { addInstancedMesh, boxInstanceMatrix, createBeamBatch, UNIT_BOX } from '../kit/instances';
import { addBox, addSolid } from '../kit/meshes';
import { addBeamsAround, evenlySpacedWithMaxGap, extrudeAlongZ, type Sign } from '../kit/profiles';
import type { KaohsiungMaterials } from '../materials';
import { VISUAL_ESTIMATE } from '../scene-data';
import { addAlignedBox, addFrameGroup } from './detail-frame';
import { frontageEnds, type HallDetail } from './hall-dimensions';
import { buildLandsidePhotoCorrection } from './landside-correction';
import { terminalGlass } from './materials';
import { hasCentralArchFacade } from './parts';
import type { FacadeDimensions, TerminalDetail } from './records';

// Metres. `fromWall` is the distance of a part's centre from the wall that carries it.
const GLASS = { fromWall: 0.11, thickness: 0.2 };
/**
 * Reaches from 0.07 to 0.47 m off the wall, while the glass ends at 0.21 m, so a louvre is sunk
 * into the pane and still stands 0.26 m proud of it.
 */
const LOUVER = { fromWall: 0.27, height: 0.25, depth: 0.4 };
/**
 * Reaches from the wall itself to 0.6 m, which is 0.13 m further out than the louvres, so the fins
 * visibly cross in front of them.
 */
const FIN = { fromWall: 0.3, width: 0.5, depth: 0.6 };
const CONNECTOR_POST = { fromWall: 0.13, width: 0.22, depth: 0.2, spacing: 6 };
/**
 * The backing is centred on the wall line and ends 0.175 m in front of it. The panes start at 0.19
 * m, which leaves 0.015 m between the two surfaces and keeps them from flickering.
 */
const FRIEZE = { thickness: 0.35, glassFromWall: 0.19, glassThickness: 0.08, side: 0.5, sill: 0.2, head: 0.3 };
/**
 * Centred 1.95 m beyond the hall's end and 4.1 m wide, a projection overlaps the hall by 0.1 m and
 * reaches 4 m out, so no slit opens between them.
 */
const SIDE_PROJECTION = { fromWall: 1.95, width: 4.1, rearGap: 0.05, windowWidth: 4, windowFromFront: 0.12 };

/**
 * Builds the hall's glazing and its upper part. If `facade` describes a central arch, the upper part is built in
 * detail, after photographs of the hall; otherwise it is a plain volume with a frieze.
 */
export function buildCentralHallDetail(
  parent: Object3D,
  detail: HallDetail,
  materials: KaohsiungMaterials,
  facade?: FacadeDimensions,
): Group | undefined {
  // Returns before the group is created, so a detail with another status leaves `parent`
  // unchanged.
  if (detail.status !== VISUAL_ESTIMATE) return undefined;
  const group = addFrameGroup(parent, 'central-hall-detail', detail.frame);
  addConnectorGlazing(group, detail, materials);
  addFrontageGlazing(group, detail, materials);
  if (hasCentralArchFacade(facade)) {
    buildLandsidePhotoCorrection(group, detail, facade, materials);
  } else {
    // A facade that is not a central arch still reaches `addFrieze`, which may draw triangle
    // outlines from it.
    addPlainUpperVolume(group, detail, materials);
    addFrieze(group, detail, materials, facade);
  }
  return group;
}

function addPlainUpperVolume(group: Object3D, detail: HallDetail, materials: KaohsiungMaterials): void {
  const { upper_u_min, upper_u_max, upper_v_min, upper_v_max, hall_height: base, upper_height: height } = detail;
  const [width, depth] = [upper_u_max - upper_u_min, upper_v_max - upper_v_min];
  const [x, y, z] = [(upper_u_min + upper_u_max) / 2, base + height / 2, (upper_v_min + upper_v_max) / 2];
  const glass = terminalGlass(materials);
  // Counts the louvres that fit below the top edge. With a height of 10 and a spacing of 1.5,
  // floor(9.75 / 1.5) + 1 gives 7 rows, and the highest louvre ends at 9.25. The spacing must be
  // greater than zero.
  const rows = Math.floor((height - LOUVER.height) / detail.upper_louver_spacing) + 1;
  const louverHeights = Array.from(
    { length: rows },
    (_, row) => base + LOUVER.height / 2 + row * detail.upper_louver_spacing,
  );
  const louversAndFins: Matrix4[] = [];

  /** Adds glass, louvres and fins in front of the wall towards +z (`sign` 1) or −z (−1). */
  function addFrontOrRearWall(sign: Sign): void {
    const zOutside = (fromWall: number) => z + sign * (depth / 2 + fromWall);
    addAlignedBox(
      group,
      `upper-glass-${sign}`,
      [width, height, GLASS.thickness],
      [x, y, zOutside(GLASS.fromWall)],
      glass,
    );
    for (const louverY of louverHeights) {
      louversAndFins.push(boxInstanceMatrix(x, louverY, zOutside(LOUVER.fromWall), width, LOUVER.height, LOUVER.depth));
    }
    for (const finX of evenlySpacedWithMaxGap(upper_u_min, upper_u_max, detail.upper_fin_spacing)) {
      louversAndFins.push(boxInstanceMatrix(finX, y, zOutside(FIN.fromWall), FIN.width, height, FIN.depth));
    }
  }

  /** Adds glass and louvres in front of the wall towards +x (`sign` 1) or −x (−1). */
  function addSideWall(sign: Sign): void {
    const xOutside = (fromWall: number) => x + sign * (width / 2 + fromWall);
    addAlignedBox(
      group,
      `upper-side-glass-${sign}`,
      [GLASS.thickness, height, depth],
      [xOutside(GLASS.fromWall), y, z],
      glass,
    );
    for (const louverY of louverHeights) {
      // Depth and length swap places compared with the front wall, because these louvres run along
      // z.
      louversAndFins.push(boxInstanceMatrix(xOutside(LOUVER.fromWall), louverY, z, LOUVER.depth, LOUVER.height, depth));
    }
  }

  for (const sign of BOTH_SIDES) {
    addFrontOrRearWall(sign);
    addSideWall(sign);
  }
  // Comes after both walls of each sign have pushed their matrices, so one instanced mesh holds
  // the bars of the four walls.
  addInstancedMesh(group, 'upper-louvers-and-fins', UNIT_BOX, materials.building, louversAndFins);
}

function addConnectorGlazing(group: Object3D, detail: HallDetail, materials: KaohsiungMaterials): void {
  const { u_min, u_max, v: z, bottom, top } = detail.connector_glazing;
  const [height, y] = [top - bottom, (top + bottom) / 2];
  const glass = terminalGlass(materials);
  addAlignedBox(
    group,
    'connector-glazing',
    [u_max - u_min, height, GLASS.thickness],
    [(u_min + u_max) / 2, y, z],
    glass,
  );
  const { fromWall, width, depth, spacing } = CONNECTOR_POST;
  // The posts sit on the −z side of the glass. They span 0.03 to 0.23 m from its centre plane, so
  // they overlap the pane and stand 0.13 m out of it.
  const posts = evenlySpacedWithMaxGap(u_min, u_max, spacing).map((x) =>
    boxInstanceMatrix(x, y, z - fromWall, width, height, depth),
  );
  addInstancedMesh(group, 'connector-frames', UNIT_BOX, materials.building, posts);
}

function addFrontageGlazing(group: Object3D, detail: HallDetail, materials: KaohsiungMaterials): void {
  // The two ends may differ in z, so the bands are turned by the yaw of the line between them
  // instead of being aligned with the frame.
  const [west, east] = frontageEnds(detail, GLASS.fromWall);
  const { length, yaw, toWorld } = planLine(west, east);
  // A box is placed by its centre, hence the point halfway along the line.
  const [x, z] = toWorld(length / 2);
  const glass = terminalGlass(materials);
  detail.frontage_glazing.forEach(({ bottom, top }, i) => {
    const name = `hall-frontage-glazing-${i}`;
    const band = addBox(group, name, [length, top - bottom, GLASS.thickness], [x, (top + bottom) / 2, z], yaw, glass);
    band.receiveShadow = false;
  });
}

function addFrieze(
  group: Object3D,
  {
    frieze_u_min: from,
    frieze_u_max: to,
    frieze_v: z,
    frieze_height: height,
    frieze_bays,
    hall_height: base,
  }: HallDetail,
  materials: KaohsiungMaterials,
  facade: FacadeDimensions | undefined,
): void {
  const centre = [(from + to) / 2, base + height / 2, z] as const;
  addAlignedBox(group, 'landside-frieze-backing', [to - from, height, FRIEZE.thickness], centre, materials.building);
  // Each bay holds one triangle, inset from the bay's edges. For a bay from 0 to 10, the foot runs
  // from 0.5 to 9.5 and the tip is at 5. A bay must be wider than 1 m, or the foot corners change
  // places.
  const triangles = segmentsOf(evenlySpaced(from, to, frieze_bays)).map(
    ([left, right]): FaceOutline => [
      [left + FRIEZE.side, base + FRIEZE.sill],
      [right - FRIEZE.side, base + FRIEZE.sill],
      [(left + right) / 2, base + height - FRIEZE.head],
    ],
  );
  triangles.forEach((triangle, k) => {
    const pane = extrudeAlongZ(triangle, z + FRIEZE.glassFromWall, FRIEZE.glassThickness);
    addSolid(group, `landside-triangle-${k}`, pane, terminalGlass(materials)).receiveShadow = false;
  });
  if (!facade || !hasTriangleOutlines(facade)) return;
  const outlines = createBeamBatch(group, materials.building);
  for (const triangle of triangles) {
    // The outlines reuse the corners of the panes, so they stay in line with them. The `!` relies
    // on `hasTriangleOutlines`, which has already ruled out a missing `face_offset`.
    const corners = triangle.map(([x, y]) => [x, y, z + facade.face_offset!] as const);
    addBeamsAround(outlines, corners, facade.frame_width);
  }
  outlines.finish('south-triangle-outlines');
}

function hasTriangleOutlines({ status, face, profile, frame_width, face_offset }: FacadeDimensions): boolean {
  const isTagged = status === VISUAL_ESTIMATE && face === 'S' && profile === 'landside-triangle-outlines';
  // `Number.isFinite` is false for undefined and NaN as well as for infinities, so incomplete
  // records get no outlines.
  return isTagged && Number.isFinite(frame_width) && frame_width > 0 && Number.isFinite(face_offset);
}

/** Builds the narrow projections that widen the hall at both ends of its front. */
export function buildHallSideProjections(
  parent: Object3D,
  detail: TerminalDetail,
  materials: KaohsiungMaterials,
): Group {
  const group = addFrameGroup(parent, 'hall-small-side-projections', detail.frame);
  const { fromWall, width, rearGap, windowWidth, windowFromFront } = SIDE_PROJECTION;
  const [rear, height] = [detail.hall_split_v + rearGap, detail.hall_height];
  frontageEnds(detail).forEach(([endX, frontZ], i) => {
    // Ends and signs are matched by index, so `BOTH_SIDES` must have the same order as the ends
    // from `frontageEnds`.
    const sign = BOTH_SIDES[i];
    const x = endX + sign * fromWall;
    const centre = [x, height / 2, (rear + frontZ) / 2] as const;
    addAlignedBox(group, `hall-side-extension-${sign}`, [width, height, frontZ - rear], centre, materials.building);
    // Uses the same bands as the hall's front, so the windows continue at the same heights.
    for (const { bottom, top } of detail.frontage_glazing) {
      const size = [windowWidth, top - bottom, GLASS.thickness] as const;
      const windowCentre = [x, (top + bottom) / 2, frontZ + windowFromFront] as const;
      addAlignedBox(group, `hall-side-front-window-${sign}`, size, windowCentre, terminalGlass(materials));
    }
  });
  return group;
}
