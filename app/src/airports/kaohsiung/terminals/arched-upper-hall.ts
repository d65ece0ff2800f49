import { type Material, MathUtils, type Object3D } from 'three';
import { evenlySpaced, range, segmentsOf } from '../../../core/plan';
import type { Point } from '../../../scene/blocks/geometry/merged-shapes';
import type { BeamBatch } from '../kit/instances';
import { addSolid, quadCorners, triangleGeometry } from '../kit/meshes';
import { evenlySpacedAtMost, extrudeAlongX, type Quad, semicircleHeight, smoothGeometry } from '../kit/profiles';
import type { KaohsiungMaterials } from '../materials';
import type { HallDetail } from './hall-dimensions';
import { doubleSidedCopy, terminalGlass } from './materials';
import type { FacadeDimensions } from './records';

const SEGMENTS = 24;
const SIDE_ARCH_PIECES = 48;
// Metres. `out` is the distance in front of the hall's front, `foot` the height above the lower hall's roof, and `head`
// the distance below the top of the front.
const GLASS = { out: 0.12, foot: 0.3, head: 0.4 };
const LOUVER = { out: 0.35, foot: 0.5, head: 0.7, section: [0.32, 0.65] } as const;
const FIN = { out: 0.5, foot: 0.1, head: 0.15, section: [0.55, 0.8] } as const;
const CANOPY = { endHeight: 17.9, rise: 1, edgeBelow: 0.1, edgeSection: [0.32, 0.38] } as const;
const BRACE = { segmentSpacing: 3, footHeight: 17.25, below: 0.2, section: 0.16 };

/** The upper hall in the terminal's coordinates: u runs along its front, v from its rear to its front. */
type UpperHall = { west: number; east: number; rear: number; front: number; floorY: number; topY: number };
/** For each position u along the hall's front: the front's position v, and the height of its top. */
type HallFront = { frontVAt(u: number): number; topAt(u: number): number };

/**
 * Builds the upper hall with its louvres and canopy. `revision` selects a flat front with arched sides, or a bowed
 * front under a crowned roof.
 */
export function buildArchedUpperHall(
  group: Object3D,
  frames: BeamBatch,
  detail: HallDetail,
  revision: FacadeDimensions,
  materials: KaohsiungMaterials,
): void {
  const hall: UpperHall = {
    west: detail.upper_u_min,
    east: detail.upper_u_max,
    rear: detail.upper_v_min,
    front: detail.upper_v_max,
    floorY: detail.hall_height,
    topY: detail.hall_height + detail.upper_height,
  };
  const addBody = revision.upper_profile === 'flat-front-side-arch' ? addFlatFrontBody : addBowedBody;
  const { frontVAt, topAt } = addBody(group, hall, revision, materials.roof);
  const { west, east, floorY, topY } = hall;
  const pointBeforeFront = (u: number, y: number, distanceOut: number): Point => [u, y, frontVAt(u) + distanceOut];

  const segments = segmentsOf(evenlySpaced(west, east, SEGMENTS));
  const glassFoot = (u: number) => pointBeforeFront(u, floorY + GLASS.foot, GLASS.out);
  const glassHead = (u: number) => pointBeforeFront(u, topAt(u) - GLASS.head, GLASS.out);
  const panes = segments.map(([from, to]): Quad => [glassFoot(from), glassFoot(to), glassHead(to), glassHead(from)]);
  addSolid(group, 'bowed-upper-glass', smoothGeometry(panes), terminalGlass(materials));

  for (const y of range(floorY + LOUVER.foot, topY - LOUVER.head, revision.louver_spacing)) {
    for (const [from, to] of segments) {
      const isAboveFront = y >= topAt(from) || y >= topAt(to);
      if (isAboveFront) continue;
      frames.beam(pointBeforeFront(from, y, LOUVER.out), pointBeforeFront(to, y, LOUVER.out), ...LOUVER.section);
    }
  }
  for (const u of evenlySpacedAtMost(west, east, revision.fin_spacing)) {
    const [foot, head] = [floorY + FIN.foot, topAt(u) - FIN.head];
    frames.beam(pointBeforeFront(u, foot, FIN.out), pointBeforeFront(u, head, FIN.out), ...FIN.section);
  }
  addArchedCanopy(group, frames, detail, revision, materials);
}

/** Adds a body with a flat front. Its sides are arches, which begin `rise` metres below the top of the hall. */
function addFlatFrontBody(
  group: Object3D,
  { west, east, rear, floorY, topY }: UpperHall,
  { upper_front_v: front, side_roof_rise: rise = 0 }: FacadeDimensions,
  roof: Material,
): HallFront {
  const archFootY = topY - rise;
  const arch = evenlySpaced(1, 0, SIDE_ARCH_PIECES).map(
    (share) => [MathUtils.lerp(rear, front, share), archFootY + rise * semicircleHeight(2 * share - 1)] as const,
  );
  const body = extrudeAlongX([[rear, floorY], [front, floorY], ...arch], west, east - west);
  addSolid(group, 'flat-front-side-arched-upper-body', body, roof);
  return { frontVAt: () => front, topAt: () => archFootY };
}

/** Adds a body whose front and top bulge: the front by `bow` metres, the top by `rise`. */
function addBowedBody(
  group: Object3D,
  { west, east, rear, front, floorY, topY }: UpperHall,
  { crown_rise: rise = 0, front_bow: bow = 0 }: FacadeDimensions,
  roof: Material,
): HallFront {
  // 1 in the middle, 0 at the ends
  const bulgeAt = (u: number) => Math.sin(Math.PI * MathUtils.inverseLerp(west, east, u));
  const topAt = (u: number) => topY - rise + rise * bulgeAt(u);
  const frontVAt = (u: number) => front + bow * bulgeAt(u);
  const frontTop = (u: number): Point => [u, topAt(u), frontVAt(u)];
  const rearTop = (u: number): Point => [u, topAt(u), rear];
  const footBelow = ([u, , v]: Point): Point => [u, floorY, v];
  const wallBelow = ([from, to]: readonly [Point, Point]): Quad => [footBelow(from), footBelow(to), to, from];

  // The body has no top and no rear, because they are meshes of their own. Faces that are drawn twice would flicker.
  const positions = evenlySpaced(west, east, SEGMENTS);
  const topOfFrontAndSides = [rearTop(west), ...positions.map(frontTop), rearTop(east)];
  const walls = segmentsOf(topOfFrontAndSides).flatMap((edge) => quadCorners(...wallBelow(edge)));
  addSolid(group, 'bowed-upper-body', triangleGeometry(walls), roof);
  const segments = segmentsOf(positions);
  const crown = segments.map(([from, to]): Quad => [rearTop(from), frontTop(from), frontTop(to), rearTop(to)]);
  addSolid(group, 'curved-upper-crown', smoothGeometry(crown), roof);
  const rearWall = segments.map(([from, to]) => wallBelow([rearTop(to), rearTop(from)]));
  addSolid(group, 'curved-upper-rear', smoothGeometry(rearWall), roof);
  return { frontVAt, topAt };
}

function addArchedCanopy(
  group: Object3D,
  frames: BeamBatch,
  { frieze_u_min, frieze_u_max, frieze_v, upper_v_max }: HallDetail,
  { canopy_bow }: FacadeDimensions,
  { roof }: KaohsiungMaterials,
): void {
  const edge = evenlySpaced(0, 1, SEGMENTS).map((share): Point => {
    const bulge = Math.sin(Math.PI * share);
    const u = MathUtils.lerp(frieze_u_min, frieze_u_max, share);
    return [u, CANOPY.endHeight + CANOPY.rise * bulge, frieze_v + canopy_bow * bulge];
  });
  const wallPoint = ([u, y]: Point): Point => [u, y, upper_v_max];
  const sheet = smoothGeometry(segmentsOf(edge).map(([from, to]): Quad => [wallPoint(from), from, to, wallPoint(to)]));
  addSolid(group, 'central-arched-canopy', sheet, doubleSidedCopy(roof));
  const lowered = ([u, y, v]: Point, metres: number): Point => [u, y - metres, v];
  segmentsOf(edge).forEach(([from, to], k) => {
    frames.beam(lowered(from, CANOPY.edgeBelow), lowered(to, CANOPY.edgeBelow), ...CANOPY.edgeSection);
    const hasBrace = k % BRACE.segmentSpacing === 0;
    if (hasBrace) frames.beam([from[0], BRACE.footHeight, from[2]], lowered(to, BRACE.below), BRACE.section);
  });
}
