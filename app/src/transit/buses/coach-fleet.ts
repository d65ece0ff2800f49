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

/** In the parent's frame. With yaw 0 a coach faces +z; a positive pitch lowers its front. */
type CoachPose = { x: number; y: number; z: number; yaw: number; pitch?: number };

type CoachFleet = {
  /** Each is marked `busVehicle`; its user data `lodInstanceIndices` says which coach an instance is. */
  pickables: InstancedMesh[];
  /** Draws coach number `index` in this frame. A focused one keeps its full detail. */
  set(index: number, pose: CoachPose, color: ColorRepresentation, focused?: boolean): void;
  /** Ends the frame. */
  commit(count: number, night: boolean): void;
  dispose(): void;
};

type CoachSet = { meshes: InstancedMesh[]; paint: InstancedMesh; indices: number[]; used: number };

const PROXY_CELL_M = 0.15;

/** Moving road coaches: a draw for each material however many they are, and three for all that are far. */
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
  const turn = new Euler(0, 0, 0, 'YXZ');
  const place = new Vector3();
  const tint = new Color();
  const wasFar: boolean[] = [];
  const near = createSet(parts);
  const far = createSet([proxy, paint, glass]); // from afar, too, windows glow at night
  const pickables = [...near.meshes, ...far.meshes];
  parent.add(...pickables);

  function createSet(members: readonly { geometry: BufferGeometry; material: Material }[]): CoachSet {
    const indices: number[] = [];
    const meshes = members.map(({ geometry, material }) => {
      const mesh = new InstancedMesh(geometry, material, capacity);
      Object.assign(mesh, { count: 0, visible: false, frustumCulled: false, receiveShadow: true });
      mesh.userData = { busVehicle: true, lodInstanceIndices: indices };
      return mesh;
    });
    for (const mesh of meshes) mesh.instanceMatrix = meshes[0].instanceMatrix; // written and sent once for all
    const painted = meshes[members.indexOf(paint)];
    painted.setColorAt(0, tint); // now, so that its program is compiled once
    return { meshes, paint: painted, indices, used: 0 };
  }

  function finish(set: CoachSet): void {
    set.indices.length = set.used;
    for (const mesh of set.meshes) {
      mesh.count = set.used;
      mesh.visible = set.used > 0;
      mesh.boundingSphere = null;
      mesh.boundingBox = null;
    }
    set.paint.instanceMatrix.needsUpdate = set.paint.instanceColor!.needsUpdate = true;
    set.used = 0;
  }

  return {
    pickables,
    set(index, { x, y, z, yaw, pitch = 0 }, color, focused = false) {
      matrix.makeRotationFromEuler(turn.set(pitch, yaw, 0)).setPosition(x, y, z);
      place.set(x, y, z).applyMatrix4(parent.matrixWorld);
      const context = visualLodContextOf(parent);
      wasFar[index] = prefersDistanceProxy(context, place, ROAD_COACH.length, wasFar[index], focused);
      const set = wasFar[index] ? far : near;
      if (set.used === capacity) return;
      const slot = set.used++;
      set.paint.setMatrixAt(slot, matrix);
      set.paint.setColorAt(slot, tint.set(color));
      set.indices[slot] = index;
    },
    commit(count, night) {
      setCoachGlassNight(glass.material, night);
      finish(near);
      finish(far);
      if (wasFar.length > count) wasFar.length = count;
    },
    dispose() {
      for (const mesh of pickables) mesh.removeFromParent().dispose();
      // Only the shapes that were built here: those of the package are shared.
      for (const { geometry, material } of [...built, proxy]) {
        geometry.dispose();
        material.dispose();
      }
    },
  };
}
