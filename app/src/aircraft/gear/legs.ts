import { BoxGeometry, type BufferGeometry, CylinderGeometry } from 'three';
import { mergeGeometries } from 'three/addons/utils/BufferGeometryUtils.js';
import type { Triple } from '../airframe/build';
import { cabinFloorFor } from '../airframe/doors-windows';
import type { UndersideLookup, WingLookup } from '../airframe/underside';
import { wingBottomAt } from '../airframe/wings';
import type { AircraftFamily } from '../types/families';
import { type AircraftProfile, baseFamilyOf, groundYFor, isMilitary } from '../types/profiles';
import type { BayArea, GearBay } from './bays';
import { type GearLeg, isNoseLeg } from './layout';

/** Where a leg stands, where it is stowed, and how much space it needs. Metres, model frame. */
export type LegPlan = {
  leg: GearLeg;
  side: number; // sign of the leg's z
  nose: boolean;
  center: boolean;
  foldsInwards: boolean; // towards the fuselage; the stowed wheels then lie on their side
  extendedPosition: Triple; // centre of the wheels when the gear is down
  stowedPosition: Triple; // centre of the wheels when the gear is stowed
  strutTop: Triple;
  braceTop: Triple | null; // fixed gear has no drag brace
  halfLength: number;
  halfWidth: number;
  stowedHalfHeight: number;
  stowedHalfWidth: number;
  bay: GearBay | null;
  strutBay: GearBay | null;
};
/** A hydraulic door closes again when the gear is down. A strut door is fixed to the leg. All others stay open. */
export type DoorKind = 'nose' | 'body' | 'hydraulic' | 'strut' | 'atr-fold';
/** A gear door, and the area of the plan that it covers. */
export type DoorPlan = {
  kind: DoorKind;
  /** The edge of the area that carries the hinge: -1 left, 1 right. */
  side: number;
  bay: GearBay;
  area: BayArea;
  angle?: number; // opening angle in radians, where it differs from other doors of this kind
  section?: number; // number of a folding door's section, 0 at the hinge on the skin
};

const TYRE_HALF_WIDTH = 0.325; // as a share of the wheel's radius
const CLEARANCE_M = { x: 0.1, z: 0.1, above: 0.12, below: 0.08 };
const STRUT_ROOM_M = 0.3; // additional width of a wing leg's bay, for the strut
const STRUT_BAY = { halfLengthM: 0.27, beyondLegM: 0.16, ceilingInboardM: 0.1, stepM: 0.05, heightToleranceM: 0.005 };
// Maximum height of the ATR's bays for the main gear, in the model frame. Higher bays would cut into the cabin floor,
// and into fuselage skin that the gear pods do not hide.
const ATR_CEILING_M = -0.36;
const FOLD_COUNT = 3;
// Minimum distance from the trailing edge to the upper end of a strut, as a share of the chord. If the wheels stand
// behind the wing, the strut slants backwards to them.
const MIN_STRUT_TOP_SHARE = 0.1;
// Distance from the centre line to the upper end of a fixed leg's strut, as a share of half the fuselage's width. Fixed
// legs spread outwards from the belly.
const FIXED_STRUT_TOP_SHARE = 0.55;
// The C-130 stows its wheels in pods, where they just fit between the lower and upper skin. `middle` is the height of
// the stowed wheels as a share of the fuselage's width, and `roomM` the space above them.
const POD = { middle: -0.3, roomM: 0.45 };

export type GearSite = {
  profile: AircraftProfile;
  family: AircraftFamily;
  undersideAt: UndersideLookup;
  wingAt: WingLookup;
};

export function planLeg(leg: GearLeg, legIndex: number, site: GearSite): LegPlan {
  const { profile, family } = site;
  const foldsInwards = isFoldingInwards(leg, site);
  const size = sizeOf(leg, foldsInwards);
  const stowedPosition = stowedPositionOf(leg, size, site);
  const strutTop = strutTopOf(leg, stowedPosition, site);
  const plan = {
    leg,
    side: Math.sign(leg.z),
    nose: isNoseLeg(leg),
    center: Boolean(leg.center),
    foldsInwards,
    extendedPosition: [leg.x, groundYFor(profile) + leg.radius, leg.z] as const,
    stowedPosition,
    strutTop,
    braceTop: profile.fixedGear ? null : braceTopOf(leg, strutTop, family),
    ...size,
  };
  if (profile.fixedGear) return { ...plan, bay: null, strutBay: null };
  const bay = planBay(plan, legIndex, site);
  const hasStrutInWing = foldsInwards && family !== 'ATR72';
  return { ...plan, bay, strutBay: hasStrutInWing ? planStrutBay(leg, bay, legIndex, site) : null };
}

/** Returns whether a main leg folds towards the fuselage and lays its wheels on their side. */
function isFoldingInwards(leg: GearLeg, { profile, family }: GearSite): boolean {
  const isUnderBody = leg.z === 0 || leg.body;
  return !isUnderBody && (!profile.turboprop || family === 'ATR72');
}

type LegSize = Pick<LegPlan, 'halfLength' | 'halfWidth' | 'stowedHalfHeight' | 'stowedHalfWidth'>;

function sizeOf(leg: GearLeg, isStowedOnSide: boolean): LegSize {
  const halfLength = ((axleCount(leg) - 1) * leg.axle) / 2 + leg.radius;
  const halfWidth = TYRE_HALF_WIDTH * leg.radius + (leg.single ? 0 : leg.pair / 2);
  return isStowedOnSide
    ? { halfLength, halfWidth, stowedHalfHeight: halfWidth, stowedHalfWidth: leg.radius }
    : { halfLength, halfWidth, stowedHalfHeight: leg.radius, stowedHalfWidth: halfWidth };
}

function stowedPositionOf(leg: GearLeg, size: LegSize, site: GearSite): Triple {
  const { profile, undersideAt } = site;
  const { halfLength, stowedHalfHeight, stowedHalfWidth } = size;
  const x = stowedXOf(leg, halfLength, profile);
  const z = isFoldingInwards(leg, site) ? stowedZInBody(leg, site) : leg.z;
  let highestSkin = -Infinity;
  for (const dx of [-halfLength, 0, halfLength]) {
    for (const dz of [-stowedHalfWidth, 0, stowedHalfWidth])
      highestSkin = Math.max(highestSkin, undersideAt(x + dx, z + dz));
  }
  const y = highestSkin + stowedHalfHeight + CLEARANCE_M.below;
  return [x, isInPod(leg, profile) ? Math.min(y, POD.middle * profile.width) : y, z];
}

/** Nose legs fold forward, centre and body legs aft, and all others only sideways. */
function stowedXOf(leg: GearLeg, halfLength: number, { width }: AircraftProfile): number {
  if (isNoseLeg(leg)) return leg.x + Math.min(0.9, 0.16 * width);
  if (leg.center) return leg.x - (2 * halfLength + 0.8);
  if (leg.body) return leg.x - Math.min(2.4, 0.9 * halfLength);
  return leg.x;
}

function stowedZInBody(leg: GearLeg, { profile, family }: GearSite): number {
  const bodyRadius = profile.width / 2;
  return Math.sign(leg.z) * bodyRadius * (family === 'ATR72' ? 0.7 : 0.4);
}

/** Returns whether a leg is one of the C-130's main legs. */
const isInPod = (leg: GearLeg, profile: AircraftProfile): boolean => isMilitary(profile) && leg.z !== 0;

function strutTopOf(leg: GearLeg, stowedPosition: Triple, site: GearSite): Triple {
  const { profile, family, undersideAt, wingAt } = site;
  const bodyRadius = profile.width / 2;
  const side = Math.sign(leg.z);
  if (isNoseLeg(leg)) return [leg.x, stowedPosition[1] + leg.radius + 0.3, 0];
  if (isFoldingInwards(leg, site)) {
    if (family === 'ATR72') return [leg.x, -0.02, side * 0.84 * bodyRadius];
    return [strutTopXInWing(leg, wingAt), wingAt(Math.abs(leg.z) - 0.2).y, leg.z];
  }
  const z = profile.fixedGear ? side * FIXED_STRUT_TOP_SHARE * bodyRadius : leg.z;
  return [leg.x, undersideAt(leg.x, z) + 0.15, z];
}

function braceTopOf(leg: GearLeg, [x, y, z]: Triple, family: AircraftFamily): Triple {
  const side = Math.sign(leg.z);
  if (isNoseLeg(leg)) return [x - 0.55, y + 0.1, z];
  if (family === 'ATR72') return [x + 0.3, y + 0.08, z - side * 0.1];
  return [x + 0.5, y + 0.1, z + side * 0.15];
}

function strutTopXInWing({ x, z }: GearLeg, wingAt: WingLookup): number {
  const { leading, trailing } = wingAt(Math.abs(z));
  return Math.max(x, trailing + MIN_STRUT_TOP_SHARE * (leading - trailing));
}

const axleCount = ({ n, single }: GearLeg) => (single ? n : n / 2);

function planBay(plan: Omit<LegPlan, 'bay' | 'strutBay'>, legIndex: number, site: GearSite): GearBay {
  const { leg, side, nose, foldsInwards, extendedPosition, stowedPosition, halfLength, stowedHalfWidth } = plan;
  const { profile, family } = site;
  const legReach = nose ? leg.radius : 0.2; // room for the leg itself, ahead of and behind its extended position
  const extraWidth = extraBayWidth(foldsInwards, family);
  const isLeftLeg = side < 0;
  const extraLeft = isLeftLeg ? extraWidth.outboard : extraWidth.inboard;
  const extraRight = isLeftLeg ? extraWidth.inboard : extraWidth.outboard;
  return {
    id: `gear-${legIndex}`,
    x0: Math.min(stowedPosition[0] - halfLength, extendedPosition[0] - legReach) - CLEARANCE_M.x,
    x1: Math.max(stowedPosition[0] + halfLength, extendedPosition[0] + legReach) + CLEARANCE_M.x,
    z0: stowedPosition[2] - stowedHalfWidth - CLEARANCE_M.z - extraLeft,
    z1: stowedPosition[2] + stowedHalfWidth + CLEARANCE_M.z + extraRight,
    ceiling: bayCeilingFor(plan, site),
    exposed: foldsInwards && baseFamilyOf(profile, family) === '737',
  };
}

/** Returns by how much a bay is wider than its wheels need, towards the fuselage and away from it. */
function extraBayWidth(foldsInwards: boolean, family: AircraftFamily): { inboard: number; outboard: number } {
  if (!foldsInwards) return { inboard: 0, outboard: 0 };
  return family === 'ATR72' ? { inboard: 0.08, outboard: -0.05 } : { inboard: 0, outboard: STRUT_ROOM_M };
}

function bayCeilingFor(
  { leg, nose, stowedPosition, stowedHalfHeight }: Omit<LegPlan, 'bay' | 'strutBay'>,
  { profile, family }: GearSite,
): number {
  const aboveWheels = stowedPosition[1] + stowedHalfHeight + CLEARANCE_M.above;
  if (nose) return aboveWheels;
  if (isInPod(leg, profile)) return stowedPosition[1] + POD.roomM;
  if (family === 'ATR72') return Math.min(aboveWheels, ATR_CEILING_M);
  // a higher bay would cut through the side of the fuselage above the wing
  return Math.min(aboveWheels, cabinFloorFor(profile, family));
}

/** Returns the slot in the wing for a leg's strut. It runs from the bay of the wheels, or from the belly fairing. */
function planStrutBay(leg: GearLeg, wheelBay: GearBay, legIndex: number, site: GearSite): GearBay {
  const legDistance = Math.abs(leg.z);
  const strutTopX = strutTopXInWing(leg, site.wingAt);
  const x0 = strutTopX - STRUT_BAY.halfLengthM;
  const x1 = strutTopX + STRUT_BAY.halfLengthM;
  const isRightLeg = leg.z > 0;
  const wheelBayEdge = isRightLeg ? wheelBay.z1 : -wheelBay.z0;
  const innerEdge = findInnerEdge({ x0, x1 }, legDistance, wheelBayEdge, site);
  const outerEdge = legDistance + STRUT_BAY.beyondLegM;
  return {
    id: `strut-${legIndex}`,
    x0,
    x1,
    z0: isRightLeg ? innerEdge : -outerEdge,
    z1: isRightLeg ? outerEdge : -innerEdge,
    ceiling: site.wingAt(legDistance - STRUT_BAY.ceilingInboardM).y,
    exposed: false,
  };
}

/**
 * Goes inwards from a leg until the belly fairing covers the wing, or until the bay of the wheels begins. Returns the
 * distance from the centre line.
 */
function findInnerEdge(
  { x0, x1 }: { x0: number; x1: number },
  legDistance: number,
  wheelBayEdge: number,
  { profile, undersideAt, wingAt }: GearSite,
): number {
  // The underside is the lowest skin: that of the wing, unless the fairing covers it.
  const isOutsideFairing = (x: number, z: number) =>
    undersideAt(x, z) > wingBottomAt(profile, z, wingAt(z), x) - STRUT_BAY.heightToleranceM;
  const canExtendTo = (z: number) => isOutsideFairing(x0, z) && isOutsideFairing(x1, z);
  let edge = legDistance;
  while (edge > wheelBayEdge && canExtendTo(edge - STRUT_BAY.stepM)) edge -= STRUT_BAY.stepM;
  return Math.max(edge, wheelBayEdge);
}

/** Returns the doors of a leg in building order: each section of a folding door is attached to the one before it. */
export function planDoors(plan: LegPlan, site: GearSite): DoorPlan[] {
  const { bay, strutBay, side: outboardSide } = plan;
  const doors = bay && !bay.exposed ? planWheelDoors(plan, bay, site) : [];
  if (strutBay) {
    const angle = site.family === 'EJet' ? 0.8 * Math.PI : undefined;
    doors.push({ kind: 'strut', side: outboardSide, bay: strutBay, area: strutBay, angle });
  }
  return doors;
}

/** Returns the doors that close the bay of a leg's wheels. */
function planWheelDoors(plan: LegPlan, bay: GearBay, { profile, family }: GearSite): DoorPlan[] {
  const { leg, side: outboardSide } = plan;
  if (plan.nose) return planDoorPair('nose', bay);
  if (plan.center || leg.body) return planDoorPair('body', bay);
  if (family === 'ATR72') return planFoldingDoors(bay, outboardSide);
  if (isInPod(leg, profile)) return [{ kind: 'body', side: outboardSide, bay, area: bay }];
  const inboardSide = -outboardSide;
  return [{ kind: 'hydraulic', side: inboardSide, bay, area: bay }];
}

/** Returns two doors that meet in the middle of a bay. */
function planDoorPair(kind: DoorKind, bay: GearBay): DoorPlan[] {
  const middleZ = (bay.z0 + bay.z1) / 2;
  return [
    { kind, side: -1, bay, area: { ...bay, z1: middleZ } },
    { kind, side: 1, bay, area: { ...bay, z0: middleZ } },
  ];
}

function planFoldingDoors(bay: GearBay, side: number): DoorPlan[] {
  const outerEdge = side > 0 ? bay.z1 : bay.z0;
  const sectionWidth = (-side * (bay.z1 - bay.z0)) / FOLD_COUNT;
  return Array.from({ length: FOLD_COUNT }, (_, section) => {
    const edges = [outerEdge + section * sectionWidth, outerEdge + (section + 1) * sectionWidth];
    const area = { x0: bay.x0, x1: bay.x1, z0: Math.min(...edges), z1: Math.max(...edges) };
    return { kind: 'atr-fold', side, bay, area, section };
  });
}

/** Returns the wheels of a leg with their hubs and axles, around their common centre. */
export function createWheels(leg: GearLeg): { metal: BufferGeometry; rubber: BufferGeometry } {
  const { radius, pair: wheelSpacing, axle: axleSpacing, single: hasSingleWheels } = leg;
  const axles = axleCount(leg);
  const beam = new BoxGeometry(Math.max(0.18, (axles - 1) * axleSpacing), 0.12, Math.max(0.16, wheelSpacing));
  const metal: BufferGeometry[] = [beam];
  const rubber: BufferGeometry[] = [];
  const createDisc = (size: number, width: number, sides: number, x: number, z: number) =>
    new CylinderGeometry(size, size, width, sides).rotateX(Math.PI / 2).translate(x, 0, z);
  for (let j = 0; j < axles; j++) {
    const x = (j - (axles - 1) / 2) * axleSpacing;
    for (const z of hasSingleWheels ? [0] : [-wheelSpacing / 2, wheelSpacing / 2]) {
      rubber.push(createDisc(radius, 2 * TYRE_HALF_WIDTH * radius, 16, x, z));
      const hubOffset = TYRE_HALF_WIDTH * radius + 0.012;
      for (const side of [-hubOffset, hubOffset]) metal.push(createDisc(0.47 * radius, 0.035, 12, x, z + side));
    }
  }
  return { metal: mergeGeometries(metal), rubber: mergeGeometries(rubber) };
}
