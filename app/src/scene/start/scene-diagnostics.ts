import type { InstancedMesh, Object3D, Points } from 'three';
import { type EntityKind, type FollowTarget, findEntity } from '../contracts/entity';
import type { SceneContext } from './scene-context';

/** What the last frame has drawn, and what the graphics card's memory contains. */
export type SceneDiagnostics = {
  calls: number;
  triangles: number;
  programs: number;
  geometries: number;
  textures: number;
  /**
   * Draw calls saved by merging distant meshes (`batches`) and by drawing distant objects as simple blocks (`blocks`).
   */
  savedCalls: { batches: number; blocks: number };
};

/** An entity and its position in the scene, metres. */
export type PlacedEntity = FollowTarget & { name: string; place: [x: number, y: number, z: number] };

declare global {
  var airportSceneDiagnostics: (() => SceneDiagnostics) | undefined;
  /**
   * Returns the entities of these kinds that a tap could hit, and all of `entitiesToInclude` that have a position:
   * distant ones may be drawn in ways that a tap cannot hit.
   */
  var airportSceneEntities:
    | ((kinds: readonly EntityKind[], entitiesToInclude?: readonly FollowTarget[]) => PlacedEntity[])
    | undefined;
}

/** Publishes functions for tools that measure the scene. */
export function publishSceneDiagnostics(
  context: Pick<SceneContext, 'renderer' | 'layers' | 'scene' | 'entitySources'>,
): void {
  const { layers, renderer } = context;
  globalThis.airportSceneEntities = (kinds, entitiesToInclude) =>
    findEntitiesWithPosition(context, kinds, entitiesToInclude);
  globalThis.airportSceneDiagnostics = () => {
    // `renderer.info` is replaced when a lost graphics context is restored, so it must be read each time.
    const { render, programs, memory } = renderer.info;
    return {
      calls: render.calls,
      triangles: render.triangles,
      programs: programs?.length ?? 0,
      geometries: memory.geometries,
      textures: memory.textures,
      savedCalls: {
        batches: layers.distantMeshMerger?.stats.savedCalls ?? 0,
        blocks: layers.distantObjectSimplifier?.stats.savedDraws ?? 0,
      },
    };
  };
}

/**
 * Returns how many instances or points an object has, or 1 for an ordinary mesh. Each of them can belong to a different
 * entity.
 */
function countParts(object: Object3D): number {
  const { count: instanceCount = 1, isPoints, geometry } = object as Partial<InstancedMesh & Points>;
  return isPoints ? geometry!.getAttribute('position').count : instanceCount;
}

/** Returns the entities of these kinds that a tap could hit, and all of `entitiesToInclude` that have a position. */
function findEntitiesWithPosition(
  { scene, entitySources }: Pick<SceneContext, 'scene' | 'entitySources'>,
  kinds: readonly EntityKind[],
  entitiesToInclude: readonly FollowTarget[] = [],
): PlacedEntity[] {
  const sources = entitySources.filter(({ kind }) => kinds.includes(kind));
  const targets = new Map(entitiesToInclude.map((target) => [`${target.kind}:${target.id}`, target]));
  scene.traverse((object) => {
    const partCount = countParts(object);
    for (let part = 0; part < partCount; part++) {
      const hitOnPart = { instanceId: part, index: part }; // as if a tap had hit this part
      for (const { kind, idOf } of sources) {
        const id = idOf?.(object, hitOnPart);
        if (id) targets.set(`${kind}:${id}`, { kind, id });
      }
    }
  });
  return [...targets.values()].flatMap(({ kind, id }) => {
    const entity = findEntity(entitySources, { kind, id });
    const place = entity?.position()?.toArray();
    return entity && place ? { kind, id, name: entity.followName(), place } : [];
  });
}
