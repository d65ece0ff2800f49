import type { InstancedMesh, Intersection, Points } from 'three';
import { type EntityKind, type FollowTarget, findEntity } from '../contracts/entity';
import type { SceneContext } from './scene-context';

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

/** Where a thing is drawn just now; scene metres. */
export type PlacedEntity = FollowTarget & { name: string; place: [x: number, y: number, z: number] };

declare global {
  var airportSceneDiagnostics: (() => SceneDiagnostics) | undefined;
  /** `known` are asked for in any case: what is far from the camera may be drawn in ways that no tap can hit. */
  var airportSceneThings:
    | ((kinds: readonly EntityKind[], known?: readonly FollowTarget[]) => PlacedEntity[])
    | undefined;
}

/** For measurements from outside, on any device. */
export function publishSceneDiagnostics(
  context: Pick<SceneContext, 'renderer' | 'layers' | 'scene' | 'entitySources'>,
): void {
  const { layers, renderer } = context;
  globalThis.airportSceneThings = (kinds, known) => placedThings(context, kinds, known);
  globalThis.airportSceneDiagnostics = () => {
    const { render, programs, memory } = renderer.info; // another one after a lost graphics context
    return {
      calls: render.calls,
      triangles: render.triangles,
      programs: programs?.length ?? 0,
      geometries: memory.geometries,
      textures: memory.textures,
      savedCalls: {
        batches: layers.distantBatches?.stats.savedCalls ?? 0,
        blocks: layers.distantBlocks?.stats.savedDraws ?? 0,
      },
    };
  };
}

/** Each thing of these kinds that a tap could hit somewhere in the scene, and each known one that is drawn. */
function placedThings(
  { scene, entitySources }: Pick<SceneContext, 'scene' | 'entitySources'>,
  kinds: readonly EntityKind[],
  known: readonly FollowTarget[] = [],
): PlacedEntity[] {
  const sources = entitySources.filter(({ kind }) => kinds.includes(kind));
  const keys = new Map(known.map((key) => [`${key.kind}:${key.id}`, key]));
  scene.traverse((object) => {
    const { count = 1, isPoints, geometry } = object as Partial<InstancedMesh & Points>;
    const parts = isPoints ? geometry!.getAttribute('position').count : count;
    for (let part = 0; part < parts; part++) {
      for (const { kind, idOf } of sources) {
        const id = idOf?.(object, { object, instanceId: part, index: part } as unknown as Intersection);
        if (id) keys.set(`${kind}:${id}`, { kind, id });
      }
    }
  });
  return [...keys.values()].flatMap(({ kind, id }) => {
    const thing = findEntity(entitySources, { kind, id });
    const place = thing?.position()?.toArray();
    return thing && place ? { kind, id, name: thing.followName(), place } : [];
  });
}
