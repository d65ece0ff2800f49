import { CircleGeometry, type Group, MathUtils, Matrix4, type Object3D, Quaternion, Vector3 } from 'three';
import { evenlySpaced, range, segmentsOf } from '../../../core/plan';
import type { Point } from '../../../scene/blocks/geometry/merged-shapes';
import { addGroup } from '../../../scene/blocks/geometry/scene-objects';
import { hideBeyond } from '../../../scene/contracts/drawing';
import { addInstancedMesh, type BeamBatch, createBeamBatch } from '../kit/instances';
import { addSolid } from '../kit/meshes';
import { addBeamsAlong, evenlySpacedAtMost, faceAtZ, halfEllipse, type Quad, smoothGeometry } from '../kit/profiles';
import type { KaohsiungMaterials } from '../materials';
import { addFrameGroup } from './detail-frame';
import { concourseGlass } from './materials';
import type { ConcourseDetail, ConcourseWing, WingInterval, WingShellDimensions } from './records';

const SEGMENTS = 24;
const ANGLES = evenlySpaced(0, Math.PI, SEGMENTS);
/** Number of the lowest segments on each side of the arch that count as its walls, and not as its roof. */
const WALL_SEGMENTS = 5;
const END_CAP_OUT_M = 0.01;
const END_WINDOW_M = { out: 0.04, widthReduction: 1.5, aboveEaves: 0.8, riseReduction: 1.8 };
const MULLIONS = { outM: 0.06, visibleWithinM: 2000, lengthwiseAt: [2, 5, 8, 12, 16, 19, 22] };
const PORTHOLES = { outM: 0.045, fromEndM: 3, fromGlassShare: 0.02, sides: 20 };
const DISC_NORMAL = new Vector3(0, 0, 1);

/**
 * Builds both piers as shells with an elliptical section. Parts of their length are glazed, and the cladding between
 * has portholes.
 */
export function buildEllipticalWingShells(
  parent: Object3D,
  { frame, wings }: ConcourseDetail,
  revision: WingShellDimensions,
  materials: KaohsiungMaterials,
): Group {
  const group = addFrameGroup(parent, 'elliptical-wing-shells', frame);
  const mullions = createBeamBatch(group, materials.building);
  const shells = wings.map((wing) => createShell(wing, revision));
  for (const shell of shells) {
    const wingGroup = addGroup(group, `concourse-${shell.wing.name}`);
    addSkin(wingGroup, shell, materials);
    addEnds(wingGroup, shell, materials);
    addMullions(mullions, shell);
  }
  hideBeyond(MULLIONS.visibleWithinM, mullions.finish('curved-window-mullions'));
  const disc = new CircleGeometry(1, PORTHOLES.sides);
  addInstancedMesh(group, 'opaque-cladding-portholes', disc, concourseGlass(materials), shells.flatMap(placePortholes));
  return group;
}

type Shell = ReturnType<typeof createShell>;

function createShell(wing: ConcourseWing, revision: WingShellDimensions) {
  const [middle, halfWidth] = [(wing.u_min + wing.u_max) / 2, (wing.u_max - wing.u_min) / 2];
  const section = halfEllipse(middle, halfWidth, revision.eaves_height, revision.roof_rise);
  const vAtShare = (share: number) => MathUtils.lerp(wing.v_min, wing.v_max, share);
  const shellPoint = (angle: number, v: number, outward = 0): Point => [...section.pointAt(angle, outward), v];
  return { wing, revision, middle, halfWidth, section, vAtShare, shellPoint };
}

function addSkin(
  group: Object3D,
  { wing, revision, vAtShare, shellPoint }: Shell,
  materials: KaohsiungMaterials,
): void {
  const { glass_intervals: wallIntervals, roof_glass_intervals: roofIntervals } = revision;
  const shares = [...new Set([0, ...wallIntervals.flat(), ...roofIntervals.flat(), 1])].sort((a, b) => a - b);
  const [opaque, glazed]: Quad[][] = [[], []];
  for (const [from, to] of segmentsOf(shares)) {
    const middle = (from + to) / 2;
    const isWithin = (intervals: readonly WingInterval[]) =>
      intervals.some(([first, last]) => first <= middle && middle <= last);
    const [hasGlassRoof, hasGlassWalls] = [isWithin(roofIntervals), isWithin(wallIntervals)];
    const [fromV, toV] = [vAtShare(from), vAtShare(to)];
    segmentsOf(ANGLES).forEach(([fromAngle, toAngle], k) => {
      const isWall = k < WALL_SEGMENTS || k >= SEGMENTS - WALL_SEGMENTS;
      const isGlass = hasGlassRoof || (isWall && hasGlassWalls);
      const quads = isGlass ? glazed : opaque;
      quads.push([
        shellPoint(fromAngle, fromV),
        shellPoint(fromAngle, toV),
        shellPoint(toAngle, toV),
        shellPoint(toAngle, fromV),
      ]);
    });
  }
  addSolid(group, `opaque-shell-${wing.name}`, smoothGeometry(opaque), materials.roof);
  addSolid(group, `curved-glazing-${wing.name}`, smoothGeometry(glazed), concourseGlass(materials));
}

function addEnds(group: Object3D, shell: Shell, materials: KaohsiungMaterials): void {
  const { wing, revision, middle, halfWidth, section } = shell;
  for (const [side, v] of [
    [-1, wing.v_min],
    [1, wing.v_max],
  ] as const) {
    const cap = faceAtZ(section.outline(SEGMENTS), v + side * END_CAP_OUT_M, side);
    addSolid(group, `elliptical-end-${wing.name}-${side}`, cap, materials.roof);
  }
  const { out, widthReduction, aboveEaves, riseReduction } = END_WINDOW_M;
  const arch = halfEllipse(
    middle,
    halfWidth - widthReduction,
    revision.eaves_height + aboveEaves,
    revision.roof_rise - riseReduction,
  );
  const pane = faceAtZ(arch.outline(SEGMENTS), wing.v_max + out, 1);
  addSolid(group, `end-glazing-${wing.name}-1`, pane, concourseGlass(materials));
}

function addMullions(batch: BeamBatch, { revision, vAtShare, shellPoint }: Shell): void {
  const { glass_intervals, mullion_spacing, frame_width } = revision;
  for (const [fromV, toV] of glass_intervals.map((interval) => interval.map(vAtShare))) {
    for (const v of evenlySpacedAtMost(fromV, toV, mullion_spacing)) {
      const arch = ANGLES.map((angle) => shellPoint(angle, v, MULLIONS.outM));
      addBeamsAlong(batch, arch, frame_width);
    }
    for (const k of MULLIONS.lengthwiseAt) {
      batch.beam(shellPoint(ANGLES[k], fromV, MULLIONS.outM), shellPoint(ANGLES[k], toV, MULLIONS.outM), frame_width);
    }
  }
}

function placePortholes({ wing, revision, section, shellPoint }: Shell): Matrix4[] {
  const { outM, fromEndM, fromGlassShare } = PORTHOLES;
  const size = new Vector3().setScalar(revision.porthole_radius);
  function portholeMatrix(v: number, angle: number): Matrix4 {
    const { x, y } = section.normalAt(angle);
    const rotation = new Quaternion().setFromUnitVectors(DISC_NORMAL, new Vector3(x, y, 0));
    return new Matrix4().compose(new Vector3(...shellPoint(angle, v, outM)), rotation, size);
  }
  function isClearOfGlass(v: number): boolean {
    const share = MathUtils.inverseLerp(wing.v_min, wing.v_max, v);
    return !revision.glass_intervals.some(([from, to]) => share > from - fromGlassShare && share < to + fromGlassShare);
  }
  const westAngle = Math.asin((revision.porthole_height - revision.eaves_height) / revision.roof_rise);
  const eastAngle = Math.PI - westAngle;
  const positions = range(wing.v_min + fromEndM, wing.v_max - fromEndM, revision.porthole_spacing);
  return positions.filter(isClearOfGlass).flatMap((v) => [portholeMatrix(v, westAngle), portholeMatrix(v, eastAngle)]);
}
