import { MathUtils, type Object3D } from 'three';
import { edgesOf, evenlySpaced, range, segmentsOf } from '../../../core/plan';
import type { Point } from '../../../scene/blocks/geometry/merged-shapes';
import type { BeamBatch } from '../kit/instances';
import { addSolid, quadCorners, triangleGeometry } from '../kit/meshes';
import { evenlySpacedAtMost, extrudeAlongX, type Quad, semicircleHeight, smoothGeometry } from '../kit/profiles';
import type { KaohsiungMaterials } from '../materials';
import type { HallDetail } from './hall-dimensions';
import { doubleSidedCopy, terminalGlass } from './materials';
import type { TerminalFacadeRevision } from './records';

const SEGMENTS = 24;
const SIDE_ARCH_PIECES = 48;
// Metres. `out` is the distance in front of the hall's front, `foot` the height above the lower hall's roof, and `head`
// the distance below the top of the front.
const GLASS = { out: 0.12, foot: 0.3, head: 0.4 };
const LOUVER = { out: 0.35, foot: 0.5, head: 0.7, section: [0.32, 0.65] } as const;
const FIN = { out: 0.5, foot: 0.1, head: 0.15, section: [0.55, 0.8] } as const;
const CANOPY = { endHeight: 17.9, rise: 1, edgeBelow: 0.1, edgeSection: [0.32, 0.38] } as const;
const BRACE = { segmentSpacing: 3, footHeight: 17.25, below: 0.2, section: 0.16 };

/** Position v of the hall's front and the height of its top, at each u. */
type Front = { v(u: number): number; top(u: number): number };

/**
 * Builds the upper hall with its louvres and canopy. The revision selects a flat front with arched sides, or a bowed
 * front under a crowned roof.
 */
export function buildArchedUpperHall(
  group: Object3D,
  frames: BeamBatch,
  detail: HallDetail,
  revision: TerminalFacadeRevision,
  materials: KaohsiungMaterials,
): void {
  const addBody = revision.upper_profile === 'flat-front-side-arch' ? addFlatFrontBody : addBowedBody;
  const front = addBody(group, detail, revision, materials);
  const { upper_u_min: from, upper_u_max: to, hall_height: base } = detail;
  const frontPoint = (u: number, height: number, { out }: { out: number }): Point => [u, height, front.v(u) + out];
  const segments = segmentsOf(evenlySpaced(from, to, SEGMENTS));

  const glassFoot = (u: number) => frontPoint(u, base + GLASS.foot, GLASS);
  const glassHead = (u: number) => frontPoint(u, front.top(u) - GLASS.head, GLASS);
  const panes = segments.map(([a, b]): Quad => [glassFoot(a), glassFoot(b), glassHead(b), glassHead(a)]);
  addSolid(group, 'bowed-upper-glass', smoothGeometry(panes), terminalGlass(materials));

  for (const y of range(base + LOUVER.foot, base + detail.upper_height - LOUVER.head, revision.louver_spacing)) {
    // Louvres above the top of the front would float in the air.
    for (const [a, b] of segments.filter((ends) => ends.every((u) => y < front.top(u)))) {
      frames.beam(frontPoint(a, y, LOUVER), frontPoint(b, y, LOUVER), ...LOUVER.section);
    }
  }
  for (const u of evenlySpacedAtMost(from, to, revision.fin_spacing)) {
    frames.beam(frontPoint(u, base + FIN.foot, FIN), frontPoint(u, front.top(u) - FIN.head, FIN), ...FIN.section);
  }
  addArchedCanopy(group, frames, detail, revision, materials);
}

function addFlatFrontBody(
  group: Object3D,
  { upper_u_min, upper_u_max, upper_v_min: rear, hall_height: base, upper_height }: HallDetail,
  { upper_front_v: front, side_roof_rise: rise = 0 }: TerminalFacadeRevision,
  { roof }: KaohsiungMaterials,
): Front {
  const springY = base + upper_height - rise;
  const arch = evenlySpaced(1, 0, SIDE_ARCH_PIECES).map(
    (share) => [MathUtils.lerp(rear, front, share), springY + rise * semicircleHeight(2 * share - 1)] as const,
  );
  const body = extrudeAlongX([[rear, base], [front, base], ...arch], upper_u_min, upper_u_max - upper_u_min);
  addSolid(group, 'flat-front-side-arched-upper-body', body, roof);
  return { v: () => front, top: () => springY };
}

function addBowedBody(
  group: Object3D,
  { upper_u_min: from, upper_u_max: to, upper_v_min: rear, upper_v_max, hall_height: base, upper_height }: HallDetail,
  { crown_rise: rise = 0, front_bow: bow = 0 }: TerminalFacadeRevision,
  { roof }: KaohsiungMaterials,
): Front {
  const bulge = (u: number) => Math.sin(Math.PI * MathUtils.inverseLerp(from, to, u));
  const top = (u: number) => base + upper_height - rise + rise * bulge(u);
  const v = (u: number) => upper_v_max + bow * bulge(u);
  const stations = evenlySpaced(from, to, SEGMENTS);
  const frontPoint = (u: number): Point => [u, top(u), v(u)];
  const rearPoint = (u: number): Point => [u, top(u), rear];
  const wallQuad = ([a, b]: readonly [Point, Point]): Quad => [[a[0], base, a[2]], [b[0], base, b[2]], b, a];

  // The crown and the rear are meshes of their own. The same faces in the body, too, would flicker.
  const frontAndSides = edgesOf([rearPoint(from), ...stations.map(frontPoint), rearPoint(to)]).slice(0, -1);
  const walls = frontAndSides.flatMap((edge) => quadCorners(...wallQuad(edge)));
  addSolid(group, 'bowed-upper-body', triangleGeometry(walls), roof);
  const crown = segmentsOf(stations).map(([a, b]): Quad => [rearPoint(a), frontPoint(a), frontPoint(b), rearPoint(b)]);
  addSolid(group, 'curved-upper-crown', smoothGeometry(crown), roof);
  const rearWall = segmentsOf(stations).map(([a, b]) => wallQuad([rearPoint(b), rearPoint(a)]));
  addSolid(group, 'curved-upper-rear', smoothGeometry(rearWall), roof);
  return { v, top };
}

function addArchedCanopy(
  group: Object3D,
  frames: BeamBatch,
  { frieze_u_min, frieze_u_max, frieze_v, upper_v_max }: HallDetail,
  { canopy_bow }: TerminalFacadeRevision,
  { roof }: KaohsiungMaterials,
): void {
  const edge = evenlySpaced(0, 1, SEGMENTS).map((share): Point => {
    const bulge = Math.sin(Math.PI * share);
    const u = MathUtils.lerp(frieze_u_min, frieze_u_max, share);
    return [u, CANOPY.endHeight + CANOPY.rise * bulge, frieze_v + canopy_bow * bulge];
  });
  const wallPoint = ([u, y]: Point): Point => [u, y, upper_v_max];
  const lowerPoint = ([u, y, v]: Point, metres: number): Point => [u, y - metres, v];
  const sheet = smoothGeometry(segmentsOf(edge).map(([a, b]): Quad => [wallPoint(a), a, b, wallPoint(b)]));
  addSolid(group, 'central-arched-canopy', sheet, doubleSidedCopy(roof));
  segmentsOf(edge).forEach(([a, b], k) => {
    frames.beam(lowerPoint(a, CANOPY.edgeBelow), lowerPoint(b, CANOPY.edgeBelow), ...CANOPY.edgeSection);
    if (k % BRACE.segmentSpacing > 0) return;
    frames.beam([a[0], BRACE.footHeight, a[2]], lowerPoint(b, BRACE.below), BRACE.section);
  });
}
