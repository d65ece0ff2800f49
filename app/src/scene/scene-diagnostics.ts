/*
 * Places a function on the global object that reads the renderer's counters at the moment it is
 * called, so each call returns a new object. `programs` is 0 while the renderer has no program
 * list.
 */
import type { WebGLRenderer } from 'three';

/** What the last picture cost. */
export type SceneDiagnostics = {
  calls: number;
  triangles: number;
  programs: number;
  geometries: number;
  textures: number;
};

declare global {
  var airportSceneDiagnostics: (() => SceneDiagnostics) | undefined;
}

/** For measurements from outside, on any device. */
export function publishSceneDiagnostics({ info }: Pick<WebGLRenderer, 'info'>): void {
  globalThis.airportSceneDiagnostics = () => ({
    calls: info.render.calls,
    triangles: info.render.triangles,
    programs: info.programs?.length ?? 0,
    geometries: info.memory.geometries,
    textures: info.memory.textures,
  });
}
