import { BufferAttribute, BufferGeometry, MathUtils, SphereGeometry } from 'three';
import type { AircraftFamily } from '../types/families';
import { aircraftPlanforms, wingtipDevices } from '../types/planforms';
import type { AircraftProfile, WingtipKind } from '../types/profiles';
import type { AirframeBuild } from './build';
import type { Side } from './skin-surfaces';

/** A section of a wing or tail: distance from the centre line, height, and x of its leading and trailing edge. */
export type WingStation = { z: number; y: number; leading: number; trailing: number };

export type WingPlan = {
  stations: WingStation[]; // root to tip, without the wingtip device
  surfaceStations: WingStation[]; // with the wingtip device
  lowerStations: WingStation[] | null; // the lower part of a split wingtip
  tipX: number;
  tipChord: number;
  tip: [x: number, y: number, z: number];
  tipRise: number;
  half: number;
};

const STATION_GAP_M = 0.8;
const WINGTIP_STEPS = 16;
const LOWER_STEPS = 12;
const FENCE_STEPS = 8;
const LOWER_FENCE_SHARE = 0.65; // height of a wingtip fence's lower half, as a share of the upper half's
const SPLIT_DEFAULTS = { drop: 0.72, sweep: 1.74, chord: 0.24 };
const KINKED_DEVICES: readonly WingtipKind[] = ['winglet', 'fence', 'split'];
const KINK_SHARE = 0.12; // share of a winglet's length over which it bends upwards before it runs straight
/**
 * A wingtip device is swept back and gets narrower from the wing's end to its tip. How far this has progressed at a
 * point, from 0 to 1, depends on how far outboard and how far up the point lies. These are the weights of both.
 */
const TAPER_WEIGHTS = { outboard: 0.35, rise: 0.65 };

export function wingPlanFor(profile: AircraftProfile, family: AircraftFamily): WingPlan {
  const stations = wingStationsFor(profile, family);
  const wingEnd = stations.at(-1)!;
  const { tipRise = 0 } = aircraftPlanforms[family];
  const hasSplitWingtip = profile.tip === 'split';
  return {
    stations,
    surfaceStations: [...stations, ...wingtipDeviceStations(wingEnd, profile, family)],
    lowerStations: hasSplitWingtip ? lowerWingletStations(wingEnd, profile, family) : null,
    tipX: wingEnd.leading,
    tipChord: wingEnd.leading - wingEnd.trailing,
    tip: [wingEnd.leading, wingEnd.y, wingEnd.z],
    tipRise,
    half: profile.span / 2,
  };
}

/** Returns the sections of a wing without its wingtip device. They are at most 0.8 m apart. */
function wingStationsFor(profile: AircraftProfile, family: AircraftFamily): WingStation[] {
  const noseX = profile.length / 2;
  const rows = aircraftPlanforms[family].wing.map(([z, leading, trailing]) => ({
    z,
    leading: noseX - leading,
    trailing: noseX - trailing,
  }));
  if (profile.turboprop) rows.unshift({ ...rows[0], z: 0 }); // a high wing runs across the fuselage

  const tip = rows.at(-1)!;
  const rootZ = wingRootZ(profile);
  const heightAt = (z: number) => {
    const spanShare = Math.max(0, z - rootZ) / (tip.z - rootZ);
    return wingRootHeight(profile) + wingFlexFor(profile, family) * spanShare ** 2;
  };
  const stations: WingStation[] = [];
  for (let i = 1; i < rows.length; i++) {
    const [from, to] = [rows[i - 1], rows[i]];
    const steps = Math.max(3, Math.ceil((to.z - from.z) / STATION_GAP_M));
    for (let step = 0; step < steps; step++) {
      const t = step / steps;
      const z = MathUtils.lerp(from.z, to.z, t);
      const leading = MathUtils.lerp(from.leading, to.leading, t);
      const trailing = MathUtils.lerp(from.trailing, to.trailing, t);
      stations.push({ z, y: heightAt(z), leading, trailing });
    }
  }
  return [...stations, { ...tip, y: heightAt(tip.z) }];
}

/** Returns the distance of the wing root from the centre line. It lies inside the fuselage. */
export const wingRootZ = ({ width: fuselageWidth }: AircraftProfile): number => 0.35 * fuselageWidth;

/** Returns the height of the wing root above the fuselage axis. */
export function wingRootHeight(profile: AircraftProfile): number {
  return profile.wingY ?? (profile.turboprop ? 0.45 : -0.24) * profile.width;
}

function wingFlexFor(profile: AircraftProfile, family: AircraftFamily): number {
  if (profile.wingFlex !== undefined) return profile.wingFlex;
  return profile.turboprop ? TURBOPROP_TIP_ABOVE_ROOT_M : jetTipHeightAboveRoot(profile, family);
}

/** Height of a turboprop's wing tip above its wing root, for types without a value of their own. */
export const TURBOPROP_TIP_ABOVE_ROOT_M = 0.15;

/** Returns the height of a jet's wing tip above its wing root, for types without a value of their own. */
export function jetTipHeightAboveRoot({ tip }: AircraftProfile, family: AircraftFamily): number {
  if (tip === 'raked-flex') return 2.5;
  return family === 'A350' ? 1.8 : 0.8;
}

/** Returns the sections of a winglet, sharklet or fence above the wing's end. Some wings have none. */
function wingtipDeviceStations(wingEnd: WingStation, profile: AircraftProfile, family: AircraftFamily): WingStation[] {
  const device = wingtipDevices[profile.tip];
  const { tipRise: height, tipSweep, tipChord } = aircraftPlanforms[family];
  if (!device || !height) return [];
  const sweep = tipSweep ?? device.sweepM;
  const chordAtTip = tipChord ?? device.tipChordM;
  const chordAtWing = wingEnd.leading - wingEnd.trailing;

  const width = Math.max(0, profile.span / 2 - wingEnd.z);
  const curve = KINKED_DEVICES.includes(profile.tip) ? kinkedCurveAt : roundCurveAt;
  return Array.from({ length: WINGTIP_STEPS }, (_, k) => {
    const { riseShare, outboardShare } = curve((k + 1) / WINGTIP_STEPS);
    const taperShare = TAPER_WEIGHTS.outboard * outboardShare + TAPER_WEIGHTS.rise * riseShare;
    const leading = wingEnd.leading - sweep * taperShare;
    const chord = MathUtils.lerp(chordAtWing, chordAtTip, taperShare);
    return {
      z: wingEnd.z + width * outboardShare,
      y: wingEnd.y + height * riseShare,
      leading,
      trailing: leading - chord,
    };
  });
}

/**
 * The curve of a wingtip device in front view. `t` runs from 0 at the wing's end to 1 at the tip. The result has the
 * shares of the device's height and of its width that are reached there.
 */
type DeviceCurve = (t: number) => { riseShare: number; outboardShare: number };

/** Bends upwards over a short length, then runs straight. */
const kinkedCurveAt: DeviceCurve = (t) => {
  const rise = t < KINK_SHARE ? t ** 2 / (2 * KINK_SHARE) : t - KINK_SHARE / 2;
  const totalRise = 1 - KINK_SHARE / 2;
  return { riseShare: rise / totalRise, outboardShare: t };
};

/** A quarter of an ellipse. */
const roundCurveAt: DeviceCurve = (t) => {
  const angle = (t * Math.PI) / 2;
  return { riseShare: 1 - Math.cos(angle), outboardShare: Math.sin(angle) };
};

/** Returns the sections of the lower part of a split wingtip. */
function lowerWingletStations(wingEnd: WingStation, profile: AircraftProfile, family: AircraftFamily): WingStation[] {
  const {
    tipLowerDrop: drop = SPLIT_DEFAULTS.drop,
    tipLowerSweep: sweep = SPLIT_DEFAULTS.sweep,
    tipLowerChord: chord = SPLIT_DEFAULTS.chord,
  } = aircraftPlanforms[family];
  const outboard = Math.max(0, profile.span / 2 - wingEnd.z);
  return Array.from({ length: LOWER_STEPS + 1 }, (_, k) => {
    const t = k / LOWER_STEPS;
    const leading = wingEnd.leading - sweep * t;
    return {
      z: wingEnd.z + outboard * t,
      y: wingEnd.y - drop * t,
      leading,
      trailing: leading - MathUtils.lerp(wingEnd.leading - wingEnd.trailing, chord, t),
    };
  });
}

/**
 * Returns the sections of a wingtip fence's lower half, which hangs down from the wing's end. It tapers like the upper
 * half.
 */
function lowerFenceStations(plan: WingPlan): WingStation[] {
  const { stations: wingStations, surfaceStations: stationsWithUpperFence, tipRise: upperHeight } = plan;
  const wingEnd = wingStations.at(-1)!;
  const fenceTop = stationsWithUpperFence.at(-1)!;
  const lowerHeight = upperHeight * LOWER_FENCE_SHARE;
  return Array.from({ length: FENCE_STEPS + 1 }, (_, k) => {
    const t = k / FENCE_STEPS;
    return {
      z: wingEnd.z,
      y: wingEnd.y - lowerHeight * t,
      leading: MathUtils.lerp(wingEnd.leading, fenceTop.leading, t),
      trailing: MathUtils.lerp(wingEnd.trailing, fenceTop.trailing, t),
    };
  });
}

/** Returns the edges and the height of the wing at a distance from the centre line. */
export function wingAt({ stations }: Pick<WingPlan, 'stations'>, z: number): Omit<WingStation, 'z'> {
  let i = 1;
  while (i < stations.length - 1 && stations[i].z < z) i++;
  const [from, to] = [stations[i - 1], stations[i]];
  const t = MathUtils.clamp((z - from.z) / (to.z - from.z), 0, 1);
  return {
    leading: MathUtils.lerp(from.leading, to.leading, t),
    trailing: MathUtils.lerp(from.trailing, to.trailing, t),
    y: MathUtils.lerp(from.y, to.y, t),
  };
}

const CHORD_POSITIONS = [0, 0.004, 0.015, 0.04, 0.08, 0.15, 0.25, 0.4, 0.55, 0.7, 0.82, 0.91, 0.97, 1];
/**
 * Points around an airfoil: along its upper side (`upOrDown` 1) to the trailing edge, and back along its lower side
 * (-1). `chordPosition` runs from 0 at the leading edge to 1 at the trailing edge.
 */
const AIRFOIL_POINTS = [
  ...CHORD_POSITIONS.map((chordPosition) => ({ chordPosition, upOrDown: 1 as const })),
  ...CHORD_POSITIONS.slice(1, -1)
    .reverse()
    .map((chordPosition) => ({ chordPosition, upOrDown: -1 as const })),
];
const CAMBER = 0.009;

type SurfacePlan = { surfaceStations: WingStation[] } | WingPlan;
type SurfaceProfile = Pick<AircraftProfile, 'span' | 'turboprop'> & {
  airfoilThickness?: number;
  airfoilCamber?: number;
};

/**
 * Builds a smooth airfoil surface through the sections of a wing or a tailplane. With `fence` or `splitLower`, builds
 * the lower part of a wing's fence or split wingtip instead.
 */
export function buildLiftingSurface(
  plan: SurfacePlan,
  profile: SurfaceProfile,
  side: Side,
  { fence: isLowerFence = false, splitLower: isLowerWinglet = false }: { fence?: boolean; splitLower?: boolean } = {},
): BufferGeometry {
  const stations = surfaceStationsOf(plan, isLowerFence, isLowerWinglet);
  const positions: number[] = [];
  stations.forEach((station, i) => {
    const inboard = stations[Math.max(0, i - 1)];
    const outboard = stations[Math.min(stations.length - 1, i + 1)];
    const rise = outboard.y - inboard.y;
    const run = outboard.z - inboard.z;
    const slopeLength = Math.hypot(rise, run) || 1;
    const chord = station.leading - station.trailing;
    for (const { chordPosition, upOrDown } of AIRFOIL_POINTS) {
      const skinHeight = chord * skinHeightInChords(profile, station.z, chordPosition, upOrDown);
      positions.push(
        station.leading - chord * chordPosition,
        station.y + (skinHeight * Math.abs(run)) / slopeLength,
        side * (station.z - (skinHeight * rise) / slopeLength),
      );
    }
  });

  const ringSize = AIRFOIL_POINTS.length;
  const index: number[] = [];
  const addTriangle = (a: number, b: number, c: number) => index.push(a, side === 1 ? c : b, side === 1 ? b : c);
  for (let i = 1; i < stations.length; i++) {
    for (let k = 0; k < ringSize; k++) {
      const next = (k + 1) % ringSize;
      const [inner, outer] = [(i - 1) * ringSize, i * ringSize];
      addTriangle(inner + k, outer + k, inner + next);
      addTriangle(inner + next, outer + k, outer + next);
    }
  }
  const lastRing = (stations.length - 1) * ringSize;
  for (let k = 1; k < ringSize - 1; k++) {
    addTriangle(0, k, k + 1);
    addTriangle(lastRing, lastRing + k + 1, lastRing + k);
  }

  const geometry = new BufferGeometry().setAttribute('position', new BufferAttribute(new Float32Array(positions), 3));
  geometry.setIndex(index);
  geometry.computeVertexNormals();
  return geometry;
}

function surfaceStationsOf(plan: SurfacePlan, isLowerFence: boolean, isLowerWinglet: boolean): WingStation[] {
  if (isLowerFence) return lowerFenceStations(plan as WingPlan);
  if (isLowerWinglet) return (plan as WingPlan).lowerStations!;
  return plan.surfaceStations;
}

/** Returns the height of the wing's lower skin at x, given the wing's section there. */
export function wingBottomAt(profile: SurfaceProfile, z: number, section: Omit<WingStation, 'z'>, x: number): number {
  const chord = section.leading - section.trailing;
  const chordPosition = (section.leading - x) / chord;
  return section.y + chord * skinHeightInChords(profile, z, chordPosition, -1);
}

/** Returns the height of the upper (`upOrDown` 1) or lower (-1) skin above the chord line, in lengths of the chord. */
function skinHeightInChords(profile: SurfaceProfile, z: number, chordPosition: number, upOrDown: 1 | -1): number {
  const jetThickness = 0.12 - (0.035 * z) / (profile.span / 2);
  const thickness = profile.airfoilThickness ?? (profile.turboprop ? 0.13 : jetThickness);
  const camber = (profile.airfoilCamber ?? CAMBER) * Math.sin(Math.PI * chordPosition);
  return camber + upOrDown * Math.max(0, halfThickness(chordPosition, thickness));
}

/**
 * Returns half the thickness of a NACA four-digit airfoil with a closed trailing edge. All lengths are shares of the
 * chord, and `x` is the distance from the leading edge.
 */
function halfThickness(x: number, thickness: number): number {
  return 5 * thickness * (0.2969 * Math.sqrt(x) - 0.126 * x - 0.3516 * x ** 2 + 0.2843 * x ** 3 - 0.1036 * x ** 4);
}

const FLAP_TRACKS = [0.28, 0.42, 0.56]; // distances of the flap tracks from the centre line, as shares of half the span
/**
 * Size of a fairing under the wing. The first two are the distances from the wing down to the fairing's widest level
 * and to its flat top. `depthM` is the distance from the widest level down to the lower end.
 */
const FLAP_TRACK = { widestBelowWingM: 0.18, topBelowWingM: 0.02, depthM: 0.16 };

/**
 * Returns a fairing of the shape of a boat's hull: the lower half of a sphere, and straight sides up to a flat top near
 * the wing. `addFlapTrackFairings` scales it to its size.
 */
function createFlapTrackFairing(): BufferGeometry {
  const fairing = new SphereGeometry(1, 16, 8);
  const { position } = fairing.attributes;
  const flatTopY = (FLAP_TRACK.widestBelowWingM - FLAP_TRACK.topBelowWingM) / FLAP_TRACK.depthM;
  for (let i = 0; i < position.count; i++) {
    const isInUpperHalf = position.getY(i) > 0.01; // tolerates rounding errors
    if (isInUpperHalf) position.setY(i, flatTopY);
  }
  fairing.computeVertexNormals();
  return fairing;
}

/** Adds one wing with its flap-track fairings and the lower part of its wingtip device. */
export function addWing(build: AirframeBuild, side: Side): void {
  const { profile, wingPlan, parts } = build;
  parts.add('secondary', () => buildLiftingSurface(wingPlan, profile, side));
  if (!profile.turboprop && !profile.rearEngines) addFlapTrackFairings(build, side);
  const hasLowerWinglet = wingPlan.lowerStations !== null;
  if (hasLowerWinglet) {
    parts.add('secondary', () => buildLiftingSurface(wingPlan, profile, side, { splitLower: true }));
  }
  const hasWingtipFence = profile.tip === 'fence';
  if (hasWingtipFence) {
    parts.add('secondary', () => buildLiftingSurface(wingPlan, profile, side, { fence: true }));
  }
}

function addFlapTrackFairings({ profile, wingPlan, parts }: AirframeBuild, side: Side): void {
  for (const share of FLAP_TRACKS) {
    const z = share * wingPlan.half;
    const wing = wingAt(wingPlan, z);
    parts.add('body', createFlapTrackFairing, {
      position: [wing.trailing + 0.35, wing.y - FLAP_TRACK.widestBelowWingM, side * z],
      scale: [0.027 * profile.length, FLAP_TRACK.depthM, 0.22],
    });
  }
}

/** Adds the coloured glass of the navigation light at the wingtip. */
export function addNavigationLight({ wingPlan, parts }: AirframeBuild, side: Side): void {
  const [x, y, z] = wingPlan.tip;
  const position = [x, y + 0.1, side * z] as const;
  parts.add(side === -1 ? 'leftMarker' : 'rightMarker', () => new SphereGeometry(0.16, 6, 5), { position });
}
