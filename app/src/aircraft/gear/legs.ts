import { BoxGeometry, type BufferGeometry, CylinderGeometry } from 'three';
import { mergeGeometries } from 'three/addons/utils/BufferGeometryUtils.js';
import type { Triple } from '../airframe/build';
import { cabinFloorFor } from '../airframe/doors-windows';
import type { UndersideLookup, WingLookup } from '../airframe/underside';
import { wingBottomAt } from '../airframe/wings';
import type { AircraftFamily } from '../types/families';
import { type AircraftProfile, baseFamilyOf, groundYFor } from '../types/profiles';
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
  halfLength: number; // of the set of wheels
  halfWidth: number;
  stowedHalfHeight: number;
  stowedHalfWidth: number;
  bay: GearBay | null;
  strutBay: GearBay | null;
};
/** A self-closing door is closed while the gear is down. A strut door is fixed to the leg. All others stay open. */
export type DoorKind = 'nose' | 'body' | 'self-closing' | 'strut' | 'atr-fold';
/** A gear door, and the area that it covers, as seen from above. */
export type DoorPlan = {
  kind: DoorKind;
  /** The edge of `coveredArea` that carries the hinge: -1 left, 1 right. */
  side: number;
  bay: GearBay;
  coveredArea: BayArea;
  angle?: number; // opening angle in radians, where it differs from other doors of this kind
  section?: number; // number of a folding door's section, 0 at the hinge on the skin
};

const TYRE_HALF_WIDTH = 0.325; // as a share of the wheel's radius
const CLEARANCE_M = { x: 0.1, z: 0.1, above: 0.12, below: 0.08 };
const LEG_ROOM_M = 0.2; // room in a bay for a main leg itself, ahead of and behind its extended position
const STRUT_ROOM_M = 0.3; // additional width of the bay of a leg under the wing, for its strut
const STRUT_BAY = { halfLengthM: 0.27, beyondLegM: 0.16, ceilingInboardM: 0.1, stepM: 0.05, heightToleranceM: 0.005 };
// Maximum height of the ATR's bays for the main gear, in the model frame. Higher bays would cut into the cabin floor,
// and into fuselage skin that the gear pods do not hide.
const ATR_CEILING_M = -0.36;
const FOLD_COUNT = 3;
// Where the upper ends of struts lie, metres. `atrY` is a height above the fuselage axis, and `atrZShare` a share of
// half the fuselage's width.
const STRUT_TOP = { aboveNoseWheelsM: 0.3, aboveUndersideM: 0.15, inboardOfLegM: 0.2, atrY: -0.02, atrZShare: 0.84 };
// Minimum distance from the trailing edge to the upper end of a strut, as a share of the chord. If the wheels stand
// behind the wing, the strut slants backwards to them.
const MIN_STRUT_TOP_SHARE = 0.1;
// Distance from the centre line to the upper end of a fixed leg's strut, as a share of half the fuselage's width. Fixed
// legs spread outwards from the belly.
const FIXED_STRUT_TOP_SHARE = 0.55;
// The C-130 stows its wheels in pods, where they just fit between the lower and upper skin. `middle` is the height of
// the stowed wheels as a share of the fuselage's width, and `roomM` the space above them.
const POD = { middle: -0.3, roomM: 0.45 };

const EJET_STRUT_DOOR_ANGLE = 0.8 * Math.PI;

/** The airframe into which the gear retracts. */
export type GearAirframe = {
  profile: AircraftProfile;
  family: AircraftFamily;
  undersideAt: UndersideLookup;
  wingAt: WingLookup;
};

export function planLeg(leg: GearLeg, legIndex: number, airframe: GearAirframe): LegPlan {
  const { profile, family } = airframe;
  const foldsInwards = isFoldingInwards(leg, airframe);
  const size = wheelSetSizeOf(leg, foldsInwards);
  const stowedPosition = stowedPositionOf(leg, size, airframe);
  const strutTop = strutTopOf(leg, stowedPosition, airframe);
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
  const bay = planBay(plan, legIndex, airframe);
  const hasStrutInWing = foldsInwards && family !== 'ATR72';
  return { ...plan, bay, strutBay: hasStrutInWing ? planStrutBay(leg, bay, legIndex, airframe) : null };
}

/** Returns whether a main leg folds towards the fuselage and lays its wheels on their side. */
function isFoldingInwards(leg: GearLeg, { profile, family }: GearAirframe): boolean {
  const isUnderBody = leg.z === 0 || leg.body;
  return !isUnderBody && (!profile.turboprop || family === 'ATR72');
}

type WheelSetSize = Pick<LegPlan, 'halfLength' | 'halfWidth' | 'stowedHalfHeight' | 'stowedHalfWidth'>;

function wheelSetSizeOf(leg: GearLeg, isStowedOnSide: boolean): WheelSetSize {
  const { radius, pair: wheelSpacing, axle: axleSpacing, single: hasSingleWheels } = leg;
  const halfLength = ((axleCount(leg) - 1) * axleSpacing) / 2 + radius;
  const halfWidth = TYRE_HALF_WIDTH * radius + (hasSingleWheels ? 0 : wheelSpacing / 2);
  return isStowedOnSide
    ? { halfLength, halfWidth, stowedHalfHeight: halfWidth, stowedHalfWidth: radius }
    : { halfLength, halfWidth, stowedHalfHeight: radius, stowedHalfWidth: halfWidth };
}

function stowedPositionOf(leg: GearLeg, size: WheelSetSize, airframe: GearAirframe): Triple {
  const { profile, family, undersideAt } = airframe;
  const { halfLength, stowedHalfHeight, stowedHalfWidth } = size;
  const x = stowedXOf(leg, halfLength, profile);
  const z = isFoldingInwards(leg, airframe) ? stowedZInBody(leg, airframe) : leg.z;
  let highestSkin = -Infinity;
  for (const dx of [-halfLength, 0, halfLength]) {
    for (const dz of [-stowedHalfWidth, 0, stowedHalfWidth])
      highestSkin = Math.max(highestSkin, undersideAt(x + dx, z + dz));
  }
  const y = highestSkin + stowedHalfHeight + CLEARANCE_M.below;
  return [x, isC130MainLeg(leg, family) ? Math.min(y, POD.middle * profile.width) : y, z];
}

/** Nose legs fold forward, centre and body legs aft, and all others only sideways. */
function stowedXOf(leg: GearLeg, wheelsHalfLength: number, { width }: AircraftProfile): number {
  const { x, center: isCentreLeg, body: isBodyLeg } = leg;
  if (isNoseLeg(leg)) return x + Math.min(0.9, 0.16 * width);
  if (isCentreLeg) return x - (2 * wheelsHalfLength + 0.8);
  if (isBodyLeg) return x - Math.min(2.4, 0.9 * wheelsHalfLength);
  return x;
}

function stowedZInBody(leg: GearLeg, { profile, family }: GearAirframe): number {
  const bodyRadius = profile.width / 2;
  return Math.sign(leg.z) * bodyRadius * (family === 'ATR72' ? 0.7 : 0.4);
}

const isC130MainLeg = (leg: GearLeg, family: AircraftFamily): boolean => family === 'C130' && !isNoseLeg(leg);

function strutTopOf(leg: GearLeg, stowedPosition: Triple, airframe: GearAirframe): Triple {
  const { profile, family, undersideAt, wingAt } = airframe;
  const bodyRadius = profile.width / 2;
  const side = Math.sign(leg.z);
  const [, stowedY] = stowedPosition;
  if (isNoseLeg(leg)) return [leg.x, stowedY + leg.radius + STRUT_TOP.aboveNoseWheelsM, 0];
  if (isFoldingInwards(leg, airframe)) {
    if (family === 'ATR72') return [leg.x, STRUT_TOP.atrY, side * STRUT_TOP.atrZShare * bodyRadius];
    return [strutTopXInWing(leg, wingAt), wingAt(Math.abs(leg.z) - STRUT_TOP.inboardOfLegM).y, leg.z];
  }
  const z = profile.fixedGear ? side * FIXED_STRUT_TOP_SHARE * bodyRadius : leg.z;
  return [leg.x, undersideAt(leg.x, z) + STRUT_TOP.aboveUndersideM, z];
}

function braceTopOf(leg: GearLeg, strutTop: Triple, family: AircraftFamily): Triple {
  const [x, y, z] = strutTop;
  const side = Math.sign(leg.z);
  if (isNoseLeg(leg)) return [x - 0.55, y + 0.1, z];
  if (family === 'ATR72') return [x + 0.3, y + 0.08, z - side * 0.1];
  return [x + 0.5, y + 0.1, z + side * 0.15];
}

function strutTopXInWing({ x, z }: GearLeg, wingAt: WingLookup): number {
  const { leading, trailing } = wingAt(Math.abs(z));
  return Math.max(x, trailing + MIN_STRUT_TOP_SHARE * (leading - trailing));
}

const axleCount = ({ n: wheelCount, single: hasSingleWheels }: GearLeg) =>
  hasSingleWheels ? wheelCount : wheelCount / 2;

function planBay(legPlan: Omit<LegPlan, 'bay' | 'strutBay'>, legIndex: number, airframe: GearAirframe): GearBay {
  const { leg, side, nose, foldsInwards, extendedPosition, stowedPosition, halfLength, stowedHalfWidth } = legPlan;
  const { profile, family } = airframe;
  const legRoom = nose ? leg.radius : LEG_ROOM_M;
  const extraWidth = extraBayWidth(foldsInwards, family);
  const isLeftLeg = side < 0;
  const extraLeft = isLeftLeg ? extraWidth.outboard : extraWidth.inboard;
  const extraRight = isLeftLeg ? extraWidth.inboard : extraWidth.outboard;
  return {
    id: `gear-${legIndex}`,
    x0: Math.min(stowedPosition[0] - halfLength, extendedPosition[0] - legRoom) - CLEARANCE_M.x,
    x1: Math.max(stowedPosition[0] + halfLength, extendedPosition[0] + legRoom) + CLEARANCE_M.x,
    z0: stowedPosition[2] - stowedHalfWidth - CLEARANCE_M.z - extraLeft,
    z1: stowedPosition[2] + stowedHalfWidth + CLEARANCE_M.z + extraRight,
    ceiling: bayCeilingFor(legPlan, airframe),
    exposed: foldsInwards && baseFamilyOf(profile, family) === '737',
  };
}

/**
 * Returns by how much a bay extends beyond the usual room for its wheels: towards the fuselage (`inboard`) and away
 * from it. Metres; negative values make the bay narrower.
 */
function extraBayWidth(foldsInwards: boolean, family: AircraftFamily): { inboard: number; outboard: number } {
  if (!foldsInwards) return { inboard: 0, outboard: 0 };
  return family === 'ATR72' ? { inboard: 0.08, outboard: -0.05 } : { inboard: 0, outboard: STRUT_ROOM_M };
}

function bayCeilingFor(
  { leg, nose, stowedPosition, stowedHalfHeight }: Omit<LegPlan, 'bay' | 'strutBay'>,
  { profile, family }: GearAirframe,
): number {
  const aboveWheels = stowedPosition[1] + stowedHalfHeight + CLEARANCE_M.above;
  if (nose) return aboveWheels;
  if (isC130MainLeg(leg, family)) return stowedPosition[1] + POD.roomM;
  if (family === 'ATR72') return Math.min(aboveWheels, ATR_CEILING_M);
  // a higher bay would cut through the side of the fuselage above the wing
  return Math.min(aboveWheels, cabinFloorFor(profile, family));
}

/** Returns the slot in the wing for a leg's strut. It runs from the bay of the wheels, or from the belly fairing. */
function planStrutBay(leg: GearLeg, wheelBay: GearBay, legIndex: number, airframe: GearAirframe): GearBay {
  const legDistance = Math.abs(leg.z);
  const strutTopX = strutTopXInWing(leg, airframe.wingAt);
  const x0 = strutTopX - STRUT_BAY.halfLengthM;
  const x1 = strutTopX + STRUT_BAY.halfLengthM;
  const isRightLeg = leg.z > 0;
  const wheelBayEdge = isRightLeg ? wheelBay.z1 : -wheelBay.z0;
  const innerEdge = findStrutBayInnerEdge({ x0, x1 }, legDistance, wheelBayEdge, airframe);
  const outerEdge = legDistance + STRUT_BAY.beyondLegM;
  return {
    id: `strut-${legIndex}`,
    x0,
    x1,
    z0: isRightLeg ? innerEdge : -outerEdge,
    z1: isRightLeg ? outerEdge : -innerEdge,
    ceiling: airframe.wingAt(legDistance - STRUT_BAY.ceilingInboardM).y,
    exposed: false,
  };
}

/**
 * Returns the distance of a strut bay's inner edge from the centre line. `legZ` and `wheelBayEdgeZ` are such distances,
 * too. The bay runs inwards from the leg until it reaches the belly fairing or the bay of the wheels.
 */
function findStrutBayInnerEdge(
  { x0, x1 }: { x0: number; x1: number },
  legZ: number,
  wheelBayEdgeZ: number,
  { profile, undersideAt, wingAt }: GearAirframe,
): number {
  const isWingLowestSkinAt = (x: number, z: number) =>
    undersideAt(x, z) > wingBottomAt(profile, z, wingAt(z), x) - STRUT_BAY.heightToleranceM;
  const canExtendInwardsTo = (z: number) => isWingLowestSkinAt(x0, z) && isWingLowestSkinAt(x1, z);
  let innerEdgeZ = legZ;
  while (innerEdgeZ > wheelBayEdgeZ && canExtendInwardsTo(innerEdgeZ - STRUT_BAY.stepM)) innerEdgeZ -= STRUT_BAY.stepM;
  return Math.max(innerEdgeZ, wheelBayEdgeZ);
}

/** Returns the doors of a leg in building order: each section of a folding door is attached to the one before it. */
export function planDoors(plan: LegPlan, airframe: GearAirframe): DoorPlan[] {
  const { bay, strutBay, side: outboardSide } = plan;
  const hasWheelDoors = bay !== null && !bay.exposed;
  const doors = hasWheelDoors ? planWheelDoors(plan, bay, airframe) : [];
  if (strutBay) {
    const angle = airframe.family === 'EJet' ? EJET_STRUT_DOOR_ANGLE : undefined;
    doors.push({ kind: 'strut', side: outboardSide, bay: strutBay, coveredArea: strutBay, angle });
  }
  return doors;
}

/** Returns the doors that close the bay of a leg's wheels. */
function planWheelDoors(plan: LegPlan, bay: GearBay, { family }: GearAirframe): DoorPlan[] {
  const { leg, side: outboardSide } = plan;
  if (plan.nose) return planDoorPair('nose', bay);
  const isUnderFuselage = plan.center || leg.body;
  if (isUnderFuselage) return planDoorPair('body', bay);
  if (family === 'ATR72') return planFoldingDoors(bay, outboardSide);
  if (isC130MainLeg(leg, family)) return [{ kind: 'body', side: outboardSide, bay, coveredArea: bay }];
  const inboardSide = -outboardSide;
  return [{ kind: 'self-closing', side: inboardSide, bay, coveredArea: bay }];
}

/** Returns two doors that meet in the middle of a bay. */
function planDoorPair(kind: DoorKind, bay: GearBay): DoorPlan[] {
  const middleZ = (bay.z0 + bay.z1) / 2;
  return [
    { kind, side: -1, bay, coveredArea: { ...bay, z1: middleZ } },
    { kind, side: 1, bay, coveredArea: { ...bay, z0: middleZ } },
  ];
}

function planFoldingDoors(bay: GearBay, side: number): DoorPlan[] {
  const outerEdge = side > 0 ? bay.z1 : bay.z0;
  const sectionWidth = (-side * (bay.z1 - bay.z0)) / FOLD_COUNT;
  return Array.from({ length: FOLD_COUNT }, (_, section) => {
    const edges = [outerEdge + section * sectionWidth, outerEdge + (section + 1) * sectionWidth];
    const coveredArea = { x0: bay.x0, x1: bay.x1, z0: Math.min(...edges), z1: Math.max(...edges) };
    return { kind: 'atr-fold', side, bay, coveredArea, section };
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
