// @vitest-environment happy-dom
import { expect, test, vi } from 'vitest';
import type { SceneFeature } from '../contracts/scene-data';
import { renderSearchDialog } from '../page/dialogs';
import { openTestScene } from '../start/scene-context.fixture';
import type { SearchItem } from './search-dialog';
import { bindSceneSearch, createFeatureSearchItems } from './search-items';

/**
 * `more` is spread last, so a test can replace the default name as well as add fields.
 */
const feature = (id: string, kind: string, more: Partial<SceneFeature> = {}): SceneFeature => ({
  id,
  kind,
  name: `${id} 名稱`,
  center: [0, 0],
  ...more,
});

test('finds features with names of their own, and bus stops also by their routes', () => {
  const context = openTestScene([
    feature('T1', 'terminal'),
    feature('GATE-A1', 'gate', { ref: 'A1' }),
    feature('RWY', 'runway', { name: '05L/23R' }),
    feature('OSM-7', 'building'),
    feature('TAMSUI', 'river'),
    feature('STATUE', 'landmark'),
    feature('PEGASUS', 'landmark'),
    feature('TOWER-85', 'landmark', { city_landmark: true }),
    feature('GUIDED', 'place', { transport_guide: true, routes: [{ number: '555', direction: '高鐵' }] }),
    feature('BUS-1', 'bus', { ref: '1', routes: [{ number: '1819', direction: '台北', operator: '國光' }] }),
  ]);
  const items = createFeatureSearchItems(context);
  // OSM-7, TAMSUI and STATUE must be absent, and the rest keep their order. The code is the `ref`
  // where there is one, as in A1 for GATE-A1, and otherwise the id, except for the city landmark.
  expect(items.map(({ id, code }) => `${id} ${code}`)).toEqual([
    'T1 T1',
    'GATE-A1 A1',
    'RWY RWY',
    'PEGASUS PEGASUS',
    'TOWER-85 高雄地標',
    'GUIDED GUIDED',
    'BUS-1 1',
  ]);
  expect(items[2]!.keywords).toBe('跑道');
  // Counted from the end, -2 is GUIDED and -1 is BUS-1. Number and direction are joined by a
  // space, and the bus stop's keywords also include the operator.
  expect(items.at(-2)!.keywords).toContain('555 高鐵');
  expect(items.at(-1)!.keywords).toBe('公車 客運 巴士 bus coach 1819 台北 國光');
});

test('selects a result from any layer', () => {
  const context = openTestScene([feature('T1', 'terminal')]);
  document.body.insertAdjacentHTML('beforeend', renderSearchDialog({ icao: 'RCTP' }));
  const { layers, entitySelection, searchItems } = context;
  // The three layers return the same id 'X', so only the type tells their results apart. It is
  // also part of the title, so 'metro' finds 'metroStation 臺北' regardless of the other layers.
  const layer = (type: SearchItem['type']) => ({ search: () => [{ id: 'X', title: `${type} 臺北`, code: '', type }] });
  Object.assign(layers, {
    metro: layer('metroStation'),
    apm: layer('apmStation'),
    nationalRail: layer('nationalTrain'),
  });
  // Features are added to the scene's own list here, while the layers supply theirs through
  // `search`.
  searchItems.push(...createFeatureSearchItems(context));
  const choose = vi.spyOn(entitySelection, 'selectEntity');
  const search = bindSceneSearch(context);
  const input = document.getElementById('search') as HTMLInputElement;
  for (const query of ['metro', 'apm', 'national', 't1']) {
    // Choosing a result closes the dialog and empties the field, so every query has to open it
    // again.
    search.open();
    input.value = query;
    input.dispatchEvent(new Event('input'));
    document.querySelector<HTMLElement>('[data-result]')?.click();
  }
  // Compares the whole list of calls, so an extra selection or a different order would fail too.
  expect(choose.mock.calls).toEqual([
    ['metroStation', 'X'],
    ['apmStation', 'X'],
    ['nationalTrain', 'X'],
    ['feature', 'T1'],
  ]);
});
