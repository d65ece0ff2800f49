import {
  Box3,
  Color,
  DirectionalLight,
  HemisphereLight,
  type Object3D,
  PCFShadowMap,
  PerspectiveCamera,
  Scene,
  Vector3,
  WebGLRenderer,
} from 'three';

export type StageView = {
  name: string;
  position: [number, number, number];
  target?: [number, number, number];
  fov?: number;
};
/**
 * What a stage module exports: a function that returns the object to show, and its views. By default there is one view
 * from a corner, which shows the whole object.
 */
type Stage = {
  default(options: { night: boolean; query: URLSearchParams }): Promise<StageScene> | StageScene;
};
export type StageScene = {
  object: Object3D;
  views?: StageView[];
  background?: number;
  /**
   * Distance from a view's target within which objects cast shadows, metres. By default the whole object casts them,
   * which gives sharp shadows only for small objects.
   */
  shadowReach?: number;
};

export async function show(load: () => Promise<Stage>, query: URLSearchParams): Promise<void> {
  const page = window as unknown as { pictures?: string[]; failure?: string; draw?(name: string): void };
  try {
    const stage = await load();
    const night = query.has('night');
    const {
      object,
      views = [createCornerView(object)],
      background,
      shadowReach,
    } = await stage.default({ night, query });
    const renderer = new WebGLRenderer({ antialias: true, logarithmicDepthBuffer: true, preserveDrawingBuffer: true });
    renderer.setSize(innerWidth, innerHeight);
    renderer.shadowMap.enabled = true;
    renderer.shadowMap.type = PCFShadowMap;
    document.body.append(renderer.domElement);

    const scene = new Scene();
    scene.background = new Color(background ?? (night ? 0x0a1420 : 0xbfd3e2));
    const size = shadowReach ? 2 * shadowReach : new Box3().setFromObject(object).getSize(new Vector3()).length();
    const sun = new DirectionalLight(0xfff4e0, night ? 0.15 : 2.6);
    sun.position.set(0.5 * size, 0.8 * size, 0.6 * size);
    sun.castShadow = !night;
    sun.shadow.mapSize.set(2048, 2048);
    Object.assign(sun.shadow.camera, {
      left: -size / 2,
      right: size / 2,
      top: size / 2,
      bottom: -size / 2,
      far: size * 3,
    });
    scene.add(object, sun, sun.target, new HemisphereLight(0xdfeaf5, 0x6d6a60, night ? 0.12 : 1.2));

    const camera = new PerspectiveCamera(45, innerWidth / innerHeight, 0.1, 60_000);
    page.draw = (name) => {
      const view = views.find((entry) => entry.name === name)!;
      camera.fov = view.fov ?? 45;
      camera.updateProjectionMatrix();
      camera.position.set(...view.position);
      camera.lookAt(...(view.target ?? [0, 0, 0]));
      if (shadowReach) {
        sun.target.position.set(...(view.target ?? [0, 0, 0]));
        sun.position.set(0.5, 0.8, 0.6).multiplyScalar(size).add(sun.target.position);
      }
      renderer.render(scene, camera);
      const { calls, triangles } = renderer.info.render;
      console.log(`${name}: ${calls} draw calls, ${triangles} triangles`);
    };
    page.pictures = views.map((view) => view.name);
  } catch (error) {
    page.failure = error instanceof Error ? (error.stack ?? error.message) : String(error);
  }
}

function createCornerView(object: Object3D): StageView {
  const box = new Box3().setFromObject(object);
  const centre = box.getCenter(new Vector3());
  const diagonal = box.getSize(new Vector3()).length();
  return {
    name: 'corner',
    position: [centre.x + diagonal * 0.7, centre.y + diagonal * 0.4, centre.z + diagonal * 0.8],
    target: centre.toArray(),
  };
}
