import { type BufferGeometry, MathUtils, Vector3 } from 'three';
import type { AircraftFamily } from '../types/families';
import { noseSections } from '../types/nose-shapes';
import { type AircraftProfile, baseFamilyOf } from '../types/profiles';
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
/**
 * The two lobes of the BelugaXL. They begin, are complete, shrink and end at these distances behind the nose tip.
 * `joinTheta` is the angle from the top at which the upper lobe meets the lower one. `lowerWidth` is the largest width
 * of the lower lobe, as a share of the whole width. Where the body of the A330 is narrower, the lobe has its width.
 */
const LOBES = { beginM: 5.8, completeM: 10.5, shrinkM: 43, endM: 55, joinTheta: (2 * Math.PI) / 3, lowerWidth: 0.84 };

/** A nose table is coarse if its second section lies at least this far behind the tip. */
const COARSE_TIP_M = 0.05;

/** Returns the measured cross-sections from the tail tip to the nose tip. */
export function fuselageStations(profile: AircraftProfile, family: AircraftFamily): FuselageStation[] {
  const noseX = profile.length / 2;
  const noseFamily = profile.oversize ? family : baseFamilyOf(profile, family);
  const { stations: noseRows, bodyAspect = 1, bodyCenterY = 0 } = noseSections[noseFamily]!;
  const { aft: tailRows } = aircraftTails[family];
  const toSectionsFromTail = (rowsFromNose: readonly SectionRow[]) =>
    refineSections(rowsFromNose.map(toMeasuredSection))
      .map((section) => toFuselageSection(section, noseX))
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
  const cutIntoSurfaces = createSkinCutter({ profile, family, model, surfaces });
  const rings = loftRings(
    fuselageSections,
    sectionShapeFor(profile, family),
    family === 'DHC6' ? FINE_STEP : SMOOTH_STEP,
  );

  for (let i = 1; i < rings.length; i++) {
    const [aft, fore] = [rings[i - 1], rings[i]];
    for (let k = 0; k < HALF_SEGMENTS; k++) {
      cutIntoSurfaces([aft[k], aft[k + 1], fore[k]]);
      cutIntoSurfaces([aft[k + 1], fore[k + 1], fore[k]]);
    }
  }
  const tailTip = tipPoint(fuselageSections[0], -1);
  const noseTip = tipPoint(fuselageSections.at(-1)!, 1);
  for (let k = 0; k < HALF_SEGMENTS; k++) {
    cutIntoSurfaces([tailTip, rings[0][k + 1], rings[0][k]]);
    cutIntoSurfaces([noseTip, rings.at(-1)![k], rings.at(-1)![k + 1]]);
  }
  return { ...surfaces.geometries(), stations: fuselageSections };
}

/** A cross-section as it is measured in drawings: its distance behind the nose tip, and heights above the axis. */
type MeasuredSection = { distance: number; top: number; bottom: number; halfWidth: number };

function toMeasuredSection([distance, top, bottom, halfWidth]: SectionRow): MeasuredSection {
  return { distance, top, bottom, halfWidth };
}

function toFuselageSection({ distance, top, bottom, halfWidth }: MeasuredSection, noseX: number): FuselageStation {
  return [noseX - distance, (top - bottom) / 2, halfWidth, (top + bottom) / 2];
}

/**
 * Inserts a section halfway between each two, on a smooth curve that never overshoots them, and rounds a coarse nose
 * tip.
 */
function refineSections(measuredSections: readonly MeasuredSection[]): MeasuredSection[] {
  const sections = roundCoarseNoseTip(measuredSections);
  const topTangents = monotoneTangents(sections, 'top');
  const bottomTangents = monotoneTangents(sections, 'bottom');
  const widthTangents = monotoneTangents(sections, 'halfWidth');
  return sections.flatMap((from, i) => {
    const to = sections[i + 1];
    if (!to) return [from];
    const gap = to.distance - from.distance;
    const middle = {
      distance: from.distance + gap / 2,
      top: hermiteMiddle(from.top, to.top, topTangents[i], topTangents[i + 1], gap),
      bottom: hermiteMiddle(from.bottom, to.bottom, bottomTangents[i], bottomTangents[i + 1], gap),
      halfWidth: hermiteMiddle(from.halfWidth, to.halfWidth, widthTangents[i], widthTangents[i + 1], gap),
    };
    return [from, middle];
  });
}

/** Returns the value in the middle of a cubic Hermite curve, given the values and slopes at its ends. */
function hermiteMiddle(from: number, to: number, fromSlope: number, toSlope: number, length: number): number {
  return (from + to) / 2 + ((fromSlope - toSlope) * length) / 8;
}

/** Inserts sections behind a nose tip that was measured coarsely. Other sections are returned unchanged. */
function roundCoarseNoseTip(sections: readonly MeasuredSection[]): readonly MeasuredSection[] {
  const [tip, next, ...others] = sections;
  const isNoseTip = tip.distance === 0;
  if (!isNoseTip || next.distance < COARSE_TIP_M) return sections;

  const tipSections = TIP_SECTIONS.map((share): MeasuredSection => {
    const sizeShare = Math.sqrt(share); // grows fast at first, as on a blunt nose
    const centreY = MathUtils.lerp(centreYOf(tip), centreYOf(next), share);
    const halfHeight = MathUtils.lerp(halfHeightOf(tip), halfHeightOf(next), sizeShare);
    return {
      distance: next.distance * share,
      top: centreY + halfHeight,
      bottom: centreY - halfHeight,
      halfWidth: MathUtils.lerp(tip.halfWidth, next.halfWidth, sizeShare),
    };
  });
  return [tip, ...tipSections, next, ...others];
}

const centreYOf = ({ top, bottom }: MeasuredSection) => (top + bottom) / 2;
const halfHeightOf = ({ top, bottom }: MeasuredSection) => (top - bottom) / 2;

/** Returns a slope for each section, such that a cubic curve through the values has no extremes between sections. */
function monotoneTangents(sections: readonly MeasuredSection[], key: 'top' | 'bottom' | 'halfWidth'): number[] {
  const slopes = sections.slice(1).map((to, i) => {
    const from = sections[i];
    return (to[key] - from[key]) / (to.distance - from.distance);
  });
  const innerTangents = slopes.slice(1).map((next, i) => {
    const previous = slopes[i];
    const isExtreme = previous * next <= 0;
    return isExtreme ? 0 : (2 * previous * next) / (previous + next); // harmonic mean
  });
  return [slopes[0], ...innerTangents, slopes.at(-1)!];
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
  if (baseFamilyOf(profile, family) === '747' && !profile.oversize) return upperDeckShape(profile);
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
  const [noseEnd] = noseSections['747']!.stations.at(-1)!;
  return (section, theta, target) => {
    setEllipsePoint(section, theta, target);
    const [x, halfHeight, , centreY] = section;
    const distanceFromNose = noseX - x;
    if (distanceFromNose <= noseEnd) return;
    const ellipseTop = centreY + halfHeight;
    const riseAtTop = Math.max(0, upperDeckTopAt(distanceFromNose, profile) - ellipseTop);
    target.y += riseAtTop * Math.max(0, Math.cos(theta)) ** 2;
  };
}

/** Returns the height of a 747's upper deck, which tapers off towards its end. */
function upperDeckTopAt(distanceFromNose: number, profile: AircraftProfile): number {
  const { width, humpEnd: deckEnd = 29, humpTaper: taperLength = 6 } = profile;
  const bodyRadius = width / 2;
  const { humpTop: deckTop = bodyRadius + DEFAULT_DECK_RISE_M } = noseSections['747']!;
  const deckShare = 1 - MathUtils.smoothstep(distanceFromNose, deckEnd - taperLength, deckEnd);
  return bodyRadius + (deckTop - bodyRadius) * deckShare;
}

/** Returns the cross-section of the BelugaXL: a wide cargo hold above the body of an A330. */
function doubleLobeShape(noseX: number, bodyRadius: number): SectionShape {
  const lobePoint = new Vector3();
  return (section, theta, target) => {
    setEllipsePoint(section, theta, target);
    const lobesWeight = lobesWeightAt(noseX - section[0]);
    if (lobesWeight === 0) return;
    const [, , halfWidth] = section;
    const lowerRadius = Math.min(bodyRadius, LOBES.lowerWidth * halfWidth);
    const { joinTheta } = LOBES;
    if (theta <= joinTheta) setUpperLobePoint(section, theta / joinTheta, lowerRadius, lobePoint);
    else setLowerLobePoint(section, (theta - joinTheta) / (Math.PI - joinTheta), lowerRadius, lobePoint);
    target.y = MathUtils.lerp(target.y, lobePoint.y, lobesWeight);
    target.z = MathUtils.lerp(target.z, lobePoint.z, lobesWeight);
  };
}

/** Returns how much the fuselage has the shape of two lobes at a distance from the nose, from 0 to 1. */
function lobesWeightAt(distanceFromNose: number): number {
  const frontWeight = MathUtils.smoothstep(distanceFromNose, LOBES.beginM, LOBES.completeM);
  const rearWeight = 1 - MathUtils.smoothstep(distanceFromNose, LOBES.shrinkM, LOBES.endM);
  return frontWeight * rearWeight;
}

/**
 * Writes a point of the cargo hold, which is the upper part of an ellipse. `share` runs from 0 at its top to 1 where it
 * meets the lower lobe, at y = 0.
 */
function setUpperLobePoint(section: FuselageStation, share: number, lowerRadius: number, target: Vector3): void {
  const [x, halfHeight, halfWidth, centreY] = section;
  const topAboveJoin = centreY + halfHeight; // the lobes join at y = 0
  // At this angle from its top, the ellipse is as wide as the lower lobe.
  const joinAngle = Math.PI - Math.asin(Math.min(0.99, lowerRadius / halfWidth));
  const ellipseHalfHeight = topAboveJoin / (1 - Math.cos(joinAngle));
  const ellipseCentreY = topAboveJoin - ellipseHalfHeight;
  const angle = share * joinAngle;
  target.set(x, ellipseCentreY + ellipseHalfHeight * Math.cos(angle), halfWidth * Math.sin(angle));
}

/** Writes a point of the lower lobe. `share` runs from 0 where it meets the cargo hold to 1 at the bottom. */
function setLowerLobePoint(section: FuselageStation, share: number, lowerRadius: number, target: Vector3): void {
  const [x, halfHeight, , centreY] = section;
  const angle = share * (Math.PI / 2);
  target.set(x, (centreY - halfHeight) * Math.sin(angle), lowerRadius * Math.cos(angle));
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
const WINDSCREEN_SWEEP_M = 0.4; // distance by which its side edges lie behind its middle

/** Returns the cross-section of the Twin Otter, with its upright windscreen above a low nose. */
function twinOtterShape(noseX: number): SectionShape {
  const windscreenPoint = new Vector3();
  return (section, theta, target) => {
    setEllipsePoint(section, theta, target);
    const distanceFromNose = noseX - section[0];
    const windscreenWeight = lengthwiseWeightAt(distanceFromNose) * sidewiseWeightAt(theta);
    if (windscreenWeight === 0) return;
    setWindscreenPoint(noseX, distanceFromNose, theta, windscreenPoint);
    target.lerp(windscreenPoint, windscreenWeight);
    // Behind the windscreen, its backward sweep fades out sooner than the rest of its shape. Otherwise neighbouring
    // sections would cross, and the skin would fold.
    const isBehindWindscreen = distanceFromNose > TWIN_OTTER_WINDSCREEN.topM;
    if (isBehindWindscreen) target.x = section[0] - sweepBehindWindscreen(distanceFromNose, theta);
  };
}

/** Returns how much the skin has the shape of the windscreen at a distance from the nose, from 0 to 1. */
function lengthwiseWeightAt(distanceFromNose: number): number {
  const { blendFromM, footM, topM, blendToM } = TWIN_OTTER_WINDSCREEN;
  const frontWeight = MathUtils.smoothstep(distanceFromNose, blendFromM, footM);
  const rearWeight = 1 - MathUtils.smoothstep(distanceFromNose, topM, blendToM);
  return frontWeight * rearWeight;
}

/** Returns how much the skin has the shape of the windscreen at an angle from the top, from 0 to 1. */
function sidewiseWeightAt(theta: number): number {
  return 1 - MathUtils.smoothstep(theta, TWIN_OTTER_WINDSCREEN.halfArc, Math.PI / 2);
}

function setWindscreenPoint(noseX: number, distanceFromNose: number, theta: number, target: Vector3): void {
  const { footM, lengthM, halfArc } = TWIN_OTTER_WINDSCREEN;
  const sideShare = Math.min(1, theta / halfArc); // 0 in the middle of the windscreen, 1 at its side edge
  const heightShare = MathUtils.clamp((distanceFromNose - footM) / lengthM, 0, 1);
  target.set(
    noseX - (footM + lengthM * heightShare + WINDSCREEN_SWEEP_M * sideShare),
    0.67 + 0.37 * heightShare - 0.14 * sideShare,
    0.72 * sideShare,
  );
}

/**
 * Returns how many metres further aft than its section a skin point lies, because the sides of the windscreen are swept
 * back. This fades out behind the windscreen.
 */
function sweepBehindWindscreen(distanceFromNose: number, theta: number): number {
  const { topM, blendToM, halfArc } = TWIN_OTTER_WINDSCREEN;
  const sideShare = Math.min(1, theta / halfArc);
  const remainingShare = (blendToM - distanceFromNose) / (blendToM - topM);
  return WINDSCREEN_SWEEP_M * sideShare * sidewiseWeightAt(theta) * remainingShare ** 2;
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
    const isOnLeftSide = theta < 0 || theta > Math.PI;
    if (!isOnLeftSide) {
      shape(section, theta, out);
      return;
    }
    shape(section, theta < 0 ? -theta : 2 * Math.PI - theta, out);
    out.z = -out.z;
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
