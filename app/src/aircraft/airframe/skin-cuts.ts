import { grownHull } from '../placement/grown-hull';
import type { AircraftFamily } from '../types/families';
import { noseSections } from '../types/nose-shapes';
import { type AircraftProfile, baseFamilyOf } from '../types/profiles';
import { type CutPolygon, cutPiece, type HalfSpace, halfSpacesOf, splitPiece } from './cut-polygons';
import { aircraftDoorsFor, cabinWindowsFor, doorCutPolygons, windowCutPolygons } from './doors-windows';
import type { Side, SkinKind, SkinPoint, SkinSurfaces } from './skin-surfaces';
import type { SidePoint } from './tails';

type SkinCutterOptions = {
  profile: AircraftProfile;
  family: AircraftFamily;
  model: string; // type designator
  surfaces: SkinSurfaces;
};

const PANE_ROUNDING_M = 0.025;
const CENTRE_POST_HALF_WIDTH_M = 0.055; // of the post in the middle of the windscreen
const SURROUND_DESIGNATORS = /^(A20N|A21N|A320NEO|A321NEO|A338|A339|A330NEO|A330800|A330900)$/;

type Outline = readonly SidePoint[];

// Seams are thin polygons in side view: metres behind the nose tip, and above the axis. Their widths are chosen by eye.
// biome-ignore format: tables
const BELUGA_XL_NOSE_DOOR: readonly Outline[] = [
  [[2.2, 0.018], [9.4, 0.018], [9.4, -0.018], [2.2, -0.018]],
  [[9.38, 0], [9.43, 0], [13.2, 7.9], [13.15, 7.9]],
];
const CARGO_NOSE_HINGE: Outline = [
  [4.72, 3.3],
  [5.14, 2.03],
  [3.35, -3.3],
];
const CARGO_NOSE_SEAM_HALF_WIDTH_M = 0.025;
// biome-ignore format: tables
const C130_RAMP: readonly Outline[] = [
  [[18.8, -0.9], [18.83, -0.9], [18.83, -2.2], [18.8, -2.2]],
  [[18.8, -0.9], [25, 1.15], [25, 1.12], [18.8, -0.93]],
];
// biome-ignore format: a table
const C130_RADOME: Outline = [[0, 0.4], [1.38, 0.4], [2, -1.74], [1.1, -2.5], [0, -2.5]];

/** Whether the cockpit windows have a dark surround. Apart from this, the skins of a family's types are the same. */
export function hasCockpitSurround(family: AircraftFamily, designator: string): boolean {
  const text = designator.toUpperCase().replace(/[\s_-]/g, '');
  return family === 'A350' || family.endsWith('neo') || SURROUND_DESIGNATORS.test(text);
}

/**
 * Returns all polygons to cut out of a fuselage, in the model frame. Where two overlap, the first one in the list wins.
 */
function fuselageCutPolygons(profile: AircraftProfile, family: AircraftFamily, hasSurround: boolean): CutPolygon[] {
  const toModelFrame = (outline: Outline) =>
    outline.map(([fromNose, y]): SidePoint => [profile.length / 2 - fromNose, y]);
  const { panes, paneOptions, rounding = PANE_ROUNDING_M } = noseFor(profile, family);
  const paneOutlines = panes.map(toModelFrame);
  const paneCuts = paneOutlines.map(
    (outline, i): CutPolygon => ({ polygon: roundCorners(outline, rounding), ...paneOptions?.[i] }),
  );
  const surroundCuts: CutPolygon[] = hasSurround
    ? [{ polygon: cockpitSurroundOutline(paneOutlines.flat(), baseFamilyOf(profile, family)), mask: true }]
    : [];
  const radomeCuts: CutPolygon[] = family === 'C130' ? [{ polygon: toModelFrame(C130_RADOME), tag: 'radome' }] : [];
  const seamCuts = cargoDoorSeamsFor(profile, family).map(
    (seam): CutPolygon => ({ polygon: toModelFrame(seam), tag: 'doorSeam' }),
  );
  const doors = aircraftDoorsFor(profile, family);
  const windows = cabinWindowsFor(profile, family, doors);
  return [
    ...paneCuts,
    ...surroundCuts,
    ...radomeCuts,
    ...seamCuts,
    ...doorCutPolygons(doors),
    ...windowCutPolygons(windows),
  ];
}

/** Returns the seams of large cargo doors in the nose or tail. */
function cargoDoorSeamsFor(profile: AircraftProfile, family: AircraftFamily): readonly Outline[] {
  if (family === 'BelugaXL') return BELUGA_XL_NOSE_DOOR;
  if (family === 'C130') return C130_RAMP;
  return profile.noseCargoDoor ? cargoNoseSeams() : [];
}

/**
 * Returns a function that cuts one skin triangle into the kinds of surface that it covers, and adds the pieces to
 * `surfaces`. It expects triangles of the right side and adds them to both sides.
 */
export function createSkinCutter({ profile, family, model, surfaces }: SkinCutterOptions) {
  const hasSurround = hasCockpitSurround(family, model);
  const { centrePost: postHalfWidth = CENTRE_POST_HALF_WIDTH_M } = noseFor(profile, family);
  const besideWindscreenPost: HalfSpace = [0, 0, 1, -postHalfWidth];
  const cuts = fuselageCutPolygons(profile, family, hasSurround).map(prepareCut);

  // The fuselage loft passes its triangles ring by ring. So the cuts between two rings are looked up once for all
  // triangles between them.
  let nearby: { minX: number; maxX: number; cuts: PreparedCut[] } | undefined;
  /** Returns all cuts that overlap a range of x, and maybe some more. */
  function cutsNear(minX: number, maxX: number): readonly PreparedCut[] {
    if (!nearby || minX < nearby.minX || maxX > nearby.maxX) {
      nearby = { minX, maxX, cuts: cuts.filter((cut) => cut.minX < maxX && cut.maxX > minX) };
    }
    return nearby.cuts;
  }

  function addToSurface(kind: SkinKind, piece: Piece, sides: readonly Side[]): void {
    for (const side of sides) surfaces.addPolygon(kind, piece, side);
  }

  function addCutPiece({ surfaceKindInside }: PreparedCut, piece: Piece, sides: readonly Side[]): void {
    if (surfaceKindInside === 'dividedWindscreen') addWindscreenPiece(piece, sides);
    else addToSurface(surfaceKindInside, piece, sides);
  }

  function addWindscreenPiece(piece: Piece, sides: readonly Side[]): void {
    const [pane, post] = splitPiece(piece, besideWindscreenPost);
    if (pane) addToSurface('glass', pane, sides);
    if (post) addToSurface(hasSurround ? 'mask' : 'body', post, sides);
  }

  function addCutTriangle(triangle: Piece, overlappingCuts: readonly PreparedCut[], sides: readonly Side[]): void {
    let pieces = [triangle];
    for (const cut of overlappingCuts) {
      const isOnOtherSide = cut.onlySide !== undefined && !sides.includes(cut.onlySide);
      if (isOnOtherSide) continue;
      const remainingPieces: Piece[] = [];
      for (const piece of pieces) {
        const { inside, outside } = cutPiece(piece, cut.halfSpaces);
        if (inside) addCutPiece(cut, inside, sides);
        remainingPieces.push(...outside);
      }
      pieces = remainingPieces;
      if (pieces.length === 0) return;
    }
    for (const piece of pieces) addToSurface('body', piece, sides);
  }

  const overlappingCuts: PreparedCut[] = [];
  return (triangle: Piece): void => {
    const [a, b, c] = triangle;
    const minX = Math.min(a[0], b[0], c[0]);
    const maxX = Math.max(a[0], b[0], c[0]);
    const minY = Math.min(a[1], b[1], c[1]);
    const maxY = Math.max(a[1], b[1], c[1]);
    overlappingCuts.length = 0;
    let sidesAreEqual = true;
    for (const cut of cutsNear(minX, maxX)) {
      if (cut.minY >= maxY || cut.maxY <= minY || cut.minX >= maxX || cut.maxX <= minX) continue;
      overlappingCuts.push(cut);
      if (cut.onlySide) sidesAreEqual = false;
    }
    if (sidesAreEqual) {
      addCutTriangle(triangle, overlappingCuts, BOTH_SIDES);
    } else {
      addCutTriangle(triangle, overlappingCuts, LEFT);
      addCutTriangle(triangle, overlappingCuts, RIGHT);
    }
  };
}

const LEFT: readonly Side[] = [-1];
const RIGHT: readonly Side[] = [1];
const BOTH_SIDES: readonly Side[] = [-1, 1];

type Piece = readonly SkinPoint[];
/** A cut polygon in the form in which it is applied to the triangles. */
type PreparedCut = {
  /** The surface inside the polygon. A divided windscreen is glass with the centre post in its middle. */
  surfaceKindInside: SkinKind | 'dividedWindscreen';
  /** Missing if both sides are cut. */
  onlySide?: Side;
  halfSpaces: HalfSpace[];
  minX: number;
  maxX: number;
  minY: number;
  maxY: number;
};

function prepareCut(cut: CutPolygon): PreparedCut {
  const xs = cut.polygon.map(([x]) => x);
  const ys = cut.polygon.map(([, y]) => y);
  return {
    surfaceKindInside: surfaceKindInsideOf(cut),
    onlySide: cut.side,
    halfSpaces: halfSpacesOf(cut),
    minX: Math.min(...xs),
    maxX: Math.max(...xs),
    minY: Math.min(...ys),
    maxY: Math.max(...ys),
  };
}

function surfaceKindInsideOf(cut: CutPolygon): PreparedCut['surfaceKindInside'] {
  const { tag: surfaceKind, mask: isCockpitSurround, noCentrePost: isUndivided } = cut;
  if (isCockpitSurround) return 'mask';
  const isCockpitWindow = surfaceKind === undefined;
  if (!isCockpitWindow) return surfaceKind;
  return isUndivided ? 'glass' : 'dividedWindscreen';
}

function noseFor(profile: AircraftProfile, family: AircraftFamily) {
  return noseSections[family] ?? noseSections[baseFamilyOf(profile, family)]!;
}

/**
 * Rounds the corners of an outline. Each curve begins `radius` before its corner, or at 22 % of the edge if that is
 * nearer.
 */
function roundCorners(outline: Outline, radius: number): SidePoint[] {
  return outline.flatMap((corner, i) => {
    const from = pointTowards(corner, outline.at(i - 1)!, radius);
    const to = pointTowards(corner, outline[(i + 1) % outline.length], radius);
    return [0, 1 / 3, 2 / 3, 1].map((t): SidePoint => {
      const curvePoint = (axis: 0 | 1) =>
        (1 - t) ** 2 * from[axis] + 2 * t * (1 - t) * corner[axis] + t ** 2 * to[axis];
      return [curvePoint(0), curvePoint(1)];
    });
  });
}

function pointTowards([x, y]: SidePoint, [toX, toY]: SidePoint, distance: number): SidePoint {
  const share = Math.min(0.22, distance / Math.hypot(toX - x, toY - y));
  return [x + (toX - x) * share, y + (toY - y) * share];
}

function cockpitSurroundOutline(corners: Outline, baseFamily: AircraftFamily): SidePoint[] {
  const margin = baseFamily === 'A350' ? 0.14 : 0.12;
  return grownHull(corners, margin);
}

/** Returns the edge of the nose that swings up, as one thin polygon per straight part. */
function cargoNoseSeams(): Outline[] {
  const halfWidth = CARGO_NOSE_SEAM_HALF_WIDTH_M;
  return CARGO_NOSE_HINGE.slice(1).map(([nextFromNose, nextY], i) => {
    const [fromNose, y] = CARGO_NOSE_HINGE[i];
    return [
      [fromNose - halfWidth, y],
      [fromNose + halfWidth, y],
      [nextFromNose + halfWidth, nextY],
      [nextFromNose - halfWidth, nextY],
    ];
  });
}
