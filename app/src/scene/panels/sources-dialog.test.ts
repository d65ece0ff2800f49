// @vitest-environment happy-dom

import { Group } from 'three';
import { expect, test } from 'vitest';
import { SCENE_CAPABILITIES } from '../../airports/facts';
import type { AirportCode } from '../../core/capabilities';
import { renderSourcesDialog } from '../page/dialogs';
import { openTestScene } from '../start/scene-context.fixture';
import type { SceneInputs } from '../start/scene-inputs';
import { bindSourcesDialog, fillSourcesDialog } from './sources-dialog';

const statistics = () => document.getElementById('model-stats')!.textContent;

/**
 * Builds a scene with one terminal, two taxiways and one bridge, and adds the dialog to the page
 * because the tested functions look it up there. `more` is assigned last, so a test can replace
 * any of these lists. With no pending downloads, the Taoyuan surroundings resolve to undefined.
 */
function load(icao: AirportCode, more: Partial<SceneInputs['data']> = {}): SceneInputs {
  const context = openTestScene([{ id: 'T1', kind: 'terminal', center: [0, 0] }], icao);
  document.body.insertAdjacentHTML('beforeend', renderSourcesDialog({ icao }));
  Object.assign(context.data, { context: [], taxiways: [{}, {}], bridges: [{}], sources: [] }, more);
  return {
    ...context,
    capabilities: SCENE_CAPABILITIES[icao],
    pendingDownloads: {},
  } as unknown as SceneInputs;
}

test("adds each part of Taoyuan's model to the statistics once, when it has been built", () => {
  const inputs = load('RCTP');
  const context = inputs as unknown as Parameters<typeof bindSourcesDialog>[0];
  fillSourcesDialog(inputs);
  const start = '1 個設施 · 0 棟周邊白模 · 2 段滑行道 · 1 座空橋模型。第三航廈南廊廳';
  expect(statistics().slice(0, start.length)).toBe(start);

  const dialog = bindSourcesDialog(context);
  const city = new Group();
  city.userData['buildingCount'] = 70;
  // The count is read from the group's user data, so an empty group can stand for 70 buildings.
  context.contextBuildings = city as never;
  dialog.refresh();
  expect(statistics()).toContain(' 70 棟周邊白模 ');

  const note = '周邊為示意。';
  // These 30 buildings are added to the 70 already counted, which gives the 100 expected below.
  context.model.surroundings = { root: new Group(), buildingCount: 30, data: { note } };
  context.model.highwayLighting = { roadCount: 5, lamps: [1, 2] };
  dialog.refresh();
  // A change leaves the pending list once it has been applied, so this second call must add
  // nothing.
  dialog.refresh();
  expect(statistics()).toContain(' 100 棟周邊白模 ');
  // Two pieces mean that the sentence occurs exactly once. Without it there would be one piece,
  // and a repetition would give three.
  expect(statistics().split(' 國道與匝道 5 段來源道路，補入 2 座示意路燈。')).toHaveLength(2);
  expect(document.querySelector('.model-note')!.textContent).toBe(note);
  expect(document.querySelector('#sources-dialog p')!.textContent.endsWith(` ${note}`)).toBe(true);
});

test('lists each source once, with its first title and without unsafe links', async () => {
  const inputs = load('RCKH', {
    sources: [
      { title: '地圖 <b>', url: 'https://map.example/', date: '2021', license: 'ODbL' },
      { title: '再一次', url: 'https://map.example/' },
      { title: '航班看板', url: 'https://fids.example/', id: 'airport-fids' },
      { title: '陷阱', url: 'javascript:alert(1)' },
    ],
  });
  // This provider makes the `airport-fids` entry drop out.
  document.body.dataset['flightProvider'] = 'tdx';
  fillSourcesDialog(inputs);
  // The links are written in a promise callback, which has run once this turn of the microtask
  // queue is over.
  await Promise.resolve();
  const links = [...document.querySelectorAll<HTMLAnchorElement>('.source-link')];
  // Only the first of the four entries above remains, followed by the fixed ones. Its `<b>` shows
  // up as text, which proves that titles are escaped.
  expect(links.map((link) => link.firstChild!.textContent)).toEqual([
    '地圖 <b> ↗',
    '太陽方位計算 · NOAA ↗',
    '交通部 TDX · 航班與公路客運資料 ↗',
    'App 資料來源與說明 ↗',
  ]);
  expect(links[0]!.querySelector('small')!.textContent).toBe('2021 · ODbL');
  expect(links.map(({ target }) => target)).toEqual(['_blank', '_blank', '_blank', '']);
});
