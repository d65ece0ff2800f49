import {
  type BufferGeometry,
  Color,
  type ColorRepresentation,
  DoubleSide,
  Euler,
  Group,
  InstancedBufferAttribute,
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
   * The meshes that react to taps. `userData.lodInstanceIndices[instanceId]` is the index of the tapped coach, and
   * `userData.busVehicle` marks them as coaches.
   */
  pickables: InstancedMesh[];
  /** Draws coach number `index` in the current frame. A focused coach is always drawn in full detail. */
  set(index: number, pose: CoachPose, color: ColorRepresentation, focused?: boolean): void;
  /** Completes the frame after `set` was called for all coaches. `count` is their number. */
  commit(count: number, night: boolean): void;
  dispose(): void;
};

type CoachInstances = {
  meshes: InstancedMesh[];
  /** The matrices of all meshes. They share one buffer, so that it is written and uploaded only once. */
  sharedMatrices: InstancedBufferAttribute;
  /** The mesh of the painted parts, which has a colour for each coach. */
  paintMesh: InstancedMesh;
  /** Index of the coach that each instance shows. */
  coachIndices: number[];
  usedCount: number;
};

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
  const paintPart = parts.find(({ key }) => key === 'paint')!;
  const glassPart = parts.find(({ key }) => key === 'glass')!;
  const otherParts = parts.filter((part) => part !== paintPart && part !== glassPart);
  const body = new Group().add(...otherParts.map(({ geometry, material }) => new Mesh(geometry, material)));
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
  const far = createInstances([proxy, paintPart, glassPart]);
  const pickables = [...near.meshes, ...far.meshes];
  parent.add(...pickables);

  function createInstances(
    instancedParts: readonly { geometry: BufferGeometry; material: Material }[],
  ): CoachInstances {
    const coachIndices: number[] = [];
    const meshes = instancedParts.map(({ geometry, material }) => {
      const mesh = new InstancedMesh(geometry, material, capacity);
      Object.assign(mesh, { count: 0, visible: false, frustumCulled: false, receiveShadow: true });
      mesh.userData = { busVehicle: true, lodInstanceIndices: coachIndices };
      return mesh;
    });
    const sharedMatrices = meshes[0].instanceMatrix;
    for (const mesh of meshes) mesh.instanceMatrix = sharedMatrices;
    const paintMesh = meshes[instancedParts.indexOf(paintPart)];
    // Created before the first frame, because otherwise the shader program would be compiled twice.
    paintMesh.instanceColor = new InstancedBufferAttribute(new Float32Array(3 * capacity), 3);
    return { meshes, sharedMatrices, paintMesh, coachIndices, usedCount: 0 };
  }

  function finishFrame(instances: CoachInstances): void {
    instances.coachIndices.length = instances.usedCount;
    for (const mesh of instances.meshes) {
      mesh.count = instances.usedCount;
      mesh.visible = instances.usedCount > 0;
      mesh.boundingSphere = null;
      mesh.boundingBox = null;
    }
    instances.sharedMatrices.needsUpdate = true;
    instances.paintMesh.instanceColor!.needsUpdate = true;
    instances.usedCount = 0;
  }

  return {
    pickables,
    set(index, { x, y, z, yaw, pitch = 0 }, color, focused = false) {
      matrix.makeRotationFromEuler(rotation.set(pitch, yaw, 0)).setPosition(x, y, z);
      scenePosition.set(x, y, z).applyMatrix4(parent.matrixWorld);
      const context = visualLodContextOf(parent);
      wasFar[index] = prefersDistanceProxy(context, scenePosition, ROAD_COACH.length, wasFar[index], focused);
      const instances = wasFar[index] ? far : near;
      if (instances.usedCount === capacity) return;
      const slot = instances.usedCount++;
      instances.paintMesh.setMatrixAt(slot, matrix);
      instances.paintMesh.setColorAt(slot, paintColor.set(color));
      instances.coachIndices[slot] = index;
    },
    commit(count, night) {
      setCoachGlassNight(glassPart.material, night);
      finishFrame(near);
      finishFrame(far);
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
