import { type Camera, DirectionalLight, Light, type Object3D, type Scene, type WebGLRenderer } from 'three';

/** From dusk on: the lamps come on, then the sun goes down and casts no more shadows; at dawn the other way round. */
const TIMES = [
  { lit: true, sunUp: true },
  { lit: true, sunUp: false },
  { lit: false, sunUp: true },
];

/**
 * The numbers of real lights and of shadows are part of every lit material's program, so all would be compiled again in
 * the frame in which one changes. This asks for the programs of all times ahead; the driver makes them in the background.
 */
export async function prepareForDusk(
  renderer: Pick<WebGLRenderer, 'compile'>,
  scene: Scene,
  camera: Camera,
  pause: () => Promise<unknown>,
): Promise<void> {
  for (const time of TIMES) {
    const restore = showTime(scene, time);
    renderer.compile(scene, camera);
    restore();
    await pause();
  }
}

function showTime(scene: Scene, { lit, sunUp }: (typeof TIMES)[number]): () => void {
  const lamps = new Map<Object3D, boolean>();
  const suns = new Map<DirectionalLight, boolean>();
  scene.traverse((light) => {
    if (light instanceof DirectionalLight) suns.set(light, light.castShadow);
    if (!(light instanceof Light)) return;
    const owner = [light, light.parent].find((part) => part?.userData.runtimeLighting);
    if (owner) lamps.set(owner, owner.visible);
  });
  for (const lamp of lamps.keys()) lamp.visible = lit;
  for (const sun of suns.keys()) sun.castShadow = sunUp;
  return () => {
    for (const [lamp, visible] of lamps) lamp.visible = visible;
    for (const [sun, casts] of suns) sun.castShadow = casts;
  };
}
