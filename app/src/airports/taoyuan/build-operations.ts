import { BoxGeometry, InstancedMesh, type Material, Mesh, type Object3D } from 'three';
import type { Polyline } from '../../core/plan';
import { extrudeOutline } from '../../scene/blocks/geometry/extrude-outline';
import { buildPolygonGeometry, buildRibbonsGeometry } from '../../scene/blocks/geometry/surface-geometry';
import type { AirportSceneData } from '../../scene/contracts/scene-data';
import type { SceneModel } from '../../scene/contracts/scene-model';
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

type Batch = { parent: Object3D; material: Material; matrices: number[] };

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
    return inOrder.splice(0).map(({ parent, material, matrices }) => {
      const mesh = new InstancedMesh(unitBox, material, matrices.length / 16);
      mesh.instanceMatrix.array.set(matrices);
      parent.add(mesh);
      return mesh;
    });
  }

  return { box, batchBox, polygon, addRibbons, finishBatches };
}
