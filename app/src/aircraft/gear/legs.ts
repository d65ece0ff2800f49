import { BoxGeometry, type BufferGeometry, CylinderGeometry } from 'three';
import { mergeGeometries } from 'three/addons/utils/BufferGeometryUtils.js';
import type { Triple } from '../airframe/build';
import { cabinFloorFor } from '../airframe/doors-windows';
import type { UndersideLookup, WingLookup } from '../airframe/underside';
import { wingBottomAt } from '../airframe/wings';
import type { AircraftFamily } from '../types/families';
import type { AircraftProfile } from '../types/profiles';
import type { BayArea, GearBay } from './bays';
import type { GearLeg } from './layout';

/** Where a leg stands, where it is stowed, and how much space it needs. Metres, model frame. */
export type LegPlan = {
  leg: GearLeg;
  side: number; // sign of the leg's z
  nose: boolean;
  center: boolean;
  isWingMain: boolean; // on the wing: folds inwards and lays its wheels on their side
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
const STRUT_BAY = { halfLengthM: 0.27, beyondLegM: 0.16, ceilingInboardM: 0.1, stepM: 0.05, toleranceM: 0.005 };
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
  const { profile, family, undersideAt, wingAt } = site;
  const bodyRadius = profile.width / 2;
  const isAtr = family === 'ATR72';
  const side = Math.sign(leg.z);
  const nose = side === 0 && !leg.center;
  const isUnderBody = Boolean(leg.body || leg.center);
  const isWingMain = !nose && !isUnderBody && (!profile.turboprop || isAtr);
  const isJetMain = isWingMain && !isAtr;

  const halfLength = ((axleCount(leg) - 1) * leg.axle) / 2 + leg.radius;
  const halfWidth = TYRE_HALF_WIDTH * leg.radius + (leg.single ? 0 : leg.pair / 2);
  const [stowedHalfHeight, stowedHalfWidth] = isWingMain ? [halfWidth, leg.radius] : [leg.radius, halfWidth];

  let targetX = leg.x;
  if (nose) targetX += Math.min(0.9, 0.32 * bodyRadius);
  else if (leg.center) targetX -= 2 * halfLength + 0.8;
  else if (leg.body) targetX -= Math.min(2.4, 0.9 * halfLength);
  const targetZ = isWingMain ? side * bodyRadius * (isAtr ? 0.7 : 0.4) : leg.z;
  let highestSkin = -Infinity;
  for (const dx of [-halfLength, 0, halfLength]) {
    for (const dz of [-stowedHalfWidth, 0, stowedHalfWidth])
      highestSkin = Math.max(highestSkin, undersideAt(targetX + dx, targetZ + dz));
  }
  const isInPod = profile.cargo && side !== 0;
  const stowedY = highestSkin + stowedHalfHeight + CLEARANCE_M.below;
  const extendedPosition = [leg.x, leg.radius - profile.cg, leg.z] as const;
  const stowedPosition = [targetX, isInPod ? Math.min(stowedY, POD.middle * profile.width) : stowedY, targetZ] as const;

  const strutTopZ = profile.fixedGear ? side * FIXED_STRUT_TOP_SHARE * bodyRadius : leg.z;
  let strutTop: Triple = [leg.x, undersideAt(leg.x, strutTopZ) + 0.15, strutTopZ];
  if (isJetMain) strutTop = [strutTopXInWing(leg, wingAt), wingAt(Math.abs(leg.z) - 0.2).y, leg.z];
  else if (isWingMain) strutTop = [leg.x, -0.02, side * 0.84 * bodyRadius];
  else if (nose) strutTop = [leg.x, stowedPosition[1] + leg.radius + 0.3, 0];
  const [braceX, braceY, braceZ] = nose ? [-0.55, 0.1, 0.15] : isAtr ? [0.3, 0.08, -0.1] : [0.5, 0.1, 0.15];
  const braceTop = profile.fixedGear
    ? null
    : ([strutTop[0] + braceX, strutTop[1] + braceY, strutTop[2] + side * braceZ] as const);

  const plan = {
    leg,
    side,
    nose,
    center: Boolean(leg.center),
    isWingMain,
    extendedPosition,
    stowedPosition,
    strutTop,
    braceTop,
  };
  const wheelSize = { halfLength, halfWidth, stowedHalfHeight, stowedHalfWidth };
  if (profile.fixedGear) return { ...plan, ...wheelSize, bay: null, strutBay: null };
  const bay = planBay({ ...plan, ...wheelSize }, legIndex, site);
  return { ...plan, ...wheelSize, bay, strutBay: isJetMain ? planStrutBay(leg, bay, legIndex, site) : null };
}

function strutTopXInWing({ x, z }: GearLeg, wingAt: WingLookup): number {
  const { leading, trailing } = wingAt(Math.abs(z));
  return Math.max(x, trailing + MIN_STRUT_TOP_SHARE * (leading - trailing));
}

const axleCount = ({ n, single }: GearLeg) => (single ? n : n / 2);

function planBay(plan: Omit<LegPlan, 'bay' | 'strutBay'>, legIndex: number, { profile, family }: GearSite): GearBay {
  const {
    leg,
    side,
    nose,
    isWingMain,
    extendedPosition,
    stowedPosition,
    halfLength,
    stowedHalfHeight,
    stowedHalfWidth,
  } = plan;
  const wheelReach = nose ? leg.radius : 0.2;
  const bay = {
    id: `gear-${legIndex}`,
    x0: Math.min(stowedPosition[0] - halfLength, extendedPosition[0] - wheelReach) - CLEARANCE_M.x,
    x1: Math.max(stowedPosition[0] + halfLength, extendedPosition[0] + wheelReach) + CLEARANCE_M.x,
    z0: stowedPosition[2] - stowedHalfWidth - CLEARANCE_M.z,
    z1: stowedPosition[2] + stowedHalfWidth + CLEARANCE_M.z,
    ceiling: stowedPosition[1] + stowedHalfHeight + CLEARANCE_M.above,
    exposed: isWingMain && (profile.baseFamily ?? family) === '737',
  };
  // A higher bay would cut through the side of the fuselage above the wing.
  if (!profile.turboprop && !nose) bay.ceiling = Math.min(bay.ceiling, cabinFloorFor(profile, family));
  if (profile.cargo && side !== 0) bay.ceiling = stowedPosition[1] + POD.roomM;
  if (family === 'ATR72' && side !== 0) {
    bay.ceiling = Math.min(bay.ceiling, ATR_CEILING_M);
    bay.z0 += side > 0 ? -0.08 : 0.05;
    bay.z1 += side > 0 ? -0.05 : 0.08;
  } else if (isWingMain) {
    if (side > 0) bay.z1 += STRUT_ROOM_M;
    else bay.z0 -= STRUT_ROOM_M;
  }
  return bay;
}

/**
 * Returns the slot in the wing for a leg's strut. It runs from the leg to the belly fairing, or to the bay of the
 * wheels if that reaches further out.
 */
function planStrutBay(leg: GearLeg, wheelBay: GearBay, legIndex: number, site: GearSite): GearBay {
  const { profile, undersideAt, wingAt } = site;
  const side = Math.sign(leg.z);
  const legDistance = Math.abs(leg.z);
  const strutTopX = strutTopXInWing(leg, wingAt);
  const [x0, x1] = [strutTopX - STRUT_BAY.halfLengthM, strutTopX + STRUT_BAY.halfLengthM];
  const isWingLowestAt = (z: number) =>
    [x0, x1].every((x) => {
      const wingBottom = wingBottomAt(profile, z, wingAt(z), x);
      return undersideAt(x, z) > wingBottom - STRUT_BAY.toleranceM;
    });

  const wheelBayEdge = side > 0 ? wheelBay.z1 : -wheelBay.z0;
  let innerEdge = legDistance;
  while (innerEdge > wheelBayEdge && isWingLowestAt(innerEdge - STRUT_BAY.stepM)) innerEdge -= STRUT_BAY.stepM;
  innerEdge = Math.max(innerEdge, wheelBayEdge);
  const outerEdge = legDistance + STRUT_BAY.beyondLegM;
  const [z0, z1] = side > 0 ? [innerEdge, outerEdge] : [-outerEdge, -innerEdge];
  const ceiling = wingAt(legDistance - STRUT_BAY.ceilingInboardM).y;
  return { id: `strut-${legIndex}`, x0, x1, z0, z1, ceiling, exposed: false };
}

/** Returns the doors of a leg in building order: each section of a folding door is attached to the one before it. */
export function planDoors(plan: LegPlan, { profile, family }: GearSite): DoorPlan[] {
  const { bay, strutBay, side: outboardEdge } = plan;
  const inboardEdge = -outboardEdge;
  const doors: DoorPlan[] = [];
  if (bay && !bay.exposed) {
    if (plan.nose || plan.center || plan.leg.body) {
      const kind = plan.nose ? 'nose' : 'body';
      const middle = (bay.z0 + bay.z1) / 2;
      doors.push({ kind, side: -1, bay, area: { ...bay, z1: middle } });
      doors.push({ kind, side: 1, bay, area: { ...bay, z0: middle } });
    } else if (family === 'ATR72') {
      doors.push(...planFoldingDoors(bay, outboardEdge));
    } else if (profile.cargo) {
      const podDoor: DoorPlan = { kind: 'body', side: outboardEdge, bay, area: bay };
      doors.push(podDoor);
    } else {
      const wheelDoor: DoorPlan = { kind: 'hydraulic', side: inboardEdge, bay, area: bay };
      doors.push(wheelDoor);
    }
  }
  if (strutBay) {
    const openAngle = family === 'EJet' ? 0.8 * Math.PI : undefined;
    doors.push({ kind: 'strut', side: outboardEdge, bay: strutBay, area: strutBay, angle: openAngle });
  }
  return doors;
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
