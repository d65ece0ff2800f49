/*
 * Builds one glass tower from a block, a pyramid and a front gable, and adds its edges and glazing
 * bars to a beam batch that the caller owns and must finish. The walls and roof faces are handled
 * edge by edge around the eaves. That order of corners matters, because it decides which way the
 * faces point and to which side the bars are moved.
 */
import { type Material, type Object3D, Triangle, Vector3 } from 'three';
import { edgesOf } from '../../../core/plan';
import { lerpPoint, type Point } from '../../../scene/blocks/geometry/merged-shapes';
import type { BeamBatch } from '../kit/instances';
import { addSolid, triangleGeometry } from '../kit/meshes';
import { addBeamsAround, extrudeAlongZ } from '../kit/profiles';
import { addBlock, type FrameRectangle } from './detail-frame';

/** Metres, estimated from photographs. */
export const CONNECTOR_TOWER = {
  squareSide: 14,
  baseTop: 21.5,
  apex: 25.7,
  frontGableWidth: 8,
  frontGableDepth: 7,
  frontGableTop: 16.5,
};
const EDGE_SECTION_M = 0.32;
/**
 * The offset is half the bar's section, so the back of a bar lies on the glass. The heights must
 * stay between the spring height and `baseTop`.
 */
const BARS = { section: 0.12, fromFace: 0.06, heights: [14, 16, 18, 20], uprightsAt: [1 / 4, 1 / 2, 3 / 4] };
const THIRDS = [1 / 3, 2 / 3];
const GABLE = { intoTower: 0.1, aboveSpring: 0.12, section: 0.25, barFromFront: 0.05 };

const atHeight = ([x, , z]: Point, height: number): Point => [x, height, z];

/**
 * Adds the glass tower where a concourse wing meets the connector. It has a square base, a pyramid roof, and a gable
 * towards the road.
 */
export function addConnectorTower(
  group: Object3D,
  frames: BeamBatch,
  name: string,
  footprint: FrameRectangle,
  springY: number,
  glass: Material,
): void {
  const { u_min, u_max, v_min, v_max } = footprint;
  const { baseTop } = CONNECTOR_TOWER;
  const base = addBlock(group, `connector-node-square-base-${name}`, footprint, springY, baseTop, glass);
  base.userData.estimatedFootprint = footprint;
  const apex: Point = [(u_min + u_max) / 2, CONNECTOR_TOWER.apex, (v_min + v_max) / 2];
  // Runs counter-clockwise as seen from above, starting at the front left, so an edge followed by
  // the apex faces outwards.
  const eaves = edgesOf<Point>([
    [u_min, baseTop, v_max],
    [u_max, baseTop, v_max],
    [u_max, baseTop, v_min],
    [u_min, baseTop, v_min],
  ]);
  addSolid(group, `connector-node-pyramid-${name}`, triangleGeometry(eaves.flatMap((edge) => [...edge, apex])), glass);

  for (const [a, b] of eaves) {
    const cornerFoot = atHeight(a, springY);
    // Each corner is `a` for just one edge, so its post, eaves beam and hip are drawn once.
    for (const end of [cornerFoot, b, apex]) frames.beam(a, end, EDGE_SECTION_M);
    // Foot, far eaves corner, near eaves corner: this order is counter-clockwise from outside, as
    // `createBarBuilder` needs.
    const addWallBar = createBarBuilder(frames, [cornerFoot, b, a]);
    for (const height of BARS.heights) addWallBar(atHeight(a, height), atHeight(b, height));
    for (const share of BARS.uprightsAt) addWallBar(atHeight(lerpPoint(a, b, share), springY), lerpPoint(a, b, share));
    const addRoofBar = createBarBuilder(frames, [a, b, apex]);
    // These bars are level and shorten towards the apex: at 1/3 the height is 22.9 and the length
    // 9.33 m, at 2/3 it is 24.3 and 4.67 m.
    for (const share of THIRDS) addRoofBar(lerpPoint(a, apex, share), lerpPoint(b, apex, share));
    addRoofBar(lerpPoint(a, b, 0.5), apex);
  }
  addFrontGable(group, frames, name, { middleX: apex[0], footY: springY + GABLE.aboveSpring, wallZ: v_max }, glass);
}

/**
 * Returns a function that adds bars just in front of a face of the building. The face's first three corners must be in
 * counter-clockwise order, as seen from outside.
 */
function createBarBuilder(frames: BeamBatch, face: Point[]): (from: Point, to: Point) => void {
  const [a, b, c] = face.map((corner) => new Vector3(...corner));
  // The normal has length 1, so scaling gives an offset in metres. Reversed corners would push the
  // bars into the glass.
  const offset = Triangle.getNormal(a, b, c, new Vector3()).multiplyScalar(BARS.fromFace);
  const moveOutward = (point: Point) => new Vector3(...point).add(offset).toArray();
  return (from, to) => frames.beam(moveOutward(from), moveOutward(to), BARS.section);
}

function addFrontGable(
  group: Object3D,
  frames: BeamBatch,
  name: string,
  { middleX, footY, wallZ }: { middleX: number; footY: number; wallZ: number },
  glass: Material,
): void {
  const { frontGableWidth: width, frontGableDepth: depth, frontGableTop: ridgeY } = CONNECTOR_TOWER;
  // The gable starts 0.1 m inside the tower, so the two volumes overlap without a gap and the
  // gable's rear face is not in the wall's plane.
  const [rear, front] = [wallZ - GABLE.intoTower, wallZ + depth];
  const outline = [
    [middleX - width / 2, footY],
    [middleX + width / 2, footY],
    [middleX, ridgeY],
  ] as const;
  const triangleAt = (z: number) => outline.map((corner): Point => [...corner, z]);
  addSolid(group, `connector-node-front-gable-${name}`, extrudeAlongZ(outline, rear, front - rear), glass);
  addBeamsAround(frames, triangleAt(front), GABLE.section);
  // Links the front triangle to the tower along both foot edges and the ridge; the hidden rear
  // triangle gets no beams.
  for (const corner of outline) frames.beam([...corner, rear], [...corner, front], GABLE.section);
  // Relies on the outline's order of left foot, right foot and ridge.
  const [left, right, top] = triangleAt(front + GABLE.barFromFront);
  for (const share of THIRDS) frames.beam(lerpPoint(left, top, share), lerpPoint(right, top, share), BARS.section);
}
