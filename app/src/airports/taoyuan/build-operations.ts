import {
  BoxGeometry,
  type BufferGeometry,
  ExtrudeGeometry,
  InstancedMesh,
  type Material,
  Matrix4,
  Mesh,
  type Object3D,
  Path,
  Quaternion,
  Shape,
  Vector2,
  Vector3,
} from 'three';
import { mergeGeometries } from 'three/addons/utils/BufferGeometryUtils.js';
import { buildPolygonGeometry, buildRibbonGeometry, type Polyline } from '../../scene/blocks/surface-geometry';
import type { AirportSceneData } from '../../scene/scene-data';
import type { SceneModel } from '../../scene/scene-model';
import type { TaoyuanMaterials } from './palette';

/** Width, height and depth of a box and its centre, in the frame of the structure. */
export type AddBox = (
  width: number,
  height: number,
  depth: number,
  x: number,
  y: number,
  z: number,
  material: Material,
) => void;

/** What every structure builder draws with. Sizes are metres, y is up, yaw turns about the vertical axis. */
export type BuildOperations = {
  /** A box centred at (x, y, z), added to `parent`. */
  box(
    parent: Object3D,
    width: number,
    height: number,
    depth: number,
    material: Material,
    x: number,
    y: number,
    z: number,
    yaw?: number,
    featureId?: string | null,
  ): Mesh;
  /** Queues a box. All queued boxes of one parent and material become one instanced mesh at the end of the build. */
  batchBox(
    parent: Object3D,
    width: number,
    height: number,
    depth: number,
    material: Material,
    x: number,
    y: number,
    z: number,
    yaw?: number,
  ): void;
  /** A plan outline as a flat face at `y`, or extruded upward from `y` by `depth`. The caller adds it. */
  polygon(points: Polyline, material: Material, depth?: number, y?: number): Mesh;
  /** Flat strips along lines as one mesh; none when no line has two points. */
  addRibbons(
    parent: Object3D,
    lines: readonly Polyline[],
    material: Material,
    width: number,
    height: number,
  ): Mesh | undefined;
};

/** The model under construction, as the steps of the build see it. */
export type TaoyuanSite = BuildOperations & {
  data: AirportSceneData;
  groups: SceneModel['groups'];
  features: SceneModel['features'];
  selectables: Object3D[];
  /** What exists in the planned scenario only. */
  planned: Object3D[];
  mats: TaoyuanMaterials;
  /** Walls of plain buildings; glows faintly at night. */
  buildingSteel: Material;
  jetBridgeWindows: Material;
};

type Batch = { parent: Object3D; material: Material; matrices: Matrix4[] };

const UP = new Vector3(0, 1, 0);

/** `paint` is the material of flat lines, which take no shadows. */
export function createBuildOperations(paint: Material): BuildOperations & { finishBatches(): InstancedMesh[] } {
  const batches = new Map<Object3D, Map<Material, Batch>>();
  const inOrder: Batch[] = [];

  const box: BuildOperations['box'] = (parent, width, height, depth, material, x, y, z, yaw = 0, featureId = null) => {
    const mesh = new Mesh(new BoxGeometry(width, height, depth), material);
    mesh.position.set(x, y, z);
    mesh.rotation.y = yaw;
    mesh.castShadow = true;
    mesh.receiveShadow = true;
    if (featureId !== null) mesh.userData.featureId = featureId;
    parent.add(mesh);
    return mesh;
  };

  const batchBox: BuildOperations['batchBox'] = (parent, width, height, depth, material, x, y, z, yaw = 0) => {
    let ofParent = batches.get(parent);
    if (!ofParent) batches.set(parent, (ofParent = new Map()));
    let batch = ofParent.get(material);
    if (!batch) {
      batch = { parent, material, matrices: [] };
      ofParent.set(material, batch);
      inOrder.push(batch);
    }
    const turn = new Quaternion().setFromAxisAngle(UP, yaw);
    batch.matrices.push(new Matrix4().compose(new Vector3(x, y, z), turn, new Vector3(width, height, depth)));
  };

  const polygon: BuildOperations['polygon'] = (points, material, depth = 0, y = 0) => {
    const mesh = new Mesh(depth > 0 ? extrudeOutline(points, depth, y) : buildPolygonGeometry([[points]], y), material);
    mesh.castShadow = depth > 0;
    mesh.receiveShadow = true;
    return mesh;
  };

  const addRibbons: BuildOperations['addRibbons'] = (parent, lines, material, width, height) => {
    const ribbons = lines.filter((line) => line.length > 1).map((line) => buildRibbonGeometry(line, width, height));
    if (ribbons.length === 0) return undefined;
    const mesh = new Mesh(mergeAndRelease(ribbons), material);
    mesh.receiveShadow = material !== paint;
    parent.add(mesh);
    return mesh;
  };

  function finishBatches(): InstancedMesh[] {
    const unitBox = new BoxGeometry(1, 1, 1);
    return inOrder.splice(0).map(({ parent, material, matrices }) => {
      const mesh = new InstancedMesh(unitBox, material, matrices.length);
      matrices.forEach((matrix, i) => {
        mesh.setMatrixAt(i, matrix);
      });
      parent.add(mesh);
      return mesh;
    });
  }

  return { box, batchBox, polygon, addRibbons, finishBatches };
}

/** A solid over a plan outline, from `y` up by `depth`, with its holes open. */
export function extrudeOutline(
  points: Polyline,
  depth: number,
  y: number,
  holes: readonly Polyline[] = [],
): BufferGeometry {
  const inShape = (ring: Polyline) => ring.map(([x, z]) => new Vector2(x, -z));
  const shape = new Shape(inShape(points));
  shape.holes.push(...holes.map((hole) => new Path(inShape(hole))));
  return new ExtrudeGeometry(shape, { depth, bevelEnabled: false }).rotateX(-Math.PI / 2).translate(0, y, 0);
}

/** One geometry out of many, which are released. All must have the same attributes, and all or none an index. */
export function mergeAndRelease(parts: BufferGeometry[]): BufferGeometry {
  const merged = mergeGeometries(parts);
  for (const part of parts) part.dispose();
  return merged;
}
