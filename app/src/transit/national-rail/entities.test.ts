// @vitest-environment happy-dom
import { Group } from 'three';
import { expect, test, vi } from 'vitest';
import { setPageVisible } from '../../runtime/page/page-visibility.fixture';
import { createNationalTrainEntities } from './entities';
import { bindNationalTrainLabels } from './train-labels';

test("after the page was hidden, no train counts as gone before its station's response has arrived", async () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  const root = new Group();
  const running = new Map([['TRA/1', { serviceKey: 'TRA/1', serviceRow: { train: '117', destination: '潮州' } }]]);
  const rail = createNationalTrainEntities(root, running as never);
  const layer = {
    ...rail,
    root,
    trains: [],
    stations: new Map([['TRA-1', null]]),
    routes: new Map(),
    drawServices: () => running.clear(), // as if their rows had expired
  };
  let refuse = () => {};
  const fetcher = () => new Promise<Response>((_, reject) => void (refuse = () => reject(new Error('no network'))));
  const labels = bindNationalTrainLabels(
    'RCTP',
    layer as never,
    () => document.createElement('b'),
    () => {},
    { fetcher },
  );
  const train = rail.entitySources[0]!.find('TRA/1')!;

  setPageVisible(false);
  setPageVisible(true);
  labels.tick(0);
  expect([train.isGone(), train.position(), train.card()?.markup]).toEqual([
    false,
    null,
    expect.stringContaining('117'),
  ]);
  refuse();
  await new Promise((done) => setTimeout(done));
  labels.tick(100);
  expect([train.isGone(), train.card()]).toEqual([true, null]);
  labels.dispose();
});
