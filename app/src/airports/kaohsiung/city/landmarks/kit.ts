import {
  BoxGeometry,
  type BufferGeometry,
  CylinderGeometry,
  type Material,
  Mesh,
  MeshStandardMaterial,
  type Object3D,
  Vector3,
} from 'three';
import { groupBy } from '../../../../core/group-by';
import { boundsOf, distance, edgesOf, type PlanPoint, type Polyline } from '../../../../core/plan';
import { extrudeOutline } from '../../../../scene/blocks/geometry/extrude-outline';
import { keepPositionAndNormal, mergeAndDispose } from '../../../../scene/blocks/geometry/join-geometries';
import type { Point } from '../../../../scene/blocks/geometry/merged-shapes';
import { copyGeometry } from '../../../../scene/blocks/geometry/surface-geometry';
import { addSolid } from '../../kit/meshes';

/** The outlines that a model is built on. The model's origin is at `center`, on the ground. */
export type LandmarkPlan = { center: PlanPoint; points: Polyline; parts: readonly { points: Polyline }[] };

const UP = new Vector3(0, 1, 0);
const UNIT_STRUT = keepPositionAndNormal(new CylinderGeometry(1, 1, 1, 6));
const MIN_EDGE_M = 0.01;
const SAME_AREA_M2 = 0.01;

const createLandmarkMaterial = (color: number, roughness = 0.65) => new MeshStandardMaterial({ color, roughness });

export type LandmarkPalette = ReturnType<typeof landmarkPalette>;

export function landmarkPalette() {
  function createLampMaterial(color: number, emissive: number) {
    const material = createLandmarkMaterial(color);
    material.setValues({ emissive, emissiveIntensity: 0 });
    return material;
  }
  return {
    stone: createLandmarkMaterial(0xdbded9),
    steel: createLandmarkMaterial(0x8d9d9f, 0.35),
    glass: Object.assign(createLampMaterial(0x8aa8b1, 0x6e93ab), {
      roughness: 0.32,
      metalness: 0.06,
      name: 'Blue-grey architectural glazing',
    }),
    musicGlass: Object.assign(createLandmarkMaterial(0xb7c9cc, 0.42), {
      metalness: 0.02,
      name: 'Pale music centre facade',
    }),
    green: createLandmarkMaterial(0x577e4d),
    darkGreen: createLandmarkMaterial(0x365c4d),
    ochre: createLandmarkMaterial(0xbda07a),
    silver: createLandmarkMaterial(0xc9d1d2, 0.36),
    warm: createLampMaterial(0xddd3bd, 0xffd99d),
    cyan: createLampMaterial(0xc3d8dc, 0x55c8ec),
    purple: createLampMaterial(0xc6c4d9, 0xa996ec),
  };
}

export const addLandmarkShape = (group: Object3D, material: Material, shape: BufferGeometry): Mesh =>
  addSolid(group, '', shape, material);

/** Adds a box centred at (x, y, z). By default it stands on the ground at the model's origin. */
export function addLandmarkBox(
  group: Object3D,
  material: Material,
  sx: number,
  sy: number,
  sz: number,
  x = 0,
  y = sy / 2,
  z = 0,
): Mesh {
  return addLandmarkShape(group, material, new BoxGeometry(sx, sy, sz).translate(x, y, z));
}

export function addLandmarkStrut(group: Object3D, material: Material, from: Point, to: Point, radius = 0.3): Mesh {
  const axis = new Vector3(...to).sub(new Vector3(...from));
  const strut = addLandmarkShape(group, material, UNIT_STRUT);
  strut.scale.set(radius, axis.length(), radius);
  strut.position.set(...from).addScaledVector(axis, 0.5);
  strut.quaternion.setFromUnitVectors(UP, axis.normalize());
  return strut;
}

export const relativeTo = ([cx, cz]: PlanPoint, ring: Polyline): PlanPoint[] => ring.map(([x, z]) => [x - cx, z - cz]);

/**
 * Adds a solid that rises by `height` from the level `base`. The ring and its holes are converted to coordinates
 * relative to `centre`.
 */
export function addLandmarkPrism(
  group: Object3D,
  material: Material,
  ring: Polyline,
  centre: PlanPoint,
  height: number,
  base = 0,
  holes: readonly Polyline[] = [],
): Mesh {
  const openings = holes.map((hole) => relativeTo(centre, hole));
  return addLandmarkShape(group, material, extrudeOutline(relativeTo(centre, ring), height, base, openings));
}

export function extentsOf(points: Polyline) {
  const [minX, maxX, minZ, maxZ] = boundsOf(points);
  return { minX, maxX, minZ, maxZ, spanX: maxX - minX, spanZ: maxZ - minZ };
}

/** Converts a point to coordinates about `centre`, with an x axis at this angle. */
function toTurnedAxes(point: PlanPoint, centre: PlanPoint, angle: number): PlanPoint {
  const [x, z] = [point[0] - centre[0], point[1] - centre[1]];
  return [x * Math.cos(angle) + z * Math.sin(angle), z * Math.cos(angle) - x * Math.sin(angle)];
}

/** Returns the smallest rectangle around a footprint, in coordinates whose x axis lies along its long side. */
export function orientLandmarkPlan({ center, points }: Pick<LandmarkPlan, 'center' | 'points'>) {
  const angle = limitLineAngle(findLongSideAngle(points, center));
  const toLocal = (point: PlanPoint) => toTurnedAxes(point, center, angle);
  return { angle, rotationY: -angle, ...extentsOf(points.map(toLocal)), toLocal };
}

/** Converts the direction of a line to the angle between −90° and 90° that describes the same line. */
function limitLineAngle(angle: number): number {
  const halfTurns = Math.floor(angle / Math.PI + 0.5);
  return angle - Math.PI * halfTurns;
}

/**
 * Returns the angle of the long side of the smallest rectangle around a footprint. One side of that rectangle always
 * lies along an edge of the footprint.
 */
function findLongSideAngle(footprint: Polyline, centre: PlanPoint): number {
  let smallestArea = Infinity;
  let longSideAngle = 0;
  for (const [from, to] of edgesOf(footprint)) {
    if (distance(from, to) < MIN_EDGE_M) continue;
    const edgeAngle = Math.atan2(to[1] - from[1], to[0] - from[0]);
    const { spanX, spanZ } = extentsOf(footprint.map((point) => toTurnedAxes(point, centre, edgeAngle)));
    const area = spanX * spanZ;
    if (area >= smallestArea - SAME_AREA_M2) continue;
    smallestArea = area;
    longSideAngle = spanX < spanZ ? edgeAngle + Math.PI / 2 : edgeAngle;
  }
  return longSideAngle;
}

/** Merges the meshes that are direct children of the group, so that one mesh is left for each material. */
export function mergeChildrenByMaterial(group: Object3D): void {
  const meshes = group.children.filter((child): child is Mesh<BufferGeometry, Material> => child instanceof Mesh);
  for (const sameMaterialMeshes of groupBy(meshes, ({ material }) => material.uuid).values()) {
    const shapes = sameMaterialMeshes.map((mesh) => {
      mesh.updateMatrix();
      mesh.removeFromParent();
      return keepPositionAndNormal(copyGeometry(mesh.geometry)).applyMatrix4(mesh.matrix);
    });
    addLandmarkShape(group, sameMaterialMeshes[0].material, mergeAndDispose(shapes));
  }
}
