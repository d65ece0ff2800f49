import { type BufferGeometry, MathUtils, Vector3 } from 'three';
import type { AircraftFamily } from '../types/families';
import { noseSections } from '../types/nose-shapes';
import type { AircraftProfile } from '../types/profiles';
import { createSkinCutter } from './skin-cuts';
import { createSkinSurfaces, type SkinKind, type SkinPoint } from './skin-surfaces';
import { aircraftTails, type SectionRow } from './tails';

/** A cross-section of the fuselage in the model frame (x towards the nose), centred at (x, centreY, 0). */
export type FuselageStation = readonly [x: number, halfHeight: number, halfWidth: number, centreY: number];

export type Fuselage = Partial<Record<SkinKind, BufferGeometry>> & { stations: FuselageStation[] };

const MAX_SECTION_GAP_M = 0.85;
const HALF_SEGMENTS = 48; // segments from the top of the fuselage to the bottom, on one side
// x of the cross-sections between nose and tail, as shares of the aircraft's length
const BODY_SECTIONS = [-0.29, 0.04, 0.12, 0.2];
// Extra sections that round a coarsely measured nose tip. Shares of the distance from the tip to the next section.
const TIP_SECTIONS = [0.025, 0.07, 0.15, 0.28, 0.45, 0.67];
const DEFAULT_DECK_RISE_M = 2.05; // height of the 747's upper deck above its round body

/** A nose table is coarse if its second section lies at least this far behind the tip. */
const COARSE_TIP_M = 0.05;

/** Returns the measured cross-sections from the tail tip to the nose tip. */
export function fuselageStations(profile: AircraftProfile, family: AircraftFamily): FuselageStation[] {
  const noseX = profile.length / 2;
  const noseFamily = profile.oversize ? family : (profile.baseFamily ?? family);
  const { stations: noseRows, bodyAspect = 1, bodyCenterY = 0 } = noseSections[noseFamily]!;
  const { aft: tailRows } = aircraftTails[family];
  const toSectionsFromTail = (rowsFromNose: readonly SectionRow[]) =>
    refineRows(rowsFromNose)
      .map((row) => toFuselageSection(row, noseX))
      .reverse();
  if (profile.oversize) {
    const [noseEnd] = noseRows.at(-1)!;
    const rowsBehindNose = tailRows.filter(([distanceFromNose]) => distanceFromNose > noseEnd);
    return toSectionsFromTail([...noseRows, ...rowsBehindNose]);
  }
  // the first tail row of the C-130 repeats the end of its nose
  if (family === 'C130') return toSectionsFromTail([...noseRows, ...tailRows.slice(1)]);

  const tailPart = toSectionsFromTail(tailRows);
  const nosePart = toSectionsFromTail(noseRows);
  const [tailPartEndX] = tailPart.at(-1)!;
  const [nosePartStartX] = nosePart[0];
  const halfWidth = profile.width / 2;
  const middlePart = BODY_SECTIONS.map((share) => share * profile.length)
    .filter((x) => x > tailPartEndX && x < nosePartStartX)
    .map((x): FuselageStation => [x, halfWidth * bodyAspect, halfWidth, bodyCenterY]);
  return [...tailPart, ...middlePart, ...nosePart];
}

/** Returns the cross-sections that the skin is lofted through, tail first. They are at most 0.85 m apart. */
export const fuselageSectionsFor = (profile: AircraftProfile, family: AircraftFamily): FuselageStation[] =>
  fillSectionGaps(fuselageStations(profile, family));

/**
 * Builds the fuselage skin, one geometry per kind of surface, and returns it with the cross-sections it was lofted
 * through.
 */
export function buildFuselage(
  profile: AircraftProfile,
  family: AircraftFamily,
  { model = family }: { model?: string } = {},
): Fuselage {
  const fuselageSections = fuselageSectionsFor(profile, family);
  const surfaces = createSkinSurfaces();
  const cut = createSkinCutter({ profile, family, model, surfaces });
  const rings = loftRings(
    fuselageSections,
    sectionShapeFor(profile, family),
    family === 'DHC6' ? FINE_STEP : SMOOTH_STEP,
  );
  const addTriangle = (a: SkinPoint, b: SkinPoint, c: SkinPoint) => cut([a, b, c]);

  for (let i = 1; i < rings.length; i++) {
    const [aft, fore] = [rings[i - 1], rings[i]];
    for (let k = 0; k < HALF_SEGMENTS; k++) {
      addTriangle(aft[k], aft[k + 1], fore[k]);
      addTriangle(aft[k + 1], fore[k + 1], fore[k]);
    }
  }
  const tailTip = tipPoint(fuselageSections[0], -1);
  const noseTip = tipPoint(fuselageSections.at(-1)!, 1);
  for (let k = 0; k < HALF_SEGMENTS; k++) {
    addTriangle(tailTip, rings[0][k + 1], rings[0][k]);
    addTriangle(noseTip, rings.at(-1)![k], rings.at(-1)![k + 1]);
  }
  return { ...surfaces.geometries(), stations: fuselageSections };
}

function toFuselageSection([d, top, bottom, halfWidth]: SectionRow, noseX: number): FuselageStation {
  return [noseX - d, (top - bottom) / 2, halfWidth, (top + bottom) / 2];
}

/**
 * Inserts a section halfway between each two, on a smooth curve that never overshoots them, and rounds a coarse nose
 * tip.
 */
function refineRows(measuredRows: readonly SectionRow[]): SectionRow[] {
  const rows = [...measuredRows];
  if (rows[0][0] === 0 && rows[1][0] >= COARSE_TIP_M) rows.splice(1, 0, ...roundNoseTip(rows[0], rows[1]));

  const tangents = [1, 2, 3].map((column) => monotoneTangents(rows, column));
  const refined: SectionRow[] = [];
  for (let i = 0; i < rows.length - 1; i++) {
    const [from, to] = [rows[i], rows[i + 1]];
    const gap = to[0] - from[0];
    // value of a cubic Hermite curve halfway between the two sections
    const valueHalfway = (column: 1 | 2 | 3) =>
      (from[column] + to[column]) / 2 + ((tangents[column - 1][i] - tangents[column - 1][i + 1]) * gap) / 8;
    refined.push(from, [from[0] + gap / 2, valueHalfway(1), valueHalfway(2), valueHalfway(3)]);
  }
  refined.push(rows.at(-1)!);
  return refined;
}

/**
 * Returns extra sections behind the nose tip. Their size grows with the square root of the distance, as on a blunt
 * nose.
 */
function roundNoseTip(tip: SectionRow, next: SectionRow): SectionRow[] {
  const centre = (row: SectionRow) => (row[1] + row[2]) / 2;
  const halfHeight = (row: SectionRow) => (row[1] - row[2]) / 2;
  return TIP_SECTIONS.map((share) => {
    const sizeShare = Math.sqrt(share);
    const y = MathUtils.lerp(centre(tip), centre(next), share);
    const sectionHalfHeight = MathUtils.lerp(halfHeight(tip), halfHeight(next), sizeShare);
    return [next[0] * share, y + sectionHalfHeight, y - sectionHalfHeight, MathUtils.lerp(tip[3], next[3], sizeShare)];
  });
}

function monotoneTangents(rows: readonly SectionRow[], column: number): number[] {
  const secants = rows.slice(1).map((row, i) => (row[column] - rows[i][column]) / (row[0] - rows[i][0]));
  const innerTangents = secants.slice(1).map((next, i) => {
    const previous = secants[i];
    return previous * next <= 0 ? 0 : (2 * previous * next) / (previous + next);
  });
  return [secants[0], ...innerTangents, secants.at(-1)!];
}

function fillSectionGaps(sections: readonly FuselageStation[]): FuselageStation[] {
  const filled = [sections[0]];
  for (let i = 1; i < sections.length; i++) {
    const steps = Math.max(1, Math.ceil((sections[i][0] - sections[i - 1][0]) / MAX_SECTION_GAP_M));
    for (let step = 1; step < steps; step++) filled.push(lerpSections(sections[i - 1], sections[i], step / steps));
    filled.push(sections[i]);
  }
  return filled;
}

function lerpSections(from: FuselageStation, to: FuselageStation, t: number): FuselageStation {
  return [
    MathUtils.lerp(from[0], to[0], t),
    MathUtils.lerp(from[1], to[1], t),
    MathUtils.lerp(from[2], to[2], t),
    MathUtils.lerp(from[3], to[3], t),
  ];
}

/**
 * Writes a point of a cross-section's outline into `target`: the one at the angle `theta`, which is 0 at the top and π
 * at the bottom. Between them, z is positive.
 */
type SectionShape = (section: FuselageStation, theta: number, target: Vector3) => void;

function sectionShapeFor(profile: AircraftProfile, family: AircraftFamily): SectionShape {
  const noseX = profile.length / 2;
  if (profile.oversize === 'XL') return doubleLobeShape(noseX, profile.width / 2);
  if (family === 'DHC6') return twinOtterShape(noseX);
  if ((profile.baseFamily ?? family) === '747' && !profile.oversize) return upperDeckShape(profile);
  return setEllipsePoint;
}

const setEllipsePoint: SectionShape = ([x, halfHeight, halfWidth, centreY], theta, target) => {
  target.set(x, centreY + halfHeight * Math.cos(theta), halfWidth * Math.sin(theta));
};

/**
 * Returns the cross-section of a 747: an ellipse with the upper deck on top. In the nose, the measured sections already
 * include the upper deck, so it is added only behind the nose.
 */
function upperDeckShape(profile: AircraftProfile): SectionShape {
  const noseX = profile.length / 2;
  const bodyRadius = profile.width / 2;
  const { stations: noseRows, humpTop = 0 } = noseSections['747']!;
  const [noseEnd] = noseRows.at(-1)!;
  const { humpEnd: deckEnd = 29, humpTaper: taperLength = 6 } = profile;
  const deckRise = humpTop - bodyRadius || DEFAULT_DECK_RISE_M;
  return (section, theta, target) => {
    setEllipsePoint(section, theta, target);
    const [x, halfHeight, , centreY] = section;
    const distanceFromNose = noseX - x;
    if (distanceFromNose <= noseEnd) return;
    const deckShare = 1 - MathUtils.smoothstep(distanceFromNose, deckEnd - taperLength, deckEnd);
    const deckTop = bodyRadius + deckRise * deckShare;
    const ellipseTop = centreY + halfHeight;
    target.y += Math.max(0, deckTop - ellipseTop) * Math.max(0, Math.cos(theta)) ** 2;
  };
}

/** Returns the cross-section of the BelugaXL: a wide cargo hold above the body of an A330. */
function doubleLobeShape(noseX: number, bodyRadius: number): SectionShape {
  const joinTheta = (2 * Math.PI) / 3;
  return (section, theta, target) => {
    setEllipsePoint(section, theta, target);
    const [x, halfHeight, halfWidth, centreY] = section;
    const distanceFromNose = noseX - x;
    const lobesWeight =
      MathUtils.smoothstep(distanceFromNose, 5.8, 10.5) * (1 - MathUtils.smoothstep(distanceFromNose, 43, 55));
    if (lobesWeight === 0) return;
    const lowerRadius = Math.min(bodyRadius, 0.84 * halfWidth);
    let y: number;
    let z: number;
    if (theta <= joinTheta) {
      const top = centreY + halfHeight;
      const joinAngle = Math.PI - Math.asin(Math.min(0.99, lowerRadius / halfWidth));
      const angle = (theta / joinTheta) * joinAngle;
      const arcRadius = top / (1 - Math.cos(joinAngle)); // so that the two lobes meet on the fuselage axis, at y = 0
      y = top - arcRadius + arcRadius * Math.cos(angle);
      z = halfWidth * Math.sin(angle);
    } else {
      const angle = ((theta - joinTheta) / (Math.PI - joinTheta)) * (Math.PI / 2);
      y = (centreY - halfHeight) * Math.sin(angle);
      z = lowerRadius * Math.cos(angle);
    }
    target.y = MathUtils.lerp(target.y, y, lobesWeight);
    target.z = MathUtils.lerp(target.z, z, lobesWeight);
  };
}

/**
 * The windscreen of the Twin Otter. From `blendFromM` to `footM`, the skin changes from its usual shape to that of the
 * windscreen, and from `topM` to `blendToM` it changes back. These four are distances behind the nose tip. `lengthM` is
 * the distance from `footM` to `topM`, and `halfArc` the angle from the top of the fuselage to the side edge of the
 * windscreen.
 */
const TWIN_OTTER_WINDSCREEN = {
  blendFromM: 1.45,
  footM: 2,
  lengthM: 0.3,
  topM: 2.3,
  blendToM: 3.55,
  halfArc: Math.PI / 3,
};

/** Returns the cross-section of the Twin Otter, with its upright windscreen above a low nose. */
function twinOtterShape(noseX: number): SectionShape {
  const { blendFromM, footM, lengthM, topM, blendToM, halfArc } = TWIN_OTTER_WINDSCREEN;
  const windscreenPoint = new Vector3();
  return (section, theta, target) => {
    setEllipsePoint(section, theta, target);
    const distanceFromNose = noseX - section[0];
    const frontFade = MathUtils.smoothstep(distanceFromNose, blendFromM, footM);
    const rearFade = 1 - MathUtils.smoothstep(distanceFromNose, topM, blendToM);
    const sideFade = 1 - MathUtils.smoothstep(theta, halfArc, Math.PI / 2);
    const windscreenWeight = frontFade * rearFade * sideFade;
    if (windscreenWeight === 0) return;
    const sideShare = Math.min(1, theta / halfArc);
    const heightShare = MathUtils.clamp((distanceFromNose - footM) / lengthM, 0, 1);
    windscreenPoint.set(
      noseX - (footM + lengthM * heightShare + 0.4 * sideShare),
      0.67 + 0.37 * heightShare - 0.14 * sideShare,
      0.72 * sideShare,
    );
    target.lerp(windscreenPoint, windscreenWeight);
    // Behind the windscreen, its slope fades out faster than the rest of its shape. Otherwise x would not decrease
    // steadily from section to section, and the skin would fold.
    if (distanceFromNose > topM)
      target.x = section[0] - 0.4 * sideShare * sideFade * ((blendToM - distanceFromNose) / 1.25) ** 2;
  };
}

/**
 * Distances between the skin points that a normal is computed from: `along` in metres, `around` in radians. Large ones
 * smooth the normals across sections; small ones keep edges sharp.
 */
type NormalStep = { along: number; around: number };
const SMOOTH_STEP: NormalStep = { along: 0.015, around: 0.002 };
const FINE_STEP: NormalStep = { along: 0.0001, around: 0.0001 };

/** Returns the right half of every ring, from top to bottom. */
function loftRings(sections: readonly FuselageStation[], shape: SectionShape, step: NormalStep): SkinPoint[][] {
  const point = new Vector3();
  const tangentAlong = new Vector3();
  const tangentAround = new Vector3();
  const start = new Vector3();
  const shapeBothSides: SectionShape = (section, theta, out) => {
    const rightTheta = theta < 0 ? -theta : theta > Math.PI ? 2 * Math.PI - theta : theta;
    shape(section, rightTheta, out);
    if (rightTheta !== theta) out.z = -out.z;
  };
  return sections.map((section, i) => {
    const aft = interpolateSection(sections, i, section[0] - step.along);
    const fore = interpolateSection(sections, i, section[0] + step.along);
    return Array.from({ length: HALF_SEGMENTS + 1 }, (_, k): SkinPoint => {
      const theta = (k / HALF_SEGMENTS) * Math.PI;
      shape(section, theta, point);
      shape(aft, theta, start);
      shape(fore, theta, tangentAlong);
      tangentAlong.sub(start);
      shapeBothSides(section, theta - step.around, start);
      shapeBothSides(section, theta + step.around, tangentAround);
      const normal = tangentAround.sub(start).cross(tangentAlong).normalize();
      const z = k === 0 || k === HALF_SEGMENTS ? 0 : point.z; // both halves of the skin meet in the symmetry plane
      return [point.x, point.y, z, normal.x, normal.y, normal.z];
    });
  });
}

/**
 * Interpolates the cross-section at x. The search starts at the index `startIndex`. Beyond the ends of the fuselage,
 * returns the end section.
 */
function interpolateSection(sections: readonly FuselageStation[], startIndex: number, x: number): FuselageStation {
  let i = startIndex;
  while (i > 0 && sections[i][0] > x) i--;
  while (i < sections.length - 1 && sections[i + 1][0] < x) i++;
  if (i === sections.length - 1 || x <= sections[i][0]) return sections[i];
  const gap = sections[i + 1][0] - sections[i][0];
  return lerpSections(sections[i], sections[i + 1], (x - sections[i][0]) / gap);
}

/** Interpolates the cross-section at x. Beyond the ends of the fuselage, returns the end section. */
export const fuselageSectionAt = (sections: readonly FuselageStation[], x: number) =>
  interpolateSection(sections, 0, x);

/** Returns half the width of the fuselage at a point of its side view, or 0 above and below it. */
export function halfWidthAt(sections: readonly FuselageStation[], x: number, y: number): number {
  const [, halfHeight, halfWidth, centreY] = fuselageSectionAt(sections, x);
  return halfWidth * Math.sqrt(Math.max(0, 1 - ((y - centreY) / halfHeight) ** 2));
}

/** Returns the height of the fuselage's top at x. */
export function roofAt(sections: readonly FuselageStation[], x: number): number {
  const [, halfHeight, , centreY] = fuselageSectionAt(sections, x);
  return centreY + halfHeight;
}

function tipPoint([x, , , centreY]: FuselageStation, normalX: -1 | 1): SkinPoint {
  return [x, centreY, 0, normalX, 0, 0];
}
