import { type Material, MathUtils, type Object3D } from 'three';
import { evenlySpaced, range, segmentsOf } from '../../../core/plan';
import type { Point } from '../../../scene/blocks/geometry/merged-shapes';
import type { BeamBatch } from '../kit/instances';
import { addSolid, quadCorners, triangleGeometry } from '../kit/meshes';
import {
  buildSmoothSurface,
  evenlySpacedWithMaxGap,
  extrudeAlongX,
  type Quad,
  semicircleHeight,
} from '../kit/profiles';
import type { KaohsiungMaterials } from '../materials';
import type { HallDetail } from './hall-dimensions';
import { doubleSidedCopy, terminalGlass } from './materials';
import type { FacadeDimensions } from './records';

const SEGMENTS = 24;
const SIDE_ARCH_PIECES = 48;
// Metres. The floor is the roof of the lower hall.
const GLASS = { fromFront: 0.12, aboveFloor: 0.3, belowTop: 0.4 };
const LOUVER = { fromFront: 0.35, aboveFloor: 0.5, belowTop: 0.7, section: [0.32, 0.65] } as const;
const FIN = { fromFront: 0.5, aboveFloor: 0.1, belowTop: 0.15, section: [0.55, 0.8] } as const;
const CANOPY = { endHeight: 17.9, rise: 1, edgeBeamDrop: 0.1, edgeBeamSection: [0.32, 0.38] } as const;
const BRACE = { segmentSpacing: 3, footHeight: 17.25, topDrop: 0.2, section: 0.16 };

/** The upper hall in the terminal's coordinates: `west` and `east` are x, `rear` and `front` are z. */
type UpperHall = { west: number; east: number; rear: number; front: number; floorY: number; topY: number };
/** For each x along the hall's front: the front's z, and the height of its top. */
type HallFront = { frontZAt(x: number): number; frontTopYAt(x: number): number };

/**
 * Builds the upper hall with its louvres and canopy. `facade.upper_profile` chooses between a flat front with arched
 * sides, and a front and a roof that bulge in the middle.
 */
export function buildArchedUpperHall(
  group: Object3D,
  frames: BeamBatch,
  detail: HallDetail,
  facade: FacadeDimensions,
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
  const addBody = facade.upper_profile === 'flat-front-side-arch' ? addFlatFrontBody : addBowedBody;
  const { frontZAt, frontTopYAt } = addBody(group, hall, facade, materials.roof);
  const { west, east, floorY, topY } = hall;
  const pointOutsideFront = (x: number, y: number, distanceOut: number): Point => [x, y, frontZAt(x) + distanceOut];

  const segments = segmentsOf(evenlySpaced(west, east, SEGMENTS));
  const glassFoot = (x: number) => pointOutsideFront(x, floorY + GLASS.aboveFloor, GLASS.fromFront);
  const glassHead = (x: number) => pointOutsideFront(x, frontTopYAt(x) - GLASS.belowTop, GLASS.fromFront);
  const panes = segments.map(([from, to]): Quad => [glassFoot(from), glassFoot(to), glassHead(to), glassHead(from)]);
  addSolid(group, 'bowed-upper-glass', buildSmoothSurface(panes), terminalGlass(materials));

  for (const y of range(floorY + LOUVER.aboveFloor, topY - LOUVER.belowTop, facade.louver_spacing)) {
    for (const [from, to] of segments) {
      const isAboveTop = y >= frontTopYAt(from) || y >= frontTopYAt(to);
      if (isAboveTop) continue;
      frames.beam(
        pointOutsideFront(from, y, LOUVER.fromFront),
        pointOutsideFront(to, y, LOUVER.fromFront),
        ...LOUVER.section,
      );
    }
  }
  for (const x of evenlySpacedWithMaxGap(west, east, facade.fin_spacing)) {
    const [foot, head] = [floorY + FIN.aboveFloor, frontTopYAt(x) - FIN.belowTop];
    frames.beam(pointOutsideFront(x, foot, FIN.fromFront), pointOutsideFront(x, head, FIN.fromFront), ...FIN.section);
  }
  addArchedCanopy(group, frames, detail, facade, materials);
}

/** Adds a body with a flat front and arched sides. The arches begin `rise` metres below the top of the hall. */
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
  return { frontZAt: () => front, frontTopYAt: () => archFootY };
}

/** Adds a body whose front and top bulge: the front by `bow` metres, the top by `rise`. */
function addBowedBody(
  group: Object3D,
  { west, east, rear, front, floorY, topY }: UpperHall,
  { crown_rise: rise = 0, front_bow: bow = 0 }: FacadeDimensions,
  roof: Material,
): HallFront {
  // 1 in the middle, 0 at the ends
  const bulgeAt = (x: number) => Math.sin(Math.PI * MathUtils.inverseLerp(west, east, x));
  const frontTopYAt = (x: number) => topY - rise + rise * bulgeAt(x);
  const frontZAt = (x: number) => front + bow * bulgeAt(x);
  const frontTop = (x: number): Point => [x, frontTopYAt(x), frontZAt(x)];
  const rearTop = (x: number): Point => [x, frontTopYAt(x), rear];
  const footBelow = ([x, , z]: Point): Point => [x, floorY, z];
  const wallBelow = ([from, to]: readonly [Point, Point]): Quad => [footBelow(from), footBelow(to), to, from];

  // The body has no top and no rear, because they are meshes of their own. Faces that are drawn twice would flicker.
  const positions = evenlySpaced(west, east, SEGMENTS);
  const topOfFrontAndSides = [rearTop(west), ...positions.map(frontTop), rearTop(east)];
  const walls = segmentsOf(topOfFrontAndSides).flatMap((edge) => quadCorners(...wallBelow(edge)));
  addSolid(group, 'bowed-upper-body', triangleGeometry(walls), roof);
  const segments = segmentsOf(positions);
  const crown = segments.map(([from, to]): Quad => [rearTop(from), frontTop(from), frontTop(to), rearTop(to)]);
  addSolid(group, 'curved-upper-crown', buildSmoothSurface(crown), roof);
  const rearWall = segments.map(([from, to]) => wallBelow([rearTop(to), rearTop(from)]));
  addSolid(group, 'curved-upper-rear', buildSmoothSurface(rearWall), roof);
  return { frontZAt, frontTopYAt };
}

function addArchedCanopy(
  group: Object3D,
  frames: BeamBatch,
  { frieze_u_min: west, frieze_u_max: east, frieze_v: edgeZ, upper_v_max: wallZ }: HallDetail,
  { canopy_bow }: FacadeDimensions,
  { roof }: KaohsiungMaterials,
): void {
  const edge = evenlySpaced(0, 1, SEGMENTS).map((share): Point => {
    const bulge = Math.sin(Math.PI * share);
    const x = MathUtils.lerp(west, east, share);
    return [x, CANOPY.endHeight + CANOPY.rise * bulge, edgeZ + canopy_bow * bulge];
  });
  const wallPoint = ([x, y]: Point): Point => [x, y, wallZ];
  const sheet = buildSmoothSurface(
    segmentsOf(edge).map(([from, to]): Quad => [wallPoint(from), from, to, wallPoint(to)]),
  );
  addSolid(group, 'central-arched-canopy', sheet, doubleSidedCopy(roof));
  const lowered = ([x, y, z]: Point, metres: number): Point => [x, y - metres, z];
  segmentsOf(edge).forEach(([from, to], k) => {
    frames.beam(lowered(from, CANOPY.edgeBeamDrop), lowered(to, CANOPY.edgeBeamDrop), ...CANOPY.edgeBeamSection);
    const hasBrace = k % BRACE.segmentSpacing === 0;
    if (hasBrace) frames.beam([from[0], BRACE.footHeight, from[2]], lowered(to, BRACE.topDrop), BRACE.section);
  });
}
