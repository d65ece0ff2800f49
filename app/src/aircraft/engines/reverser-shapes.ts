import {
  BoxGeometry,
  type BufferGeometry,
  DoubleSide,
  MathUtils,
  MeshStandardMaterial,
  PlaneGeometry,
  TorusGeometry,
} from 'three';
import { mergeGeometries } from 'three/addons/utils/BufferGeometryUtils.js';
import type { AircraftProfile } from '../types/profiles';
import { NACELLE, NACELLE_SEGMENTS, type NacelleRing, type NacelleShell } from './nacelle-shell';

type Nacelle = { profile: AircraftProfile; length: number; shell: NacelleShell };

const SLEEVE = [...NACELLE.aft, ...NACELLE.sleeveJoint] as const;
/**
 * The axis on which reverser doors turn: x as a share of the nacelle's length, distance from the engine's axis as a
 * share of its radius.
 */
export const SHELL_HINGE = { x: -0.3, radius: 0.87 };
const VANES = { rings: 6, bars: 20, radius: 0.94 };
/**
 * One of the four doors of a reverser that swing outwards. `length` is a share of the nacelle's length. `thickness`,
 * and the height `raised` above the nacelle, are shares of its radius. `arcAngle` is the angle around the
 * engine's axis that the door covers, radians.
 */
const PIVOT_DOOR = { length: 0.38, arcAngle: 1.12, thickness: 0.08, raised: 0.006, segments: 16 };

/** Geometries by profile and name. All aircraft of a family have the same profile and share them. */
const shapes = new WeakMap<AircraftProfile, Map<string, BufferGeometry>>();

function cachedShape(profile: AircraftProfile, key: string, create: () => BufferGeometry): BufferGeometry {
  let profileShapes = shapes.get(profile);
  if (!profileShapes) {
    profileShapes = new Map();
    shapes.set(profile, profileShapes);
  }
  const shape = profileShapes.get(key) ?? create();
  profileShapes.set(key, shape);
  return shape;
}

const reverserSleeveRings = ({ profile, length }: Nacelle): NacelleRing[] =>
  SLEEVE.map(([x, vertical, lateral]) => [x * length, vertical * profile.engine, lateral * profile.engine]);

export function createReverserSleeve(nacelle: Nacelle): BufferGeometry {
  const { profile, shell: buildShell } = nacelle;
  return cachedShape(profile, 'sleeve', () => buildShell(reverserSleeveRings(nacelle)));
}

/** Returns the cascade vanes of a thrust reverser: the grille that appears when the rear of the cowling slides back. */
export function createReverserVanes(nacelle: Nacelle): BufferGeometry {
  const { profile, length } = nacelle;
  const radius = profile.engine;
  return cachedShape(profile, 'vanes', () => {
    const rings = Array.from({ length: VANES.rings }, (_, k) =>
      new TorusGeometry(VANES.radius * radius, 0.025 * radius, 4, 24)
        .rotateY(Math.PI / 2)
        .translate((-0.25 + 0.06 * k) * length, 0, 0),
    );
    const bars = Array.from({ length: VANES.bars }, (_, k) =>
      new BoxGeometry(0.33 * length, 0.035 * radius, 0.06 * radius)
        .translate(-0.09 * length, VANES.radius * radius, 0)
        .rotateX((k / VANES.bars) * 2 * Math.PI),
    );
    const vanes = mergeGeometries([...rings, ...bars]);
    const minVaneY = lowestY(createReverserSleeve(nacelle)) + 0.04 * radius;
    raiseLowVertices(vanes, minVaneY);
    return vanes;
  });
}

export const createVaneMaterial = () =>
  new MeshStandardMaterial({ color: 0x4b545b, roughness: 0.55, metalness: 0.6, side: DoubleSide });

function lowestY(shape: BufferGeometry): number {
  shape.computeBoundingBox();
  return shape.boundingBox!.min.y;
}

/**
 * Raises all vertices below `minY` to that height, because the vanes must fit into a nacelle with a flattened bottom.
 */
function raiseLowVertices({ attributes: { position } }: BufferGeometry, minY: number): void {
  for (let i = 0; i < position.count; i++) position.setY(i, Math.max(minY, position.getY(i)));
}

/**
 * Returns a door of a thrust reverser, at the top of the nacelle. The caller turns it around the engine's axis to its
 * place. The hinge is the origin of its coordinates, and the door reaches forward from there. The nacelle is wider than
 * high, so the doors at its sides have another shape than those at its top and bottom.
 */
export function createReverserPivotDoor(nacelle: Nacelle, isAtSide: boolean): BufferGeometry {
  const { profile, length } = nacelle;
  return cachedShape(profile, isAtSide ? 'side door' : 'upper or lower door', () => {
    const door = bendToNacelleCurvature(createFlatPivotDoor(nacelle), nacelle, isAtSide ? Math.PI / 2 : 0);
    const [hingeX, hingeY] = [SHELL_HINGE.x * length, SHELL_HINGE.radius * profile.engine];
    return door.translate(-hingeX, -hingeY, 0);
  });
}

/** Returns a pivot door that is still flat. `bendToNacelleCurvature` bends it. */
function createFlatPivotDoor({ profile, length }: Nacelle): BufferGeometry {
  const lengthM = PIVOT_DOOR.length * length;
  const thicknessM = PIVOT_DOOR.thickness * profile.engine;
  const middleX = (SHELL_HINGE.x + PIVOT_DOOR.length / 2) * length;
  const middleHeight = PIVOT_DOOR.raised * profile.engine - thicknessM / 2;
  const widthAsAngle = PIVOT_DOOR.arcAngle; // the door is still flat, and its z is an angle around the engine's axis
  const door = new BoxGeometry(lengthM, thicknessM, widthAsAngle, 1, 1, PIVOT_DOOR.segments);
  return door.translate(middleX, middleHeight, 0);
}

/** Returns the openings behind all four doors, as dark patches on the nacelle. */
export function createReverserDoorOpenings(nacelle: Nacelle): BufferGeometry {
  const { profile, length } = nacelle;
  return cachedShape(profile, 'openings', () => {
    const patches = [0, 1, 2, 3].map((quarterTurns) => {
      const angleFromTop = (quarterTurns * Math.PI) / 2;
      const flatPatch = new PlaneGeometry(PIVOT_DOOR.length * length, PIVOT_DOOR.arcAngle, 1, PIVOT_DOOR.segments)
        .rotateX(-Math.PI / 2)
        .translate((SHELL_HINGE.x + PIVOT_DOOR.length / 2) * length, 0.006 * profile.engine, 0);
      const patchAtTop = bendToNacelleCurvature(flatPatch, nacelle, angleFromTop);
      return patchAtTop.rotateX(angleFromTop);
    });
    return mergeGeometries(patches);
  });
}

/**
 * Bends a flat shape around a nacelle. Its x runs along the engine's axis, its y is the height above the nacelle's
 * skin, and its z the angle around the axis in radians. The result has the curvature of the skin at `angleFromTop`, but
 * lies at the top of the nacelle. The caller must turn it by that angle.
 */
function bendToNacelleCurvature(flatShape: BufferGeometry, nacelle: Nacelle, angleFromTop: number): BufferGeometry {
  const { position, normal } = flatShape.attributes;
  for (let i = 0; i < position.count; i++) {
    const [x, heightAboveSkin, angle] = [position.getX(i), position.getY(i), position.getZ(i)];
    const radius = sleeveRadiusAt(nacelle, x, angle + angleFromTop) + heightAboveSkin;
    const [cos, sin] = [Math.cos(angle), Math.sin(angle)];
    position.setY(i, radius * cos);
    position.setZ(i, radius * sin);
    const [radial, tangential] = [normal.getY(i), normal.getZ(i)];
    normal.setY(i, radial * cos - tangential * sin);
    normal.setZ(i, radial * sin + tangential * cos);
  }
  flatShape.clearGroups();
  return flatShape;
}

/** Returns the distance of a nacelle's skin from the engine's axis, at an angle from the top. */
function sleeveRadiusAt({ profile, length }: Nacelle, x: number, angle: number): number {
  const [, aftRing, frontRing] = SLEEVE;
  const [aftX, aftVertical, aftLateral] = aftRing;
  const [frontX, frontVertical, frontLateral] = frontRing;
  const verticalShare = MathUtils.mapLinear(x / length, aftX, frontX, aftVertical, frontVertical);
  const lateralShare = MathUtils.mapLinear(x / length, aftX, frontX, aftLateral, frontLateral);
  const radiusShare = Math.hypot(verticalShare * Math.cos(angle), lateralShare * Math.sin(angle));
  return profile.engine * polygonRadiusShareAt(angle) * radiusShare;
}

/**
 * A nacelle is drawn with flat faces. Returns their distance from the engine's axis as a share of the radius of a round
 * nacelle: 1 where two faces meet, and less between.
 */
function polygonRadiusShareAt(angle: number): number {
  const facetAngle = (2 * Math.PI) / NACELLE_SEGMENTS;
  const angleFromFacetMiddle = MathUtils.euclideanModulo(angle, facetAngle) - facetAngle / 2;
  return Math.cos(facetAngle / 2) / Math.cos(angleFromFacetMiddle);
}

/**
 * Returns one of the two target doors of a thrust reverser: the upper (1) or lower (-1) half of the nacelle's rear end.
 * The hinge is the origin of its coordinates.
 */
export function createReverserTargetDoor(nacelle: Nacelle, upOrDown: 1 | -1): BufferGeometry {
  const { profile, length, shell: buildShell } = nacelle;
  return cachedShape(profile, `target door ${upOrDown}`, () => {
    const sleeve = buildShell(reverserSleeveRings(nacelle), 32).toNonIndexed();
    const { position } = sleeve.attributes;
    const doorIndices: number[] = [];
    for (let i = 0; i < position.count; i += 3) {
      const heightSum = position.getY(i) + position.getY(i + 1) + position.getY(i + 2);
      if (heightSum * upOrDown > 0) doorIndices.push(i, i + 1, i + 2);
    }
    const door = sleeve.setIndex(doorIndices).toNonIndexed();
    return door.translate(-SHELL_HINGE.x * length, 0, 0);
  });
}
