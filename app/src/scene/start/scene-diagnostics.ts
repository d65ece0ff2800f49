import type { WebGLRenderer } from 'three';
import type { FrameLayers } from '../frame/layers';

/** What the last picture cost. */
export type SceneDiagnostics = {
  calls: number;
  triangles: number;
  programs: number;
  geometries: number;
  textures: number;
  /** Draw calls that it would cost besides if far buildings and roads were not drawn together. */
  savedCalls: { batches: number; blocks: number };
};

declare global {
  var airportSceneDiagnostics: (() => SceneDiagnostics) | undefined;
}

/** For measurements from outside, on any device. */
export function publishSceneDiagnostics(
  { info }: Pick<WebGLRenderer, 'info'>,
  layers: Pick<FrameLayers, 'distantBatches' | 'distantBlocks'>,
): void {
  globalThis.airportSceneDiagnostics = () => ({
    calls: info.render.calls,
    triangles: info.render.triangles,
    programs: info.programs?.length ?? 0,
    geometries: info.memory.geometries,
    textures: info.memory.textures,
    savedCalls: {
      batches: layers.distantBatches?.stats.savedCalls ?? 0,
      blocks: layers.distantBlocks?.stats.savedDraws ?? 0,
    },
  });
}
