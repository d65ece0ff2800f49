import { BufferAttribute, BufferGeometry, MathUtils, Mesh } from 'three';
import type { AircraftFamily } from '../types/families';
import { aircraftPlanforms } from '../types/planforms';
import type { AircraftProfile } from '../types/profiles';
import type { AirframeBuild } from './build';
import { createExtrudedPlate } from './extruded-plate';
import type { Side } from './skin-surfaces';
import { type AircraftTail, aircraftTails, type SidePoint } from './tails';
import { buildLiftingSurface, type WingStation } from './wings';

const TAIL_STEPS = 20;
const FIN_STRIPS = 16;
const MAX_STRAIGHT_CORNERS = 4; // a dorsal fin with more corners has a curved edge
const MAX_GAP_M = 0.3;
const FIN_OVERLAP_M = 0.05;
const FIN_HALF_THICKNESS_M = { root: 0.16, tip: 0.07 };

type Point = readonly [x: number, y: number, z: number];

/** Returns the sections of one half of the horizontal tail, from root to tip. */
function horizontalTailPlanFor(profile: AircraftProfile, family: AircraftFamily): { surfaceStations: WingStation[] } {
  const { rootLE, rootTE, tipLE, tipTE, y, rise } = aircraftTails[family].horizontal;
  const halfSpan = aircraftPlanforms[family].tailSpan / 2;
  return {
    surfaceStations: Array.from({ length: TAIL_STEPS + 1 }, (_, k) => {
      const t = k / TAIL_STEPS;
      return {
        z: t * halfSpan,
        y: y + rise * t,
        leading: profile.length / 2 - MathUtils.lerp(rootLE, tipLE, t) - tipRoundingAt(t),
        trailing: profile.length / 2 - MathUtils.lerp(rootTE, tipTE, t) + tipRoundingAt(t),
      };
    }),
  };
}

/** Returns by how much an edge curves inwards near the tip, metres. `t` runs from 0 at the root to 1 at the tip. */
function tipRoundingAt(t: number): number {
  const roundedShare = Math.max(0, (t - 0.9) / 0.1);
  return 0.05 * Math.sin((roundedShare * Math.PI) / 2);
}

export function addTailplane({ profile, family, parts }: AirframeBuild, side: Side): void {
  const section = { ...profile, airfoilThickness: 0.075, airfoilCamber: 0 };
  parts.add('secondary', () => buildLiftingSurface(horizontalTailPlanFor(profile, family), section, side));
}

/**
 * Adds the fin and the dorsal fin in front of it as a mesh of their own, so that a livery can paint each face, also on
 * the simplified model.
 */
export function addVerticalTail({ model, profile, family, materials, castsShadow }: AirframeBuild): void {
  const noseX = profile.length / 2;
  const { fin, dorsal } = aircraftTails[family];
  const geometry = createFinGeometry(
    fin.map(([fromNose, y]) => [noseX - fromNose, y]),
    dorsal && createDorsalFin(dorsal, fin, noseX),
  );
  const mesh = new Mesh(geometry, [materials.tailLeft, materials.tailRight, materials.tailEdge]);
  mesh.name = 'Airline vertical tail';
  mesh.castShadow = castsShadow;
  model.add(mesh);
}

function createDorsalFin(corners: readonly SidePoint[], fin: AircraftTail['fin'], noseX: number): BufferGeometry {
  const isCurved = corners.length > MAX_STRAIGHT_CORNERS;
  // The curved outlines already end inside the fin.
  const outline = isCurved ? corners : corners.map((corner) => extendIntoFin(corner, fin));
  return createExtrudedPlate(
    outline.map(([fromNose, y]): Point => [noseX - fromNose, y, 0]),
    0.19,
    'z',
  );
}

/**
 * Returns a corner of the dorsal fin. If it lies just ahead of the main fin, it is moved into the main fin, so that no
 * gap is visible between them.
 */
function extendIntoFin(dorsalFinCorner: SidePoint, [finRoot, finTip]: AircraftTail['fin']): SidePoint {
  const [fromNose, y] = dorsalFinCorner;
  const leadingEdgeFromNose = MathUtils.mapLinear(y, finRoot[1], finTip[1], finRoot[0], finTip[0]);
  const gap = leadingEdgeFromNose - fromNose;
  return gap > 0 && gap < MAX_GAP_M ? [leadingEdgeFromNose + FIN_OVERLAP_M, y] : dorsalFinCorner;
}

/** Adds the Belugas' fins at the tips of the horizontal tail. */
export function addAuxiliaryFins({ profile, family, planform, parts }: AirframeBuild): void {
  const { auxiliary } = aircraftTails[family];
  if (!auxiliary) return;
  for (const side of [-1, 1]) {
    const z = (side * planform.tailSpan) / 2;
    const outline = auxiliary.map(([fromNose, y]): Point => [profile.length / 2 - fromNose, y, z]);
    parts.add('body', () => createExtrudedPlate(outline, 0.14, 'z'));
  }
}

/**
 * Corners of the fin, with half its thickness as z: root and tip of the leading edge, tip and root of the trailing
 * edge.
 */
type FinCorners = readonly [rootLeading: Point, tipLeading: Point, tipTrailing: Point, rootTrailing: Point];

/**
 * Builds the fin as a thin slab with three material groups: left face, right face, and the edges with the dorsal fin.
 * `outline` has the corners in the order of `FinCorners`.
 */
function createFinGeometry(
  outline: readonly (readonly [x: number, y: number])[],
  dorsalFin: BufferGeometry | undefined,
): BufferGeometry {
  const { root, tip } = FIN_HALF_THICKNESS_M;
  const [rootLeading, tipLeading, tipTrailing, rootTrailing] = outline;
  const corners: FinCorners = [
    [...rootLeading, root],
    [...tipLeading, tip],
    [...tipTrailing, tip],
    [...rootTrailing, root],
  ];
  const leftFace = finFaceVertices(corners, -1);
  const rightFace = finFaceVertices(corners, 1);
  const slab = [...leftFace, ...rightFace, ...finEdgeVertices(corners)];
  const positions = new Float32Array([...slab.flat(), ...(dorsalFin?.attributes.position.array ?? [])]);
  const vertexCount = positions.length / 3;
  const uvs = new Float32Array(2 * vertexCount);
  uvs.set(slab.flatMap((vertex) => finUv(vertex, corners)));

  const geometry = new BufferGeometry()
    .setAttribute('position', new BufferAttribute(positions, 3))
    .setAttribute('uv', new BufferAttribute(uvs, 2));
  const edgesStart = leftFace.length + rightFace.length;
  geometry.addGroup(0, leftFace.length, 0);
  geometry.addGroup(leftFace.length, rightFace.length, 1);
  geometry.addGroup(edgesStart, vertexCount - edgesStart, 2);
  geometry.computeVertexNormals();
  return geometry;
}

/** Returns the triangles of one face of the fin, in strips from root to tip. */
function finFaceVertices([rootLeading, tipLeading, tipTrailing, rootTrailing]: FinCorners, side: Side): Point[] {
  const pointOnEdge = (root: Point, tip: Point, t: number): Point => [
    MathUtils.lerp(root[0], tip[0], t),
    MathUtils.lerp(root[1], tip[1], t),
    side * MathUtils.lerp(root[2], tip[2], t),
  ];
  return Array.from({ length: FIN_STRIPS }, (_, k) => {
    const [low, high] = [k / FIN_STRIPS, (k + 1) / FIN_STRIPS];
    const lowLeading = pointOnEdge(rootLeading, tipLeading, low);
    const highLeading = pointOnEdge(rootLeading, tipLeading, high);
    const lowTrailing = pointOnEdge(rootTrailing, tipTrailing, low);
    const highTrailing = pointOnEdge(rootTrailing, tipTrailing, high);
    return side === 1
      ? quadVertices(lowLeading, highLeading, highTrailing, lowTrailing)
      : quadVertices(lowLeading, lowTrailing, highTrailing, highLeading);
  }).flat();
}

/** Returns the triangles that join the two faces of the fin. */
function finEdgeVertices(corners: FinCorners): Point[] {
  const mirror = ([x, y, z]: Point): Point => [x, y, -z];
  return corners.flatMap((from, i) => {
    const to = corners[(i + 1) % corners.length];
    return quadVertices(from, mirror(from), mirror(to), to);
  });
}

const quadVertices = (a: Point, b: Point, c: Point, d: Point): Point[] => [a, b, c, a, c, d];

/**
 * Returns the texture coordinates of a point of the fin. On the right face, u runs from the trailing to the leading
 * edge, so that artwork is not mirrored.
 */
function finUv(
  [x, y, z]: Point,
  [rootLeading, tipLeading, tipTrailing, rootTrailing]: FinCorners,
): [u: number, v: number] {
  // how far up the point lies on each edge of the fin, from 0 at the root to 1 at the tip
  const leadingShare = MathUtils.clamp((y - rootLeading[1]) / (tipLeading[1] - rootLeading[1]), 0, 1);
  const trailingShare = MathUtils.clamp((y - rootTrailing[1]) / (tipTrailing[1] - rootTrailing[1]), 0, 1);
  const leadingX = MathUtils.lerp(rootLeading[0], tipLeading[0], leadingShare);
  const trailingX = MathUtils.lerp(rootTrailing[0], tipTrailing[0], trailingShare);
  const shareBehindLeadingEdge = (leadingX - x) / (leadingX - trailingX || 1);
  const isRightFace = z > 0;
  return [isRightFace ? 1 - shareBehindLeadingEdge : shareBehindLeadingEdge, trailingShare];
}
