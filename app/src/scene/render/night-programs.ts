import {
  type Camera,
  DirectionalLight,
  type InstancedMesh,
  Light,
  type Material,
  type Mesh,
  Object3D,
  Scene,
  type WebGLRenderer,
} from 'three';

/** From dusk on: the lamps come on, then the sun goes down and casts no more shadows; at dawn the other way round. */
const TIMES = [
  { lit: true, sunUp: true },
  { lit: true, sunUp: false },
  { lit: false, sunUp: true },
];
const SLICE_MS = 2;

export type DuskOptions = {
  renderer: Pick<WebGLRenderer, 'compile'>;
  scene: Scene;
  camera: Camera;
  pause(): Promise<unknown>;
  clock?(): number;
};

/**
 * The numbers of real lights and of shadows are part of every lit material's program, so all would be compiled anew in
 * the frame in which one changes. This asks for the programs of all times ahead, a few materials between two frames; the
 * driver makes them in the background.
 */
export async function prepareForDusk({
  renderer,
  scene,
  camera,
  pause,
  clock = () => performance.now(),
}: DuskOptions): Promise<void> {
  const few = new Object3D();
  const wearers = wearersOf(scene);
  for (const time of TIMES) {
    const lights = lightsAt(scene, time);
    let end = 0;
    for (const wearer of wearers) {
      if (clock() >= end) {
        await pause();
        end = clock() + SLICE_MS;
      }
      few.children = [wearer]; // it also stays where it is
      renderer.compile(few, camera, lights);
    }
  }
}

/** A scene with as many lights of each kind as the real one will have then. */
function lightsAt(scene: Scene, { lit, sunUp }: (typeof TIMES)[number]): Scene {
  const then = new Scene();
  then.fog = scene.fog;
  then.environment = scene.environment;
  const visit = (object: Object3D, isShown: boolean) => {
    const shines = object.userData['runtimeLighting'] ? lit : isShown && object.visible;
    if (object instanceof Light && shines) {
      const light = object.clone(false);
      light.visible = true;
      if (light instanceof DirectionalLight) light.castShadow = sunUp;
      then.add(light);
    }
    for (const child of object.children) visit(child, shines);
  };
  visit(scene, true);
  return then;
}

/** One object for each material and kind of mesh, since a program depends on both. */
function wearersOf(scene: Scene): Object3D[] {
  const wearers = new Map<string, Object3D>();
  scene.traverse((object) => {
    const { material, geometry } = object as Partial<Mesh>;
    if (!material) return;
    const { isInstancedMesh, instanceColor } = object as Partial<InstancedMesh>;
    const worn = ([material].flat() as Material[]).map(({ id }) => id);
    const colours = geometry?.getAttribute('color')?.itemSize;
    wearers.set([object.type, isInstancedMesh, Boolean(instanceColor), colours, ...worn].join(), object);
  });
  return [...wearers.values()];
}
