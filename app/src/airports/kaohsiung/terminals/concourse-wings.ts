/*
 * Builds the concourse wings in one of two styles. Elliptical shells are handed over to another
 * module as a whole; otherwise each wing gets its own group with a vaulted roof and two glazed
 * side walls. Wing dimensions are plan coordinates in the concourse's frame, with u across the
 * wing and v along it.
 */
import type { Matrix4, Object3D } from 'three';
import { evenlySpaced, segmentsOf } from '../../../core/plan';
import type { FaceOutline } from '../../../scene/blocks/geometry/merged-shapes';
import { BOTH_SIDES } from '../../../scene/blocks/geometry/scene-objects';
import { addInstancedMesh, boxInstanceMatrix, UNIT_BOX } from '../kit/instances';
import { addSolid } from '../kit/meshes';
import { evenlySpacedWithMaxGap, extrudeAlongX, extrudeAlongZ } from '../kit/profiles';
import type { KaohsiungMaterials } from '../materials';
import { VISUAL_ESTIMATE } from '../scene-data';
import { addAlignedBox, addFrameGroup } from './detail-frame';
import { concourseGlass } from './materials';
import type { ConcourseDetail, ConcourseWing, WingShellDimensions } from './records';
import { buildEllipticalWingShells } from './wing-shells';

const ARCH_PIECES = 24;
// Metres. `fromWall` is the distance from the wing's side wall.
const GLASS = { fromWall: 0.1, thickness: 0.2 };
/**
 * Ends 0.27 m from the wall and the mullions end at 0.28 m, so their outer faces do not coincide
 * where they cross.
 */
const TRANSOM = { fromWall: 0.13, across: 0.28, height: 0.12 };
const MULLION = { fromWall: 0.14, across: 0.28, along: 0.16 };

/**
 * Builds the concourse wings: with `wingShells` as elliptical shells, otherwise with vaulted roofs over glazed walls.
 */
export function buildConcourseWings(
  parent: Object3D,
  detail: ConcourseDetail | undefined,
  materials: KaohsiungMaterials,
  wingShells?: WingShellDimensions,
): void {
  if (detail?.status !== VISUAL_ESTIMATE) return;
  // Both the status and the profile must match; any other shell record falls through to the
  // vaulted roofs.
  if (wingShells?.status === VISUAL_ESTIMATE && wingShells.profile === 'photo-informed-elliptical-shell') {
    buildEllipticalWingShells(parent, detail, wingShells, materials);
    return;
  }
  for (const wing of detail.wings) {
    const group = addFrameGroup(parent, `concourse-${wing.name}`, detail.frame);
    addVaults(group, wing, materials);
    addSideGlazing(group, wing, materials);
  }
}

function addVaults(group: Object3D, wing: ConcourseWing, { roof }: KaohsiungMaterials): void {
  const { name, u_min, u_max, v_min, v_max } = wing;
  // Traces half a sine wave that starts and ends at the eaves. With eaves at 10 and a rise of 3, a
  // share of 1/6 gives 11.5 and a share of 1/2 gives the crown at 13.
  const arch = (from: number, to: number): FaceOutline =>
    evenlySpaced(0, 1, ARCH_PIECES).map((share) => [
      from + (to - from) * share,
      wing.eaves_height + wing.roof_rise * Math.sin(Math.PI * share),
    ]);
  // This profile arches across the wing's width and runs its whole length as one solid.
  if (wing.roof_profile === 'estimated-continuous-transverse-arch') {
    addSolid(group, `roof-${name}-continuous`, extrudeAlongZ(arch(u_min, u_max), v_min, v_max - v_min), roof);
    return;
  }
  // Otherwise the arches follow one another along the wing, one per bay, and each is extruded
  // across the width. The roof comes down to the eaves between bays.
  for (const [i, [from, to]] of segmentsOf(evenlySpaced(v_min, v_max, wing.roof_bays)).entries()) {
    addSolid(group, `roof-${name}-${i}`, extrudeAlongX(arch(from, to), u_min, u_max - u_min), roof);
  }
}

function addSideGlazing(group: Object3D, wing: ConcourseWing, materials: KaohsiungMaterials): void {
  const { name, v_min, v_max, glazing_height: height } = wing;
  const [length, middle, y] = [v_max - v_min, (v_min + v_max) / 2, wing.glazing_bottom + height / 2];
  const glass = concourseGlass(materials);
  const mullions: Matrix4[] = [];
  for (const sign of BOTH_SIDES) {
    // The sign selects the wall and also points away from the wing, so adding `sign` times a
    // distance moves a part outwards on either side.
    const wallX = sign < 0 ? wing.u_min : wing.u_max;
    const glassX = wallX + sign * GLASS.fromWall;
    const transomX = wallX + sign * TRANSOM.fromWall;
    const mullionX = wallX + sign * MULLION.fromWall;
    addAlignedBox(group, `glazing-${name}-${sign}`, [GLASS.thickness, height, length], [glassX, y, middle], glass);
    // One rail at mid-height, as it shares its centre height with the glass.
    addAlignedBox(group, '', [TRANSOM.across, TRANSOM.height, length], [transomX, y, middle], materials.building);
    for (const z of evenlySpacedWithMaxGap(v_min, v_max, wing.mullion_spacing)) {
      mullions.push(boxInstanceMatrix(mullionX, y, z, MULLION.across, height, MULLION.along));
    }
  }
  addInstancedMesh(group, `frames-${name}`, UNIT_BOX, materials.building, mullions);
}
