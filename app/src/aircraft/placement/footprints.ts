import type { PlanPoint, Polyline } from '../../core/plan';
import { surfaceLayerHeights } from '../../scene/blocks/geometry/surface-geometry';
import { type FuselageStation, fuselageStations } from '../airframe/fuselage-loft';
import { jetTipHeightAboveRoot, wingRootZ } from '../airframe/wings';
import { type AircraftFamily, aircraftFamilyOf } from '../types/families';
import { estimatedWingTipX, wingtipDevices } from '../types/planforms';
import { type AircraftProfile, aircraftProfiles, type WingtipKind } from '../types/profiles';
import { convexHull } from './grown-hull';

export type PlanBox = { minX: number; maxX: number; minZ: number; maxZ: number };
/** Metres above the ground. */
export type HeightBand = { readonly minY: number; readonly maxY: number };
export type FootprintPart = HeightBand & { readonly polygon: Polyline; readonly bounds: Readonly<PlanBox> };

/** The space that an object on the ground takes up. All collision tests compare footprints. Scene metres. */
export type Footprint = {
  /** The type designator as it was given, or "SERVICE" for everything that is no aircraft, such as vehicles. */
  readonly model: string;
  /** For an aircraft, the middle of its fuselage. */
  readonly center: PlanPoint;
  /** Unit vector from tail to nose. */
  readonly u: PlanPoint;
  readonly bounds: Readonly<PlanBox>;
  /** Points that must be on paving. For an aircraft, its nose wheel and main wheels, estimated from its size. */
  readonly wheels: Polyline;
  readonly parts: readonly FootprintPart[];
  /**
   * The same footprint with a margin, stored when it is first requested. It is stored here and not in a WeakMap, where
   * it would stay in memory until a major garbage collection.
   */
  inflated?: Footprint;
};

/**
 * The outline of an aircraft type, as seen from above. Points are [along, across]: metres towards the nose and to the
 * right, from the middle of the fuselage.
 */
export type FootprintTemplate = {
  readonly parts: readonly (HeightBand & { readonly polygon: Polyline })[];
  readonly wheels: Polyline;
};

const DEVICE_HEIGHT_M: Partial<Record<WingtipKind, number>> = { fence: 1.6, blended: 2.5, curved: 3.1 };
const DEFAULT_DEVICE_HEIGHT_M = 2.2;
const TIP_CHORD_SHARE = 0.038; // chord of the wing tips, as a share of the span
// height of a runway's surface and of the gap that models keep above it
const GROUND_HEIGHT_M = surfaceLayerHeights.runway + 0.03;

const templates = new Map<string, FootprintTemplate>(); // kept while the page is open

/** Returns the outline of an aircraft type. Upper and lower case make no difference in its designator. */
export function footprintTemplate(designator: string | null | undefined): FootprintTemplate {
  const key = (designator ?? '').toUpperCase();
  let template = templates.get(key);
  if (!template) {
    const family = aircraftFamilyOf(key);
    template = createTemplate(aircraftProfiles[family], family);
    templates.set(key, template);
  }
  return template;
}

/**
 * The corners of each outline's convex hull. Only these corners can determine the bounds of a footprint, whatever its
 * heading.
 */
const outerCorners = new WeakMap<FootprintTemplate, Polyline>();

function outerCornersOf(template: FootprintTemplate): Polyline {
  let corners = outerCorners.get(template);
  if (!corners) {
    corners = convexHull(template.parts.flatMap(({ polygon }) => polygon));
    outerCorners.set(template, corners);
  }
  return corners;
}

/**
 * Returns the corners of an aircraft's convex hull in the scene. `center` is the middle of its fuselage, and `forward`
 * the unit vector towards its nose.
 */
export function aircraftCorners(designator: string, center: PlanPoint, forward: PlanPoint): PlanPoint[] {
  const [x, z] = center;
  const [forwardX, forwardZ] = forward;
  return outerCornersOf(footprintTemplate(designator)).map(([along, across]) => [
    x + along * forwardX - across * forwardZ,
    z + along * forwardZ + across * forwardX,
  ]);
}

/**
 * Returns the footprint of an aircraft that stands with the middle of its fuselage at `center` and its nose towards
 * `u`. Its parts are computed when first read, because every moving aircraft gets a new footprint in each frame, and
 * few come near anything.
 */
export function aircraftFootprint(designator: string | null | undefined, center: PlanPoint, u: PlanPoint): Footprint {
  const template = footprintTemplate(designator);
  const toScene = ([along, across]: PlanPoint): PlanPoint => [
    center[0] + along * u[0] - across * u[1],
    center[1] + along * u[1] + across * u[0],
  ];
  const bounds = emptyBox();
  for (const [along, across] of outerCornersOf(template)) {
    const x = center[0] + along * u[0] - across * u[1];
    const z = center[1] + along * u[1] + across * u[0];
    if (x < bounds.minX) bounds.minX = x;
    if (x > bounds.maxX) bounds.maxX = x;
    if (z < bounds.minZ) bounds.minZ = z;
    if (z > bounds.maxZ) bounds.maxZ = z;
  }
  let parts: FootprintPart[] | undefined;
  let wheels: PlanPoint[] | undefined;
  return {
    model: designator ?? '',
    center,
    u,
    bounds,
    get wheels() {
      return (wheels ??= template.wheels.map(toScene));
    },
    get parts() {
      return (parts ??= template.parts.map((part) => footprintPart(part.polygon, part, toScene)));
    },
  };
}

const STRAIGHT_TOLERANCE_M = 0.01;

/**
 * Removes fuselage sections in the middle of straight parts of the outline, because every collision test compares all
 * corners with all others.
 */
function removeRedundantSections(sections: readonly FuselageStation[]): FuselageStation[] {
  const kept = [sections[0]];
  let keptIndex = 0;
  for (let i = 2; i < sections.length; i++) {
    const skipped = sections.slice(keptIndex + 1, i);
    if (isOutlineStraight(sections[keptIndex], skipped, sections[i])) continue;
    keptIndex = i - 1;
    kept.push(sections[keptIndex]);
  }
  return [...kept, sections.at(-1)!];
}

/** Returns whether the side of the fuselage runs straight from one section to another, as seen from above. */
function isOutlineStraight(from: FuselageStation, between: readonly FuselageStation[], to: FuselageStation): boolean {
  const [fromX, , fromHalfWidth] = from;
  const [toX, , toHalfWidth] = to;
  const slope = (toHalfWidth - fromHalfWidth) / (toX - fromX);
  return between.every(([x, , halfWidth]) => {
    const straightHalfWidth = fromHalfWidth + slope * (x - fromX);
    return Math.abs(straightHalfWidth - halfWidth) < STRAIGHT_TOLERANCE_M;
  });
}

/**
 * Returns a function that moves a footprint to a position and returns it. It returns the same object every time, so a
 * result is valid only until the next call. This is meant for searches through thousands of positions, where new
 * footprints would keep the garbage collector busy. The parts are computed when they are read, and the bounds are large
 * enough for every heading.
 */
export function createMovingFootprint(
  designator: string,
  template = footprintTemplate(designator),
): (x: number, z: number, ux: number, uz: number) => Footprint {
  const reachM = Math.max(...template.parts.flatMap(({ polygon }) => polygon.map((corner) => Math.hypot(...corner))));
  const wheels = template.wheels.map((): [number, number] => [0, 0]);
  const parts = template.parts.map(({ polygon, minY, maxY }) => ({
    polygon: polygon.map((): [number, number] => [0, 0]),
    bounds: emptyBox(),
    minY,
    maxY,
  }));
  const center: [number, number] = [0, 0];
  const u: [number, number] = [1, 0];
  const bounds = emptyBox();
  let arePartsCurrent = false;

  const transformPoints = (from: Polyline, to: [number, number][]) => {
    for (let index = 0; index < to.length; index++) {
      const along = from[index][0];
      const across = from[index][1];
      to[index][0] = center[0] + along * u[0] - across * u[1];
      to[index][1] = center[1] + along * u[1] + across * u[0];
    }
  };
  const footprint: Footprint = {
    model: designator,
    center,
    u,
    bounds,
    get wheels() {
      transformPoints(template.wheels, wheels);
      return wheels;
    },
    get parts() {
      if (!arePartsCurrent) {
        for (let index = 0; index < parts.length; index++) {
          transformPoints(template.parts[index].polygon, parts[index].polygon);
          updateBounds(parts[index].polygon, parts[index].bounds);
        }
        arePartsCurrent = true;
      }
      return parts;
    },
  };
  return (x, z, ux, uz) => {
    center[0] = x;
    center[1] = z;
    u[0] = ux;
    u[1] = uz;
    arePartsCurrent = false;
    bounds.minX = x - reachM;
    bounds.maxX = x + reachM;
    bounds.minZ = z - reachM;
    bounds.maxZ = z + reachM;
    return footprint;
  };
}

/** Returns a part of a footprint. `polygon` must have scene points, unless `toScene` converts them. */
export function footprintPart(
  polygon: Polyline,
  { minY, maxY }: HeightBand,
  toScene: (point: PlanPoint) => PlanPoint = (point) => point,
): FootprintPart {
  const scenePolygon = polygon.map(toScene);
  return { polygon: scenePolygon, bounds: updateBounds(scenePolygon, emptyBox()), minY, maxY };
}

function updateBounds(polygon: Polyline, bounds: PlanBox): PlanBox {
  resetBox(bounds);
  for (let index = 0; index < polygon.length; index++) {
    const x = polygon[index][0];
    const z = polygon[index][1];
    if (x < bounds.minX) bounds.minX = x;
    if (x > bounds.maxX) bounds.maxX = x;
    if (z < bounds.minZ) bounds.minZ = z;
    if (z > bounds.maxZ) bounds.maxZ = z;
  }
  return bounds;
}

// ── Shapes of aircraft types ──

type FootprintTemplatePart = FootprintTemplate['parts'][number];

function createTemplate(profile: AircraftProfile, family: AircraftFamily): FootprintTemplate {
  const { length, width, tip } = profile;
  const sideParts = [-1, 1].flatMap((side) => {
    const device = wingtipDevices[tip] ? [wingtipDevicePart(profile, family, side)] : [];
    return [wingPart(profile, family, side), ...device, tailplanePart(profile, side)];
  });
  const mainWheelsAcross = 0.66 * width;
  return {
    parts: [fuselagePart(profile, family), ...sideParts, finPart(profile)],
    wheels: [
      [0.34 * length, 0],
      [-0.08 * length, -mainWheelsAcross],
      [-0.08 * length, mainWheelsAcross],
    ],
  };
}

/** Returns the height (y in the scene) of the fuselage axis when the aircraft stands on a runway. */
const axisHeightOf = ({ cg: axisAboveGround }: AircraftProfile): number => GROUND_HEIGHT_M + axisAboveGround;
const wingRootHeightOf = (profile: AircraftProfile): number => axisHeightOf(profile) - 0.24 * profile.width;

function fuselagePart(profile: AircraftProfile, family: AircraftFamily): FootprintTemplatePart {
  const bodyRadius = profile.width / 2;
  const axisHeight = axisHeightOf(profile);
  const sections = removeRedundantSections(fuselageStations(profile, family));
  const leftSide = sections.map(([x, , halfWidth]): PlanPoint => [x, -halfWidth]);
  const rightSide = sections.map(([x, , halfWidth]): PlanPoint => [x, halfWidth]);
  return {
    polygon: [...leftSide, ...rightSide.reverse()],
    minY: axisHeight - 1.2 * bodyRadius,
    maxY: axisHeight + (family === '747' ? 1.7 : 1.2) * bodyRadius, // the upper deck of a 747 is higher
  };
}

function wingPart(profile: AircraftProfile, family: AircraftFamily, side: number): FootprintTemplatePart {
  const { length, span, width, tip } = profile;
  const halfSpan = span / 2;
  const rootZ = wingRootZ(profile) * side;
  const middleZ = 0.55 * halfSpan * side;
  const tipZ = halfSpan * side;
  const tipX = estimatedWingTipX(profile, family);
  const leadingEdge: Polyline = [
    [0.075 * length, rootZ],
    [-0.035 * length, middleZ],
    [tipX, tipZ],
  ];
  const trailingEdge: Polyline = [
    [tipX - TIP_CHORD_SHARE * span, tipZ],
    [-0.145 * length, middleZ],
    [-0.13 * length, rootZ],
  ];
  return {
    polygon: [...leadingEdge, ...trailingEdge],
    minY: axisHeightOf(profile) - 0.3 * width - 0.3,
    maxY: wingRootHeightOf(profile) + (tip === 'raked-flex' ? 2.5 : 2) + 0.3,
  };
}

function wingtipDevicePart(profile: AircraftProfile, family: AircraftFamily, side: number): FootprintTemplatePart {
  const { span, tip } = profile;
  const tipX = estimatedWingTipX(profile, family);
  const tipChord = TIP_CHORD_SHARE * span;
  const innerZ = (span / 2 - 0.3) * side;
  const outerZ = (span / 2 + 0.3) * side;
  const bottomY = wingRootHeightOf(profile) + jetTipHeightAboveRoot(profile, family);
  return {
    polygon: [
      [tipX, innerZ],
      [tipX - 1.1, outerZ],
      [tipX - tipChord - 1.1, outerZ],
      [tipX - tipChord, innerZ],
    ],
    minY: bottomY - 1.2,
    maxY: bottomY + (DEVICE_HEIGHT_M[tip] ?? DEFAULT_DEVICE_HEIGHT_M) + 0.3,
  };
}

function tailplanePart(profile: AircraftProfile, side: number): FootprintTemplatePart {
  const { length, span, width, height, rearEngines: isOnTopOfFin } = profile;
  const axisHeight = axisHeightOf(profile);
  const rootZ = 0.325 * width * side;
  const tipZ = 0.17 * span * side;
  return {
    polygon: [
      [-0.32 * length, rootZ],
      [-0.435 * length, tipZ],
      [-0.48 * length, tipZ],
      [-0.44 * length, rootZ],
    ],
    minY: isOnTopOfFin ? height - 1.5 : axisHeight + 0.1 * width,
    maxY: isOnTopOfFin ? height : axisHeight + 0.35 * width,
  };
}

function finPart(profile: AircraftProfile): FootprintTemplatePart {
  const { length, width, height } = profile;
  return {
    polygon: [
      [-0.3 * length, -0.25],
      [-0.49 * length, -0.25],
      [-0.49 * length, 0.25],
      [-0.3 * length, 0.25],
    ],
    minY: axisHeightOf(profile) + 0.275 * width,
    maxY: height + 0.3,
  };
}

// ── Boxes ──

function emptyBox(): PlanBox {
  return { minX: Infinity, maxX: -Infinity, minZ: Infinity, maxZ: -Infinity };
}

function resetBox(box: PlanBox): void {
  box.minX = box.minZ = Infinity;
  box.maxX = box.maxZ = -Infinity;
}

/** Returns the bounds of all parts, written into `target`. */
export function boundsOfParts(parts: readonly FootprintPart[], target: PlanBox = emptyBox()): PlanBox {
  resetBox(target);
  for (const { bounds } of parts) {
    target.minX = Math.min(target.minX, bounds.minX);
    target.maxX = Math.max(target.maxX, bounds.maxX);
    target.minZ = Math.min(target.minZ, bounds.minZ);
    target.maxZ = Math.max(target.maxZ, bounds.maxZ);
  }
  return target;
}
