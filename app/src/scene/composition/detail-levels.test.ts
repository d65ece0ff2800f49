// @vitest-environment happy-dom
import { expect, test } from 'vitest';
import { buildAircraftModel } from '../../aircraft/aircraft-model';
import type { SceneEntity } from '../contracts/entity';
import { openTestScene } from '../start/scene-context.fixture';
import { addDetailLevels } from './detail-levels';

// One model changes between far and detailed several times, because the exemption is looked up
// again on each call instead of being fixed when the layers are created.
test("Taichung's simulated aircraft keeps its detail while it is selected or followed", () => {
  const context = openTestScene([], 'RCMQ');
  const { renderer, scene, session, layers, follow } = context;
  Object.assign(renderer, { getPixelRatio: () => 1, setPixelRatio() {}, shadowMap: {}, info: { memory: {} } });
  const model = buildAircraftModel('AT76');
  // This flag is what matches the selection below: only the selection's kind is compared with it,
  // so the model carries no id.
  model.userData['taichungSimulation'] = true;
  model.position.z = -2000;
  scene.add(model);
  addDetailLevels(context);
  const isFar = () => {
    layers.visualLod!.createAllProxies(Infinity);
    return layers.visualLod!.stats.far === 1;
  };
  expect(isFar()).toBe(true);
  session.selection = { kind: 'taichung-simulation', id: 'RCMQ-SIM' };
  expect(isFar()).toBe(false);
  session.selection = null;
  expect(isFar()).toBe(true);
  // A followed aircraft is recognised as the same object, so this entity needs no id.
  follow.start({ aircraft: () => model, position: () => null } as unknown as SceneEntity);
  expect(isFar()).toBe(false);
});
