import { type Camera, Light, type Object3D, type Scene, type WebGLRenderer } from 'three';

/**
 * The number of real lights is part of every lit material's program, so all would be compiled again in the frame in which
 * the lamps come on or go out. This asks for the programs of both times ahead; the driver makes them in the background.
 */
export function prepareForDusk(renderer: Pick<WebGLRenderer, 'compile'>, scene: Scene, camera: Camera): void {
  const switches = new Map<Object3D, boolean>();
  scene.traverse((light) => {
    if (!(light instanceof Light)) return;
    const owner = [light, light.parent].find((part) => part?.userData.runtimeLighting);
    if (owner) switches.set(owner, owner.visible);
  });
  if (switches.size === 0) return;
  for (const lit of [true, false]) {
    for (const owner of switches.keys()) owner.visible = lit;
    renderer.compile(scene, camera);
  }
  for (const [owner, visible] of switches) owner.visible = visible;
}
