import { type Intersection, type Object3D, Raycaster, Vector2 } from 'three';
import { TAP_LAYER } from '../blocks/geometry/mesh-batch';
import { isVisibleWithParents } from '../contracts/drawing';
import type { SceneContext } from '../start/scene-context';

/** Selects the entity that a tap hits. A tap on the sky closes the detail card. */
export function bindScenePicking(context: SceneContext): void {
  const { renderer, camera, viewport, gestures, selection } = context;
  const raycaster = new Raycaster();
  raycaster.layers.enable(TAP_LAYER);
  const point = new Vector2();

  function pickSceneObject(click: MouseEvent): void {
    if (!gestures.takeTap(click)) return;
    point.set((click.clientX / viewport.width) * 2 - 1, 1 - (click.clientY / viewport.height) * 2);
    raycaster.setFromCamera(point, camera);
    const hit = findHit(context, raycaster);
    if (!hit) selection.closeDetail();
    else selectHit(context, hit);
  }

  renderer.domElement.addEventListener('click', pickSceneObject);
}

/**
 * Returns the hit that the tap selects: a train in a tunnel, or else the metro if the underground is visible, or else
 * the nearest.
 */
function findHit({ layers, model, aircraftGroup }: SceneContext, raycaster: Raycaster): Intersection | undefined {
  const { metro, apm, coaches, nationalRail } = layers;
  const trainHit = nationalRail?.pickTrain(raycaster) ?? undefined;
  // Trains in tunnels are drawn in the overlay, over everything else.
  const isTrainInTunnel = trainHit && trainHit.object.parent?.parent === nationalRail?.overlay;
  if (isTrainInTunnel) return trainHit;

  const isUndergroundVisible = metro?.network.xray === true;
  const metroHits = metro?.network.visible ? findHits(metro.pickables, raycaster) : [];
  const metroHit = metroHits.find(({ point }) => isUndergroundVisible || point.y >= 0);
  if (isUndergroundVisible && metroHit) return metroHit;

  const [sceneHit] = findHits(
    [...model.selectables, aircraftGroup, ...(coaches?.pickables ?? []), ...(apm?.root.visible ? apm.pickables : [])],
    raycaster,
  );
  const hits = [trainHit, metroHit, sceneHit].filter((hit) => hit !== undefined);
  return hits.sort((a, b) => a.distance - b.distance)[0];
}

/** Returns the hits on visible objects, the nearest first. */
function findHits(objects: readonly Object3D[], raycaster: Raycaster): Intersection[] {
  const hits: Intersection[] = [];
  for (const object of objects) {
    if (isVisibleWithParents(object)) object.traverseVisible((part) => raycaster.intersectObject(part, false, hits));
  }
  return hits.sort((a, b) => a.distance - b.distance);
}

function selectHit(context: SceneContext, hit: Intersection): void {
  for (let object: Object3D | null = hit.object; object; object = object.parent) {
    for (const { kind, idOf } of context.entitySources) {
      const id = idOf?.(object, hit);
      if (id === undefined) continue;
      context.entitySelection.selectEntity(kind, id);
      return;
    }
  }
}
