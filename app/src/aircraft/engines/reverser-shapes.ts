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
// shares of the nacelle's length and radius; `angle` is an angle in radians
const PIVOT_DOOR = { length: 0.38, angle: 1.12, thickness: 0.08, raised: 0.006, segments: 16 };

/** Geometries by profile and name. All aircraft of a family have the same profile and share them. */
const shapes = new WeakMap<AircraftProfile, Map<string, BufferGeometry>>();

function cachedShape(profile: AircraftProfile, key: string, create: () => BufferGeometry): BufferGeometry {
  let profileShapes = shapes.get(profile);
  if (!profileShapes) shapes.set(profile, (profileShapes = new Map()));
  let shape = profileShapes.get(key);
  if (!shape) profileShapes.set(key, (shape = create()));
  return shape;
}

const sleeveRings = ({ profile, length }: Nacelle): NacelleRing[] =>
  SLEEVE.map(([x, vertical, lateral]) => [x * length, vertical * profile.engine, lateral * profile.engine]);

export function createCascadeSleeve(nacelle: Nacelle): BufferGeometry {
  const { profile, shell: buildShell } = nacelle;
  return cachedShape(profile, 'sleeve', () => buildShell(sleeveRings(nacelle)));
}

/** Returns the cascade vanes: the grille that appears when the sleeve slides back. */
export function createCascadeVanes(nacelle: Nacelle): BufferGeometry {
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
    raiseToFloor(vanes, lowestY(createCascadeSleeve(nacelle)) + 0.04 * radius);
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
 * Raises all points below `floor` to that height, because the vanes must fit into a nacelle with a flattened bottom.
 */
function raiseToFloor({ attributes: { position } }: BufferGeometry, floor: number): void {
  for (let i = 0; i < position.count; i++) position.setY(i, Math.max(floor, position.getY(i)));
}

/**
 * Returns a curved door that reaches forward from its hinge. The hinge is the origin of its coordinates. `quarterTurns`
 * tells where on the nacelle the door is: 0 at the top, 1 at the side.
 */
export function createPivotDoor(nacelle: Nacelle, quarterTurns: number): BufferGeometry {
  const { profile, length } = nacelle;
  const thickness = PIVOT_DOOR.thickness * profile.engine;
  const isSideDoor = quarterTurns % 2 === 1; // the nacelle is wider than high, so side doors have another shape
  return cachedShape(profile, isSideDoor ? 'side door' : 'upper or lower door', () => {
    const door = new BoxGeometry(PIVOT_DOOR.length * length, thickness, PIVOT_DOOR.angle, 1, 1, PIVOT_DOOR.segments);
    door.translate(
      (SHELL_HINGE.x + PIVOT_DOOR.length / 2) * length,
      PIVOT_DOOR.raised * profile.engine - thickness / 2,
      0,
    );
    return bendAroundNacelle(door, nacelle, quarterTurns).translate(
      -SHELL_HINGE.x * length,
      -SHELL_HINGE.radius * profile.engine,
      0,
    );
  });
}

/** Returns the openings behind all four doors, as dark patches on the nacelle. */
export function createPivotDoorOpenings(nacelle: Nacelle): BufferGeometry {
  const { profile, length } = nacelle;
  return cachedShape(profile, 'openings', () => {
    const patches = [0, 1, 2, 3].map((quarterTurns) => {
      const patch = new PlaneGeometry(PIVOT_DOOR.length * length, PIVOT_DOOR.angle, 1, PIVOT_DOOR.segments).rotateX(
        -Math.PI / 2,
      );
      patch.translate((SHELL_HINGE.x + PIVOT_DOOR.length / 2) * length, 0.006 * profile.engine, 0);
      return bendAroundNacelle(patch, nacelle, quarterTurns).rotateX((quarterTurns * Math.PI) / 2);
    });
    return mergeGeometries(patches);
  });
}

/** Bends a flat shape around the nacelle: its z becomes an angle, and its y the height above the skin. */
function bendAroundNacelle(shape: BufferGeometry, nacelle: Nacelle, quarterTurns: number): BufferGeometry {
  const { position, normal } = shape.attributes;
  for (let i = 0; i < position.count; i++) {
    const angle = position.getZ(i);
    const radius = skinRadiusAt(nacelle, position.getX(i), angle + (quarterTurns * Math.PI) / 2) + position.getY(i);
    const [cos, sin] = [Math.cos(angle), Math.sin(angle)];
    position.setY(i, radius * cos);
    position.setZ(i, radius * sin);
    const [radial, tangential] = [normal.getY(i), normal.getZ(i)];
    normal.setY(i, radial * cos - tangential * sin);
    normal.setZ(i, radial * sin + tangential * cos);
  }
  shape.clearGroups();
  return shape;
}

/**
 * Returns the nacelle's radius at an angle from its top. The nacelle is drawn with flat faces, so the radius is smaller
 * in the middle of each face.
 */
function skinRadiusAt({ profile, length }: Nacelle, x: number, angle: number): number {
  const [, aft, front] = SLEEVE;
  const radiusShare = (axis: 1 | 2) => MathUtils.mapLinear(x / length, aft[0], front[0], aft[axis], front[axis]);
  const facetAngle = (2 * Math.PI) / NACELLE_SEGMENTS;
  const angleFromFacetMiddle = MathUtils.euclideanModulo(angle, facetAngle) - facetAngle / 2;
  const facetRadiusFactor = Math.cos(facetAngle / 2) / Math.cos(angleFromFacetMiddle);
  return (
    profile.engine * facetRadiusFactor * Math.hypot(radiusShare(1) * Math.cos(angle), radiusShare(2) * Math.sin(angle))
  );
}

/**
 * Returns a door of a target reverser: the upper (1) or lower (-1) half of the nacelle's rear end. The hinge is the
 * origin of its coordinates.
 */
export function createTargetReverserDoor(nacelle: Nacelle, upOrDown: 1 | -1): BufferGeometry {
  const { profile, length, shell: buildShell } = nacelle;
  return cachedShape(profile, `target ${upOrDown}`, () => {
    const sleeve = buildShell(sleeveRings(nacelle), 32).toNonIndexed();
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
