// @vitest-environment happy-dom
import { expect, test } from 'vitest';
import type { SceneFeature } from '../contracts/scene-data';
import { openTestScene } from '../start/scene-context.fixture';
import { addFeatureLabels } from './feature-labels';

// A row's fields are laid over a feature with the id X, and a row without markup expects no label.
// Heights follow from the kind: 24 m of building plus 20 gives 44, a base of 5 plus 20 gives 25,
// and a car park of 9 m plus 12 gives 21. The last car park contains a valid name, but the text
// before it rules it out.
test.each<[feature: Partial<SceneFeature>, markup: string | undefined, type?: string, heightM?: number]>([
  [{ id: 'T1', kind: 'terminal', name: '第一航廈 <i>', height: 24 }, '<b>T1</b>第一航廈 &lt;i&gt;', 'building', 44],
  [
    { id: 'T3N', kind: 'concourse', name: '北登機廊廳', status: 'planned', base_height: 5 },
    '<b>D11–18</b>北廊廳<i class="planned"></i>',
    'building',
    25,
  ],
  [{ kind: 'runway', name: '05L/23R' }, '05L/23R', 'runway', 8],
  [{ kind: 'bus', ref: '3', name: '客運站' }, '<b>3</b>客運站', 'bus', 10],
  [{ kind: 'stand', ref: '501' }, '機位 501', 'gate', 18],
  [{ kind: 'gate', ref: 'D5' }, 'D5', 'gate', 18],
  [{ kind: 'gate', ref: 'D5', boarding_type: 'bus' }, 'D5 · 接駁', 'gate', 3.5],
  [{ kind: 'parking', name: '4號停車場', height: 9 }, '<b>P</b>4號停車場', 'parking', 21],
  [{ kind: 'parking', name: '5號停車場' }, undefined],
  [{ kind: 'parking', name: '臨時1號停車場' }, undefined],
  [{ kind: 'building', name: '維修棚廠' }, undefined],
])('%o is labelled %s', (feature, markup, type, heightM) => {
  const context = openTestScene([{ id: 'X', kind: '', center: [30, -40], ...feature }]);
  addFeatureLabels(context);
  // Undefined if no label was added, which the optional chaining below turns into the expected
  // undefined markup and type.
  const [label] = context.mapLabels;
  expect(label?.element.innerHTML).toBe(markup);
  expect(label?.type).toBe(type);
  if (heightM) expect(label!.position.toArray()).toEqual([30, heightM, -40]);
});

test('Taichung labels its terminals first, then places, then everything else', () => {
  const context = openTestScene(
    [
      { id: 'F1', kind: 'facility', center: [0, 0], ref: '消防隊' },
      { id: 'P1', kind: 'place', center: [0, 0], name: '長名稱', label_name: '短名' },
      { id: 'P2', kind: 'place', center: [0, 0], name: '隱藏', label_visible: false },
      { id: 'RCMQ-INT', kind: 'terminal', center: [0, 0], label_height: 50 },
      { id: 'RCMQ-DOM', kind: 'terminal', center: [0, 0] },
    ],
    'RCMQ',
  );
  addFeatureLabels(context);
  // The terminals lead although they come last in the data, and the place with `label_visible:
  // false` is missing.
  expect(context.mapLabels.map(({ element }) => element.textContent)).toEqual([
    '國際線航廈',
    '國內線航廈',
    '短名',
    '消防隊',
  ]);
  // `label_height` is used as it stands, without the 20 m that are otherwise added above a roof.
  expect(context.mapLabels[0]!.position.y).toBe(50);
});
