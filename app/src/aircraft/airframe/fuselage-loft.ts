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
/** The two lobes of the BelugaXL's fuselage, one above the other. */
const LOBES = {
  // Distances behind the nose tip: where the lobes begin, reach their full shape, begin to shrink, and end.
  beginM: 5.8,
  completeM: 10.5,
  shrinkM: 43,
  endM: 55,
  joinAngleFromTop: (2 * Math.PI) / 3, // where the upper lobe meets the lower one
  joinY: 0, // height at which they meet
  lowerWidth: 0.84, // as a share of the whole width; but the lower lobe is never wider than the body of an A330
};

/**
 * If the second measured section of a nose lies at least this far behind the tip, the tip was measured too coarsely and
 * is rounded.
 */
const COARSE_TIP_M = 0.05;

/** Returns the measured cross-sections from the tail tip to the nose tip. */
export function fuselageStations(profile: AircraftProfile, family: AircraftFamily): FuselageStation[] {
  const noseX = profile.length / 2;
  const isEnlarged = profile.oversize !== undefined;
  const noseFamily = isEnlarged ? family : baseFamilyOf(profile, family);
  const { stations: noseRows, bodyAspect = 1, bodyCenterY = 0 } = noseSections[noseFamily]!;
  const { aft: tailRows } = aircraftTails[family];
  const createSectionsFromTail = (rowsFromNose: readonly SectionRow[]): FuselageStation[] => {
    const sectionsFromNose = refineSections(rowsFromNose).map((section) => toFuselageSection(section, noseX));
    return sectionsFromNose.reverse();
  };
  if (isEnlarged) {
    const [noseEnd] = noseRows.at(-1)!;
    const rowsBehindNose = tailRows.filter(([distanceFromNose]) => distanceFromNose > noseEnd);
    return createSectionsFromTail([...noseRows, ...rowsBehindNose]);
  }
  // the first tail row of the C-130 repeats the end of its nose
  if (family === 'C130') return createSectionsFromTail([...noseRows, ...tailRows.slice(1)]);

  const tailPart = createSectionsFromTail(tailRows);
  const nosePart = createSectionsFromTail(noseRows);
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
    sectionPointSetterFor(profile, family),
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
  return { ...surfaces.toGeometries(), stations: fuselageSections };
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
function refineSections(rows: readonly SectionRow[]): MeasuredSection[] {
  const sections = roundCoarseNoseTip(rows.map(toMeasuredSection));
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
 * Writes a point of a cross-section's outline into `target`: the one at the angle `angleFromTop`, which is 0 at the top
 * and π at the bottom. Between them, z is positive.
 */
type SectionPointSetter = (section: FuselageStation, angleFromTop: number, target: Vector3) => void;

function sectionPointSetterFor(profile: AircraftProfile, family: AircraftFamily): SectionPointSetter {
  const noseX = profile.length / 2;
  if (family === 'BelugaXL') return createDoubleLobePointSetter(noseX, profile.width / 2);
  if (family === 'DHC6') return createTwinOtterPointSetter(noseX);
  if (baseFamilyOf(profile, family) === '747' && !profile.oversize) return createUpperDeckPointSetter(profile);
  return setEllipsePoint;
}

const setEllipsePoint: SectionPointSetter = ([x, halfHeight, halfWidth, centreY], angleFromTop, target) => {
  target.set(x, centreY + halfHeight * Math.cos(angleFromTop), halfWidth * Math.sin(angleFromTop));
};

/**
 * Returns the function that calculates a 747's skin. The cross-section is an ellipse with the upper deck on top. In the
 * nose, the measured sections already include the upper deck, so it is added only behind the nose.
 */
function createUpperDeckPointSetter(profile: AircraftProfile): SectionPointSetter {
  const noseX = profile.length / 2;
  const [noseEnd] = noseSections['747']!.stations.at(-1)!;
  return (section, angleFromTop, target) => {
    setEllipsePoint(section, angleFromTop, target);
    const [x, halfHeight, , centreY] = section;
    const distanceFromNose = noseX - x;
    if (distanceFromNose <= noseEnd) return;
    const ellipseTop = centreY + halfHeight;
    const riseAtTop = Math.max(0, upperDeckTopAt(distanceFromNose, profile) - ellipseTop);
    target.y += riseAtTop * Math.max(0, Math.cos(angleFromTop)) ** 2;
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

/** Returns the function that calculates the BelugaXL's skin. A wide cargo hold lies above the body of an A330. */
function createDoubleLobePointSetter(noseX: number, bodyRadius: number): SectionPointSetter {
  const lobePoint = new Vector3();
  return (section, angleFromTop, target) => {
    setEllipsePoint(section, angleFromTop, target);
    const doubleLobeWeight = doubleLobeWeightAt(noseX - section[0]);
    if (doubleLobeWeight === 0) return;
    const [, , halfWidth] = section;
    const lowerHalfWidth = Math.min(bodyRadius, LOBES.lowerWidth * halfWidth);
    const joinAngle = LOBES.joinAngleFromTop;
    if (angleFromTop <= joinAngle) setUpperLobePoint(section, angleFromTop / joinAngle, lowerHalfWidth, lobePoint);
    else setLowerLobePoint(section, (angleFromTop - joinAngle) / (Math.PI - joinAngle), lowerHalfWidth, lobePoint);
    target.y = MathUtils.lerp(target.y, lobePoint.y, doubleLobeWeight);
    target.z = MathUtils.lerp(target.z, lobePoint.z, doubleLobeWeight);
  };
}

/** Returns how far the cross-section at a distance from the nose has changed from one ellipse (0) to two lobes (1). */
function doubleLobeWeightAt(distanceFromNose: number): number {
  const frontShare = MathUtils.smoothstep(distanceFromNose, LOBES.beginM, LOBES.completeM);
  const rearShare = 1 - MathUtils.smoothstep(distanceFromNose, LOBES.shrinkM, LOBES.endM);
  return frontShare * rearShare;
}

/**
 * Writes a point of the cargo hold, which is the upper part of an ellipse. `shareFromTop` runs from 0 at its top to 1
 * where it meets the lower lobe.
 */
function setUpperLobePoint(
  section: FuselageStation,
  shareFromTop: number,
  lowerHalfWidth: number,
  target: Vector3,
): void {
  const [x, halfHeight, halfWidth, centreY] = section;
  const topY = centreY + halfHeight;
  // The upper lobe is an ellipse, cut off at `joinY`. Its height is such that it is as wide as the lower lobe there.
  const widthShareAtJoin = Math.min(0.99, lowerHalfWidth / halfWidth);
  const ellipseAngleAtJoin = Math.PI - Math.asin(widthShareAtJoin);
  const ellipseHalfHeight = (topY - LOBES.joinY) / (1 - Math.cos(ellipseAngleAtJoin));
  const ellipseCentreY = topY - ellipseHalfHeight;
  const ellipseAngle = shareFromTop * ellipseAngleAtJoin;
  target.set(x, ellipseCentreY + ellipseHalfHeight * Math.cos(ellipseAngle), halfWidth * Math.sin(ellipseAngle));
}

/** Writes a point of the lower lobe. `shareToBottom` runs from 0 where it meets the cargo hold to 1 at the bottom. */
function setLowerLobePoint(
  section: FuselageStation,
  shareToBottom: number,
  lowerHalfWidth: number,
  target: Vector3,
): void {
  const [x, halfHeight, , centreY] = section;
  const bottomY = centreY - halfHeight;
  const angle = shareToBottom * (Math.PI / 2);
  target.set(x, MathUtils.lerp(LOBES.joinY, bottomY, Math.sin(angle)), lowerHalfWidth * Math.cos(angle));
}

/** The windscreen of the Twin Otter. */
const WINDSCREEN = {
  // Distances behind the nose tip. Before the lower edge and behind the upper one, the skin gradually changes between
  // its usual shape and that of the windscreen.
  blendStartM: 1.45,
  lowerEdgeM: 2,
  upperEdgeM: 2.3,
  blendEndM: 3.55,
  lengthM: 0.3, // horizontal distance from the lower to the upper edge
  lowerEdgeY: 0.67, // height above the fuselage axis, in the middle
  riseM: 0.37, // height of the upper edge above the lower one
  halfWidthM: 0.72,
  halfArc: Math.PI / 3, // angle from the top of the fuselage to a side edge
  sideDropM: 0.14, // distance by which the side edges lie lower than the middle
  sideSetbackM: 0.4, // distance by which the side edges lie further aft than the middle
};

/** Returns the function that calculates the Twin Otter's skin, with an upright windscreen above a low nose. */
function createTwinOtterPointSetter(noseX: number): SectionPointSetter {
  const windscreenPoint = new Vector3();
  return (section, angleFromTop, target) => {
    setEllipsePoint(section, angleFromTop, target);
    const [sectionX] = section;
    const distanceFromNose = noseX - sectionX;
    const windscreenWeight = windscreenWeightAlong(distanceFromNose) * windscreenWeightAround(angleFromTop);
    if (windscreenWeight === 0) return;
    setWindscreenPoint(noseX, distanceFromNose, angleFromTop, windscreenPoint);
    target.lerp(windscreenPoint, windscreenWeight);
    // Behind the windscreen, the skin returns to its usual x sooner than to its usual height and width. Otherwise
    // neighbouring sections would cross, and the skin would fold.
    const isBehindWindscreen = distanceFromNose > WINDSCREEN.upperEdgeM;
    if (isBehindWindscreen) target.x = sectionX - skinSetbackBehindWindscreen(distanceFromNose, angleFromTop);
  };
}

/** Returns how far the skin at a distance from the nose has changed from its usual shape (0) to the windscreen (1). */
function windscreenWeightAlong(distanceFromNose: number): number {
  const { blendStartM, lowerEdgeM, upperEdgeM, blendEndM } = WINDSCREEN;
  const frontShare = MathUtils.smoothstep(distanceFromNose, blendStartM, lowerEdgeM);
  const rearShare = 1 - MathUtils.smoothstep(distanceFromNose, upperEdgeM, blendEndM);
  return frontShare * rearShare;
}

/** Returns how far the skin at an angle from the top has changed from its usual shape (0) to the windscreen (1). */
function windscreenWeightAround(angleFromTop: number): number {
  return 1 - MathUtils.smoothstep(angleFromTop, WINDSCREEN.halfArc, Math.PI / 2);
}

function setWindscreenPoint(noseX: number, distanceFromNose: number, angleFromTop: number, target: Vector3): void {
  const { lowerEdgeM, lengthM, lowerEdgeY, riseM, halfWidthM, halfArc, sideDropM, sideSetbackM } = WINDSCREEN;
  const sideShare = Math.min(1, angleFromTop / halfArc); // 0 in the middle of the windscreen, 1 at its side edge
  const heightShare = MathUtils.clamp((distanceFromNose - lowerEdgeM) / lengthM, 0, 1);
  target.set(
    noseX - (lowerEdgeM + lengthM * heightShare + sideSetbackM * sideShare),
    lowerEdgeY + riseM * heightShare - sideDropM * sideShare,
    halfWidthM * sideShare,
  );
}

/**
 * Returns how far a point of the skin is moved aft of its cross-section, metres. The sides of the windscreen are swept
 * back, and the skin behind it gradually less.
 */
function skinSetbackBehindWindscreen(distanceFromNose: number, angleFromTop: number): number {
  const { upperEdgeM, blendEndM, halfArc, sideSetbackM } = WINDSCREEN;
  const sideShare = Math.min(1, angleFromTop / halfArc);
  const fadeOutShare = ((blendEndM - distanceFromNose) / (blendEndM - upperEdgeM)) ** 2;
  return sideSetbackM * sideShare * windscreenWeightAround(angleFromTop) * fadeOutShare;
}

/**
 * Distances between the skin points that a normal is computed from: `along` in metres, `around` in radians. Large ones
 * smooth the normals across sections; small ones keep edges sharp.
 */
type NormalStep = { along: number; around: number };
const SMOOTH_STEP: NormalStep = { along: 0.015, around: 0.002 };
const FINE_STEP: NormalStep = { along: 0.0001, around: 0.0001 };

/** Returns the skin points of each cross-section: its right half, from top to bottom. */
function loftRings(
  sections: readonly FuselageStation[],
  setPoint: SectionPointSetter,
  step: NormalStep,
): SkinPoint[][] {
  const point = new Vector3();
  const tangentAlong = new Vector3();
  const tangentAround = new Vector3();
  const start = new Vector3();
  const setPointOnEitherSide: SectionPointSetter = (section, angleFromTop, out) => {
    const isOnLeftSide = angleFromTop < 0 || angleFromTop > Math.PI;
    if (!isOnLeftSide) {
      setPoint(section, angleFromTop, out);
      return;
    }
    setPoint(section, angleFromTop < 0 ? -angleFromTop : 2 * Math.PI - angleFromTop, out);
    out.z = -out.z;
  };
  return sections.map((section, i) => {
    const aft = interpolateSection(sections, i, section[0] - step.along);
    const fore = interpolateSection(sections, i, section[0] + step.along);
    return Array.from({ length: HALF_SEGMENTS + 1 }, (_, k): SkinPoint => {
      const angleFromTop = (k / HALF_SEGMENTS) * Math.PI;
      setPoint(section, angleFromTop, point);
      setPoint(aft, angleFromTop, start);
      setPoint(fore, angleFromTop, tangentAlong);
      tangentAlong.sub(start);
      setPointOnEitherSide(section, angleFromTop - step.around, start);
      setPointOnEitherSide(section, angleFromTop + step.around, tangentAround);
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
