import {
  type BufferGeometry,
  Color,
  type ColorRepresentation,
  DoubleSide,
  Euler,
  Group,
  InstancedMesh,
  type Material,
  Matrix4,
  Mesh,
  MeshStandardMaterial,
  type Object3D,
  Vector3,
} from 'three';
import { mergeVisibleMeshes } from '../../aircraft/airframe/merged-meshes';
import { prefersDistanceProxy, visualLodContextOf } from '../../aircraft/visual-lod';
import { useBundledGeometry } from '../../runtime/packages/vehicle-geometry';
import { buildCoachParts, ROAD_COACH, setCoachGlassNight } from './coach-parts';

/** Pose in the frame of the fleet's parent. With yaw 0 a coach faces +z, and a positive pitch lowers its front. */
type CoachPose = { x: number; y: number; z: number; yaw: number; pitch?: number };

type CoachFleet = {
  /**
   * Instanced meshes whose userData has `busVehicle`, and `lodInstanceIndices` with the coach's index for each
   * instance.
   */
  pickables: InstancedMesh[];
  /** Draws coach number `index` in the current frame. A focused coach is always drawn in full detail. */
  set(index: number, pose: CoachPose, color: ColorRepresentation, focused?: boolean): void;
  /** Completes the frame after `set` was called for all coaches. `count` is their number. */
  commit(count: number, night: boolean): void;
  dispose(): void;
};

type CoachInstances = { meshes: InstancedMesh[]; paint: InstancedMesh; indices: number[]; used: number };

const PROXY_CELL_M = 0.15;

/**
 * Draws the moving coaches as instances: one draw call for each material, and three for all distant coaches together.
 */
export function createCoachFleet({ parent, capacity = 40 }: { parent: Object3D; capacity?: number }): CoachFleet {
  const built = buildCoachParts();
  const shapes = useBundledGeometry(
    built.map(({ geometry }) => geometry),
    'coach:road',
  );
  const parts = built.map((part, index) => ({ ...part, geometry: shapes[index] }));
  const paint = parts.find(({ key }) => key === 'paint')!;
  const glass = parts.find(({ key }) => key === 'glass')!;
  const plain = parts.filter((part) => part !== paint && part !== glass);
  const body = new Group().add(...plain.map(({ geometry, material }) => new Mesh(geometry, material)));
  const proxy = {
    geometry: mergeVisibleMeshes(body, { cell: PROXY_CELL_M }),
    material: new MeshStandardMaterial({ vertexColors: true, roughness: 0.65, side: DoubleSide }),
  };

  const matrix = new Matrix4();
  const rotation = new Euler(0, 0, 0, 'YXZ');
  const scenePosition = new Vector3();
  const paintColor = new Color();
  const wasFar: boolean[] = [];
  const near = createInstances(parts);
  // Includes the glass, so that the windows of distant coaches glow at night, too.
  const far = createInstances([proxy, paint, glass]);
  const pickables = [...near.meshes, ...far.meshes];
  parent.add(...pickables);

  function createInstances(members: readonly { geometry: BufferGeometry; material: Material }[]): CoachInstances {
    const indices: number[] = [];
    const meshes = members.map(({ geometry, material }) => {
      const mesh = new InstancedMesh(geometry, material, capacity);
      Object.assign(mesh, { count: 0, visible: false, frustumCulled: false, receiveShadow: true });
      mesh.userData = { busVehicle: true, lodInstanceIndices: indices };
      return mesh;
    });
    // The meshes share one matrix buffer, so that it is written and uploaded only once.
    for (const mesh of meshes) mesh.instanceMatrix = meshes[0].instanceMatrix;
    const paintMesh = meshes[members.indexOf(paint)];
    // Creates the colour buffer before the first frame. Otherwise the shader program would be compiled twice.
    paintMesh.setColorAt(0, paintColor);
    return { meshes, paint: paintMesh, indices, used: 0 };
  }

  function updateInstances(instances: CoachInstances): void {
    instances.indices.length = instances.used;
    for (const mesh of instances.meshes) {
      mesh.count = instances.used;
      mesh.visible = instances.used > 0;
      mesh.boundingSphere = null;
      mesh.boundingBox = null;
    }
    instances.paint.instanceMatrix.needsUpdate = instances.paint.instanceColor!.needsUpdate = true;
    instances.used = 0;
  }

  return {
    pickables,
    set(index, { x, y, z, yaw, pitch = 0 }, color, focused = false) {
      matrix.makeRotationFromEuler(rotation.set(pitch, yaw, 0)).setPosition(x, y, z);
      scenePosition.set(x, y, z).applyMatrix4(parent.matrixWorld);
      const context = visualLodContextOf(parent);
      wasFar[index] = prefersDistanceProxy(context, scenePosition, ROAD_COACH.length, wasFar[index], focused);
      const set = wasFar[index] ? far : near;
      if (set.used === capacity) return;
      const slot = set.used++;
      set.paint.setMatrixAt(slot, matrix);
      set.paint.setColorAt(slot, paintColor.set(color));
      set.indices[slot] = index;
    },
    commit(count, night) {
      setCoachGlassNight(glass.material, night);
      updateInstances(near);
      updateInstances(far);
      if (wasFar.length > count) wasFar.length = count;
    },
    dispose() {
      for (const mesh of pickables) mesh.removeFromParent().dispose();
      // Disposes only of the geometry that was built here. The geometry from the vehicle package is shared.
      for (const { geometry, material } of [...built, proxy]) {
        geometry.dispose();
        material.dispose();
      }
    },
  };
}
