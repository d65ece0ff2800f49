import { BoxGeometry, InstancedMesh, type Material, Mesh, type Object3D } from 'three';
import type { Polyline } from '../../core/plan';
import { extrudeOutline } from '../../scene/blocks/geometry/extrude-outline';
import { buildPolygonGeometry, buildRibbonsGeometry } from '../../scene/blocks/geometry/surface-geometry';
import type { AirportSceneData } from '../../scene/contracts/scene-data';
import type { SceneModel } from '../../scene/contracts/scene-model';
import type { TaoyuanMaterials } from './palette';

/** Adds a box with the given size and centre, in the coordinates of the structure. */
export type AddBox = (
  width: number,
  height: number,
  depth: number,
  x: number,
  y: number,
  z: number,
  material: Material,
) => void;

/**
 * Drawing functions for all builders of structures. Sizes are in metres, y points up, and `yaw` turns about the
 * vertical axis.
 */
export type BuildOperations = {
  /** Adds a box centred at (x, y, z) to `parent`. */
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
  /**
   * Queues a box. At the end of the build, all queued boxes with the same parent and material become one instanced
   * mesh.
   */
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
  /**
   * Returns a mesh from a plan outline: flat at the height `y`, or extruded upward from there by `depth`. The caller
   * adds it to the scene.
   */
  polygon(points: Polyline, material: Material, depth?: number, y?: number): Mesh;
  /** Adds flat strips along lines as one mesh. Returns undefined if no line has two points. */
  addRibbons(
    parent: Object3D,
    lines: readonly Polyline[],
    material: Material,
    width: number,
    height: number,
  ): Mesh | undefined;
};

/** The model while it is being built, with the data and tools that its builders share. */
export type TaoyuanSite = BuildOperations & {
  data: AirportSceneData;
  groups: SceneModel['groups'];
  features: SceneModel['features'];
  selectables: Object3D[];
  /** Objects that only the planned scenario shows. */
  planned: Object3D[];
  mats: TaoyuanMaterials;
  /** Material of plain buildings' walls, which glow faintly at night. */
  buildingSteel: Material;
  jetBridgeWindows: Material;
};

type Batch = { parent: Object3D; material: Material; matrices: number[] };

/** `paint` is the material of painted lines, which receive no shadows. */
export function createBuildOperations(paint: Material): BuildOperations & { finishBatches(): InstancedMesh[] } {
  const batches = new Map<Object3D, Map<Material, Batch>>();
  const orderedBatches: Batch[] = [];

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
    let parentBatches = batches.get(parent);
    if (!parentBatches) batches.set(parent, (parentBatches = new Map()));
    let batch = parentBatches.get(material);
    if (!batch) {
      batch = { parent, material, matrices: [] };
      parentBatches.set(material, batch);
      orderedBatches.push(batch);
    }
    const cos = Math.cos(yaw);
    const sin = Math.sin(yaw);
    // biome-ignore format: a matrix, column by column
    batch.matrices.push(
      width * cos, 0, -width * sin, 0,
      0, height, 0, 0,
      depth * sin, 0, depth * cos, 0,
      x, y, z, 1,
    );
  };

  const polygon: BuildOperations['polygon'] = (points, material, depth = 0, y = 0) => {
    const mesh = new Mesh(depth > 0 ? extrudeOutline(points, depth, y) : buildPolygonGeometry([[points]], y), material);
    mesh.castShadow = depth > 0;
    mesh.receiveShadow = true;
    return mesh;
  };

  const addRibbons: BuildOperations['addRibbons'] = (parent, lines, material, width, height) => {
    const drawn = lines.filter((line) => line.length > 1);
    if (drawn.length === 0) return undefined;
    const mesh = new Mesh(buildRibbonsGeometry(drawn, width, height), material);
    mesh.receiveShadow = material !== paint;
    parent.add(mesh);
    return mesh;
  };

  function finishBatches(): InstancedMesh[] {
    const unitBox = new BoxGeometry(1, 1, 1);
    return orderedBatches.splice(0).map(({ parent, material, matrices }) => {
      const mesh = new InstancedMesh(unitBox, material, matrices.length / 16);
      mesh.instanceMatrix.array.set(matrices);
      parent.add(mesh);
      return mesh;
    });
  }

  return { box, batchBox, polygon, addRibbons, finishBatches };
}
