/*
 * Turns each concourse wing into an arched shell with end walls, a window, mullions and portholes.
 * `createShellShape` gives every wing one shape object, and the later steps take their points from
 * it: an angle says where on the arch, a z value where along the wing. Positions of glazing are
 * shares of the wing's length from 0 to 1, which `zAtShare` turns into z. Skins and ends go into a
 * group per wing, whereas mullions and portholes are gathered over all wings and added once at the
 * end.
 */
import { CircleGeometry, type Group, MathUtils, Matrix4, type Object3D, Quaternion, Vector3 } from 'three';
import { evenlySpaced, range, segmentsOf } from '../../../core/plan';
import type { Point } from '../../../scene/blocks/geometry/merged-shapes';
import { addGroup } from '../../../scene/blocks/geometry/scene-objects';
import { hideBeyond } from '../../../scene/contracts/drawing';
import { addInstancedMesh, type BeamBatch, createBeamBatch } from '../kit/instances';
import { addSolid } from '../kit/meshes';
import {
  addBeamsAlong,
  buildSmoothSurface,
  evenlySpacedWithMaxGap,
  faceAtZ,
  halfEllipse,
  type Quad,
} from '../kit/profiles';
import type { KaohsiungMaterials } from '../materials';
import { addFrameGroup } from './detail-frame';
import { concourseGlass } from './materials';
import type { ConcourseDetail, ConcourseWing, WingInterval, WingShellDimensions } from './records';

const SEGMENTS = 24;
/**
 * One more angle than there are segments, so the valid indices are 0 to 24, with the ridge at 12.
 */
const ANGLES = evenlySpaced(0, Math.PI, SEGMENTS);
/** Number of the lowest segments on each side of the arch that count as its walls, and not as its roof. */
const WALL_SEGMENTS = 5;
const END_CAP_OUT_M = 0.01;
/**
 * The window's 0.04 m exceeds the end cap's 0.01 m, which puts the pane 3 cm in front of the cap
 * instead of inside it.
 */
const END_WINDOW_M = { fromWall: 0.04, widthReduction: 1.5, aboveEaves: 0.8, riseReduction: 1.8 };
/**
 * The indices point into `ANGLES` and mirror each other around 12. They have to be chosen anew if
 * `SEGMENTS` changes; 5 and 19 are the borders between walls and roof.
 */
const MULLIONS = { outM: 0.06, visibleWithinM: 2000, lengthwiseAngleIndices: [2, 5, 8, 12, 16, 19, 22] };
/**
 * `glassClearanceShare` is a share of the wing's length, unlike the two distances in metres before
 * it.
 */
const PORTHOLES = { outM: 0.045, fromEndM: 3, glassClearanceShare: 0.02, sides: 20 };
/**
 * A `CircleGeometry` faces +z until it is rotated.
 */
const DISC_NORMAL = new Vector3(0, 0, 1);

/**
 * Builds the concourse wings as shells with an elliptical section. Parts of their length are glazed, and the cladding
 * between has portholes.
 */
export function buildEllipticalWingShells(
  parent: Object3D,
  { frame, wings }: ConcourseDetail,
  dimensions: WingShellDimensions,
  materials: KaohsiungMaterials,
): Group {
  const group = addFrameGroup(parent, 'elliptical-wing-shells', frame);
  const mullions = createBeamBatch(group, materials.building);
  const shells = wings.map((wing) => createShellShape(wing, dimensions));
  for (const shell of shells) {
    const wingGroup = addGroup(group, `concourse-${shell.wing.name}`);
    addSkin(wingGroup, shell, materials);
    addEndWallsAndWindow(wingGroup, shell, materials);
    addMullions(mullions, shell);
  }
  // Finished only after the loop, since every wing adds its mullions to this one batch.
  hideBeyond(MULLIONS.visibleWithinM, mullions.finish('curved-window-mullions'));
  const disc = new CircleGeometry(1, PORTHOLES.sides);
  addInstancedMesh(group, 'opaque-cladding-portholes', disc, concourseGlass(materials), shells.flatMap(placePortholes));
  return group;
}

type ShellShape = ReturnType<typeof createShellShape>;

/**
 * Collects what all steps need to know about a wing, so that skin, mullions and portholes lie on
 * exactly the same curve.
 */
function createShellShape(wing: ConcourseWing, dimensions: WingShellDimensions) {
  const [middle, halfWidth] = [(wing.u_min + wing.u_max) / 2, (wing.u_max - wing.u_min) / 2];
  const section = halfEllipse(middle, halfWidth, dimensions.eaves_height, dimensions.roof_rise);
  const zAtShare = (share: number) => MathUtils.lerp(wing.v_min, wing.v_max, share);
  const shellPoint = (angle: number, z: number, outward = 0): Point => [...section.pointAt(angle, outward), z];
  return { wing, dimensions, middle, halfWidth, section, zAtShare, shellPoint };
}

function addSkin(
  group: Object3D,
  { wing, dimensions, zAtShare, shellPoint }: ShellShape,
  materials: KaohsiungMaterials,
): void {
  const { glass_intervals: wallIntervals, roof_glass_intervals: roofIntervals } = dimensions;
  // Cuts the wing wherever any glazing starts or ends. Wall glass from 0.2 to 0.5 and roof glass
  // from 0.3 to 0.4 give 0, 0.2, 0.3, 0.4, 0.5 and 1. The set drops repeated cuts, which would
  // make pieces without length, and the sort needs its comparison because the default one compares
  // text.
  const shares = [...new Set([0, ...wallIntervals.flat(), ...roofIntervals.flat(), 1])].sort((a, b) => a - b);
  const [opaque, glazed]: Quad[][] = [[], []];
  for (const [from, to] of segmentsOf(shares)) {
    // No interval starts or ends within a piece, so its middle decides for the whole piece. An end
    // could belong to two neighbours.
    const middle = (from + to) / 2;
    const isMiddleIn = (intervals: readonly WingInterval[]) =>
      intervals.some(([first, last]) => first <= middle && middle <= last);
    const [hasGlassRoof, hasGlassWalls] = [isMiddleIn(roofIntervals), isMiddleIn(wallIntervals)];
    const [fromZ, toZ] = [zAtShare(from), zAtShare(to)];
    segmentsOf(ANGLES).forEach(([fromAngle, toAngle], k) => {
      // With 24 segments, 0 to 4 and 19 to 23 are walls.
      const isWall = k < WALL_SEGMENTS || k >= SEGMENTS - WALL_SEGMENTS;
      // A glass roof makes the whole arch glass, including its walls; glass walls leave the roof
      // opaque.
      const isGlass = hasGlassRoof || (isWall && hasGlassWalls);
      const quads = isGlass ? glazed : opaque;
      quads.push([
        shellPoint(fromAngle, fromZ),
        shellPoint(fromAngle, toZ),
        shellPoint(toAngle, toZ),
        shellPoint(toAngle, fromZ),
      ]);
    });
  }
  addSolid(group, `opaque-shell-${wing.name}`, buildSmoothSurface(opaque), materials.roof);
  addSolid(group, `curved-glazing-${wing.name}`, buildSmoothSurface(glazed), concourseGlass(materials));
}

function addEndWallsAndWindow(group: Object3D, shell: ShellShape, materials: KaohsiungMaterials): void {
  const { wing, dimensions, middle, halfWidth, section } = shell;
  for (const [side, z] of [
    [-1, wing.v_min],
    [1, wing.v_max],
  ] as const) {
    const cap = faceAtZ(section.outline(SEGMENTS), z + side * END_CAP_OUT_M, side);
    addSolid(group, `elliptical-end-${wing.name}-${side}`, cap, materials.roof);
  }
  const { fromWall, widthReduction, aboveEaves, riseReduction } = END_WINDOW_M;
  // Higher eaves and a smaller rise together lower the top by 1 m. Eaves at 4 m with a rise of 5 m
  // end at 9 m, and the window then reaches from 4.8 m to 8 m. The wing must be wider than 3 m and
  // rise more than 1.8 m.
  const arch = halfEllipse(
    middle,
    halfWidth - widthReduction,
    dimensions.eaves_height + aboveEaves,
    dimensions.roof_rise - riseReduction,
  );
  const pane = faceAtZ(arch.outline(SEGMENTS), wing.v_max + fromWall, 1);
  addSolid(group, `end-glazing-${wing.name}-1`, pane, concourseGlass(materials));
}

function addMullions(batch: BeamBatch, { dimensions, zAtShare, shellPoint }: ShellShape): void {
  const { glass_intervals, mullion_spacing, frame_width } = dimensions;
  // `map` also passes an index to `zAtShare`, which ignores it. A second parameter there would
  // silently receive that index.
  for (const [fromZ, toZ] of glass_intervals.map((interval) => interval.map(zAtShare))) {
    // Only the wall intervals place mullions, but each arch spans the full section, roof included.
    for (const z of evenlySpacedWithMaxGap(fromZ, toZ, mullion_spacing)) {
      const arch = ANGLES.map((angle) => shellPoint(angle, z, MULLIONS.outM));
      addBeamsAlong(batch, arch, frame_width);
    }
    for (const k of MULLIONS.lengthwiseAngleIndices) {
      batch.beam(shellPoint(ANGLES[k], fromZ, MULLIONS.outM), shellPoint(ANGLES[k], toZ, MULLIONS.outM), frame_width);
    }
  }
}

function placePortholes({ wing, dimensions, section, shellPoint }: ShellShape): Matrix4[] {
  const { outM, fromEndM, glassClearanceShare } = PORTHOLES;
  const size = new Vector3().setScalar(dimensions.porthole_radius);
  function portholeMatrix(z: number, angle: number): Matrix4 {
    const { x, y } = section.normalAt(angle);
    // Turns the disc to face along the shell's normal, which has to have length 1 for this call.
    const rotation = new Quaternion().setFromUnitVectors(DISC_NORMAL, new Vector3(x, y, 0));
    return new Matrix4().compose(new Vector3(...shellPoint(angle, z, outM)), rotation, size);
  }
  // Keeps portholes off the glazing and a margin beside it: 0.02 means 4 m on a wing 200 m long.
  function isClearOfGlass(z: number): boolean {
    const share = MathUtils.inverseLerp(wing.v_min, wing.v_max, z);
    return !dimensions.glass_intervals.some(
      ([from, to]) => share > from - glassClearanceShare && share < to + glassClearanceShare,
    );
  }
  // Solves height = eaves + rise × sin(angle) for the angle. With eaves at 4, a rise of 5 and
  // portholes at 6.5, the sine is 0.5, giving 30 degrees here and 150 on the other side. A height
  // further from the eaves than the rise gives NaN.
  const westAngle = Math.asin((dimensions.porthole_height - dimensions.eaves_height) / dimensions.roof_rise);
  const eastAngle = Math.PI - westAngle;
  const positions = range(wing.v_min + fromEndM, wing.v_max - fromEndM, dimensions.porthole_spacing);
  return positions.filter(isClearOfGlass).flatMap((z) => [portholeMatrix(z, westAngle), portholeMatrix(z, eastAngle)]);
}
