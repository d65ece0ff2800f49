// @vitest-environment happy-dom
import { Group, Mesh, Vector3 } from 'three';
import { expect, test, vi } from 'vitest';
import { createNationalTrainEntities } from '../../transit/national-rail/entities';
import type { SceneFeature } from '../contracts/scene-data';
import { bindScenarioButtons } from '../panels/scenario-switch';
import type { SceneContext } from '../start/scene-context';
import { openTestScene } from '../start/scene-context.fixture';
import { focusDistance } from './feature-focus';

/**
 * Builds a feature with the least that a card needs. `center` holds x and z, so the feature stands
 * at x 100, z -200. `more` is spread last and can replace the defaults, such as the name with an
 * empty one or the id with `T3`.
 */
const feature = (id: string, kind: string, more: Partial<SceneFeature> = {}): SceneFeature => ({
  id,
  kind,
  name: `${id} 名稱`,
  center: [100, -200],
  ...more,
});
/**
 * Looks the card up anew at each call, so a test that opens several scenes does not read an
 * element from an earlier page.
 */
const detail = () => document.getElementById('detail')!;
const text = (selector: string) => document.querySelector(selector)!.textContent;
/**
 * Reads the card's grid as rows of cell texts, label first and value second, so that a test can
 * compare order, wording and number of facts at once.
 */
const facts = () =>
  [...detail().querySelectorAll('.detail-grid > div')].map(({ children }) =>
    [...children].map((cell) => cell.textContent),
  );

/**
 * Opens a scene with the chosen feature and selects it by id, as the application does. `others`
 * are there for features that refer to one another, such as a stand and the gates that name it.
 */
function openCard(chosen: SceneFeature, others: SceneFeature[] = []): SceneContext {
  const context = openTestScene([chosen, ...others], 'RCTP');
  context.selection.selectFeature(chosen.id);
  return context;
}

test('selecting a terminal opens its card, tints and follows it, and moves the camera there', () => {
  const context = openCard(feature('T2', 'terminal', { height: 30.5, base_height: 3, accuracy: '推估 <b>' }));
  expect(detail().hidden).toBe(false);
  expect(text('#detail .eyebrow')).toBe('AIRPORT ARCHITECTURE');
  expect(text('#detail .detail-heading')).toBe('T2 名稱 營運設施');
  // The height shown is the top of the building: `base_height` 3 plus `height` 30.5 gives 33.5 m.
  expect(facts()).toEqual([
    ['重建高度', '約 33.5 m'],
    ['模型範圍', '建築外觀'],
  ]);
  // `<b>` has to come back as text. Had the card parsed it as an element, `textContent` would lack
  // those three characters.
  expect(text('#detail details p')).toBe('推估 <b>');

  expect(context.follow.isFollowing('feature', 'T2')).toBe(true);
  // The follow text is written by this call, so it has to come before the check of
  // `#follow-target`.
  context.motion.updateFollowStatus();
  expect(text('#follow-target')).toBe('跟隨中 · T2 名稱');
  expect(text('#view-name')).toBe('T2 名稱');
  // The camera itself has not moved yet; the tween holds where it will end. A terminal without
  // `focus_height` is looked at on the ground, so `center` [100, -200] becomes the target [100, 0,
  // -200], with the camera 650 m away.
  const { to, targetTo } = context.session.cameraTween!;
  expect(to.distanceTo(targetTo)).toBeCloseTo(650);
  expect(targetTo.toArray()).toEqual([100, 0, -200]);

  const tint = context.scene.getObjectByName('Selected facility tint')!;
  expect(tint.visible).toBe(true);
  // The tint consists of copies outside the model's own tree, so a copy must have the same world
  // matrix as the building to cover it.
  expect(tint.children[0]!.matrixWorld.elements).toEqual(context.model.features.get('T2')!.matrixWorld.elements);
  // Hiding the whole model does not reach the tint by itself. The refresh has to notice that an
  // ancestor of the building is hidden.
  context.model.root.visible = false;
  context.selection.refreshSelectionHighlight();
  expect(tint.visible).toBe(false);

  detail().querySelector<HTMLElement>('#close-detail')!.click();
  expect(detail().hidden).toBe(true);
});

test('updates the tint when another scenario shows other parts of the building', () => {
  const context = openCard(feature('T2', 'terminal'));
  const [site, finished] = [new Mesh(), new Mesh()];
  const building = context.model.features.get('T2')!;
  building.add(site, finished);
  const tint = context.scene.getObjectByName('Selected facility tint')!;
  // Each pass hides one part and notes what the tint then copies. The first hides `finished`,
  // leaving `site`, and the second does the reverse. The geometries are collected within the pass,
  // because the next refresh changes the tint's children.
  const shown = [finished, site].map((hidden) => {
    for (const part of [site, finished]) part.visible = part !== hidden;
    context.selection.refreshSelectionHighlight();
    return tint.children.map((copy) => (copy as Mesh).geometry);
  });
  // The two parts were added after whatever the building already contained, so the copy of the
  // visible one comes last. Equal lengths show that a refresh replaces the old copies and does not
  // pile up new ones.
  expect(shown.map((shapes) => shapes.at(-1))).toEqual([site.geometry, finished.geometry]);
  expect(shown[0]).toHaveLength(shown[1]!.length);
});

test('updates the tint when the camera arrives and the detailed building replaces the simple one', () => {
  const context = openCard(feature('T2', 'terminal'));
  const facade = new Mesh();
  context.model.features.get('T2')!.add(facade);
  const tint = context.scene.getObjectByName('Selected facility tint')!;
  // Copies are recognised by their geometry, which they share with the mesh they were made from.
  const isTinted = () => tint.children.some((copy) => (copy as Mesh).geometry === facade.geometry);
  expect(isTinted()).toBe(false);
  // No refresh is asked for here: the update of the selection has to find the added facade on its
  // own.
  context.entitySelection.update(0);
  expect(isTinted()).toBe(true);
  // Spread into a new array, because `children` may be the same array after the next update and
  // would then be compared with itself.
  const copies = [...tint.children];
  context.entitySelection.update(1000);
  expect(tint.children).toEqual(copies);
});

// The rows are compared as a whole, so a missing, extra or reordered fact fails the test. The
// cases include values that need formatting (3660 becomes 3,660 m) and a building of unknown
// height, which shows a dash and not 0 m.
test.each<{ chosen: SceneFeature; rows: string[][] }>([
  {
    chosen: feature('S1', 'stand', { ref: '501', max_aircraft: 'B748F' }),
    rows: [
      ['實體停機位', '501'],
      ['AIP 最大機型', 'B748F'],
      ['候機室空間評估', '登機門 A1、登機門 A3'],
    ],
  },
  {
    chosen: feature('S2', 'stand', { ref: '502', max_aircraft: 'A321' }),
    rows: [
      ['實體停機位', '502'],
      ['AIP 最大機型', 'A321'],
      ['候機室空間評估', '未提供固定對應'],
    ],
  },
  {
    chosen: feature('G', 'gate', { ref: 'A2', terminal: 'T1', floor: 3, boarding_type: 'bus' }),
    rows: [
      ['所屬航廈', 'T1'],
      ['登機門編號', 'A2'],
      ['樓層 3F · 登機方式', '接駁車至遠端機坪'],
    ],
  },
  {
    chosen: feature('P', 'parking', { type: 'multi-storey', height: 12, height_status: 'visual-estimate' }),
    rows: [
      ['停車場類型', '立體停車場'],
      ['車位資訊', '非即時車位'],
      ['高度依據', '模型估計'],
      ['重建高度', '約 12 m'],
    ],
  },
  {
    chosen: feature('R', 'runway', { length: 3660, width: 60 }),
    rows: [
      ['跑道長度', '3,660 m'],
      ['跑道寬度', '60 m'],
    ],
  },
  {
    chosen: feature('B', 'building'),
    rows: [
      ['重建高度', '—'],
      ['模型範圍', '建築外觀'],
    ],
  },
])('the card of a $chosen.kind contains its known facts', ({ chosen, rows }) => {
  // Both gates name stand 501 as a candidate. The link is stored at the gate, so the card of stand
  // 501 has to search the gates and lists A1 and A3, while stand 502 finds none and says so.
  const gates = ['A1', 'A3'].map((ref) => feature(`GATE-${ref}`, 'gate', { ref, candidate_stands: ['501'] }));
  openCard(chosen, gates);
  expect(facts()).toEqual(rows);
});

test("links to a place's source only if the address is safe", () => {
  // Opens a new card for each address. `getAttribute` returns the link as written, whereas the
  // `href` property would turn `/#more/sources` into an absolute address. The result is undefined
  // if the card has no link at all.
  const link = (source_url: string) => {
    openCard(feature('X', 'place', { accuracy: '示意', source_url }));
    return detail().querySelector('a')?.getAttribute('href');
  };
  expect(link('https://example.org/a')).toBe('https://example.org/a');
  expect(link('/#more/sources')).toBe('/#more/sources');
  // An address that would run a script gets no link, but the rest of the card is still shown.
  expect(link('javascript:alert(1)')).toBeUndefined();
  expect(text('#detail')).toContain('PLACE');
});

test('names a mapped building without a name as such, not by its id', () => {
  // The empty name replaces the factory's default. It has to count as missing, both in the heading
  // and in the follow text.
  openCard(feature('OSM-1', 'building', { name: '' })).motion.updateFollowStatus();
  expect(text('#detail .detail-heading')).toContain('未命名建築');
  expect(text('#follow-target')).toBe('跟隨中 · 未命名建築');
});

test('selects another feature in place of one that refers to it, and ignores unknown ids', () => {
  // `HALL` passes the selection on through `selection_id`, so the session holds `T1` and never the
  // id that was asked for.
  const context = openCard(feature('HALL', 'building', { selection_id: 'T1' }), [feature('T1', 'terminal')]);
  expect(context.session.selection).toEqual({ kind: 'feature', id: 'T1' });
  // No entity is found for this id, so the earlier selection and its card have to stay.
  context.selection.selectFeature('NOWHERE');
  expect(text('#detail .detail-heading')).toContain('T1 名稱');
});

// The distance depends on more than the kind. Terminal `T3` has its own by id, and a city
// landmark's depends on its outline, its parts and its height. A place uses its `focus_distance`
// of 520, whereas the 100 given for a river or a parking building does not prevail.
test.each<[Partial<SceneFeature> & { kind: string }, number]>([
  [{ kind: 'gate' }, 220],
  [{ kind: 'concourse' }, 930],
  [{ kind: 'runway' }, 4200],
  [{ kind: 'terminal', id: 'T3' }, 1000],
  [{ kind: 'tower' }, 250],
  [{ kind: 'place', focus_distance: 520 }, 520],
  [{ kind: 'facility' }, 150],
  [{ kind: 'road', road_context: true }, 1800],
  [{ kind: 'landmark' }, 90],
  [{ kind: 'landmark', city_landmark: true, points: [[-100, 0]], parts: [{ points: [[500, 9]] }] }, 1000],
  [
    {
      kind: 'landmark',
      city_landmark: true,
      points: [
        [0, 0],
        [300, 0],
      ],
      height: 400,
    },
    825,
  ],
  [{ kind: 'river', focus_distance: 100 }, 9000],
  [{ kind: 'parking', focus_distance: 100 }, 450],
])('looks at %o from %i m', (more, distance) => {
  // `more` may contain an `id`, which then replaces `F`; the case of `T3` relies on this. The
  // second argument is the camera's aspect ratio, here a square picture.
  expect(focusDistance(feature('F', more.kind, more), 1)).toBeCloseTo(distance);
});

test('stops following a train that goes out of service, and closes its card', () => {
  const context = openTestScene([]);
  const train = (key: string, number: string) => ({
    serviceKey: key,
    serviceRow: { train: number, destination: '左營' },
    labelPosition: new Vector3(10, 5, 10),
  });
  // The entities read this map live. The test changes it later to play a train that gets a new
  // destination and then disappears.
  const running = new Map([['THSR/1', train('THSR/1', '117')]]);
  const { entitySelection } = context;
  context.entitySources.push(...createNationalTrainEntities(new Group(), running as never).entitySources);
  // No running train has this key, so nothing is selected and the card stays closed.
  entitySelection.selectEntity('nationalTrain', 'THSR/9');
  expect(detail().hidden).toBe(true);
  entitySelection.selectEntity('nationalTrain', 'THSR/1');
  expect(text('#detail .detail-heading')).toBe('高鐵 117 次 · 往 左營');
  expect(text('#follow-national-train')).toBe('停止跟隨');

  // Changes the row in place, without a new selection. The next update has to write the open card
  // again.
  running.get('THSR/1')!.serviceRow.destination = '南港';
  entitySelection.update(1000);
  expect(text('#detail .detail-heading')).toBe('高鐵 117 次 · 往 南港');

  // With the train gone from the map, the update has to undo the whole selection: card, session,
  // follow target and view name. The message still names the train, although its data can no
  // longer be looked up by then.
  running.clear();
  entitySelection.update(2000);
  expect([detail().hidden, context.session.selection, context.follow.target]).toEqual([true, null, null]);
  expect(text('#view-name')).toBe('測試機場');
  expect(text('#toast')).toMatch(/^高鐵 117 次.* 已無畫面位置$/);
});

test.each([
  ['flight', '觀測', '觀測'],
  ['parked', undefined, '測試機場'], // the next one at the same position
])(
  'replaces an estimate that is gone with a %s: card and camera go to %s, and the flight tour continues',
  (kind, followed, named) => {
    const context = openTestScene([]);
    const { entitySelection, follow, layers, entitySources } = context;
    let isOver = false;
    // Once `isGone` returns true, position and card are null too, as for an aircraft that has left
    // its layer. The markup also serves as the name, so one text shows which of the two aircraft
    // is on the card and in the view name.
    const aircraft = (kind: string, markup: string, isGone: () => boolean) => ({
      ...{ kind, id: 'AE1263', viewM: 100, followName: () => markup, isGone },
      position: () => (isGone() ? null : new Vector3(10, 5, 10)),
      card: () => (isGone() ? null : { markup }),
    });
    // Both have the same id, and the source returns `next` as soon as the estimate is over. A
    // `flight` is a real successor and takes over card and camera. Another `parked` one merely
    // stands at the same position, so the selection ends.
    const [estimate, next] = [aircraft('parked', '推估', () => isOver), aircraft(kind, '觀測', () => false)];
    entitySources.push({ kind: 'parked', find: () => (isOver ? next : estimate) } as never);
    const pause = vi.fn();
    entitySelection.selectEntity('parked', 'AE1263');
    // Set after the first selection, so that `pause` can only be called by the replacement, which
    // must not count as a choice by the user.
    layers.flightCarousel = { pause } as never;
    expect([detail().textContent, text('#view-name')]).toEqual(['推估', '推估']);

    isOver = true;
    entitySelection.update(1000);
    expect([follow.target?.followName(), text('#view-name')]).toEqual([followed, named]);
    // A hidden card counts as undefined, which matches `followed` in the case without a successor.
    expect(detail().hidden ? undefined : detail().textContent).toBe(followed);
    expect(pause).not.toHaveBeenCalled();
  },
);

test.each([
  [2000, '測試機場 · 全區視角'],
  [5, '測試機場'],
])('after losing an aircraft at %d m, names the view %s', (heightM, named) => {
  const { entitySelection, entitySources, overview } = openTestScene([]);
  let isGone = false;
  const aircraft = {
    ...{ kind: 'flight', id: 'a', viewM: 100, followName: () => 'CI100', isGone: () => isGone },
    position: () => (isGone ? null : new Vector3(10, heightM, 10)),
    card: () => null,
  };
  entitySources.push({ kind: 'flight', find: () => aircraft } as never);
  entitySelection.selectEntity('flight', 'a');
  isGone = true;
  entitySelection.update(1000);
  // The height at which the aircraft was lost decides: from 2000 m the view goes to the overview
  // of the whole airport, while at 5 m the camera stays and the view just takes the airport's
  // name.
  expect([text('#view-name'), overview.active, text('#toast')]).toEqual([named, heightM > 5, 'CI100 已無畫面位置']);
});

test('keeps the camera and the name of the view when the selected entity has no position', () => {
  const context = openCard(feature('T2', 'terminal'));
  // Not gone, but without a position: the card can be shown, yet there is no point to move the
  // camera to. The view therefore keeps the name of the terminal selected before.
  const lost = { kind: 'flight', id: 'a', name: () => 'CI100', position: () => null, isGone: () => false };
  context.entitySources.push({
    kind: 'flight',
    find: () => ({ ...lost, viewM: 1, card: () => ({ markup: 'CI100' }) }),
  } as never);
  context.entitySelection.selectEntity('flight', 'a');
  expect([detail().textContent, text('#view-name')]).toEqual(['CI100', 'T2 名稱']);
});

test('another scenario closes the card of a planned building, and an unknown scenario changes nothing', () => {
  const context = openCard(feature('T3', 'terminal', { status: 'planned' }));
  expect(text('#detail')).toContain('現況模式以結構線框呈現施工主體');
  // Watches the model's own switch, to prove that an unknown scenario is turned down before it
  // reaches the model. The open card must survive that as well.
  const showScenario = vi.spyOn(context.model, 'scenario');
  bindScenarioButtons(context);
  context.selection.setScenario('rebuilt' as never);
  expect([showScenario.mock.calls.length, detail().hidden]).toEqual([0, false]);

  // Goes through the real button, so the binding is tested too: the session changes, the card of
  // the planned building closes, and the button is marked as active.
  document.querySelector<HTMLElement>('[data-scenario="planned"]')!.click();
  expect([context.session.scenario, detail().hidden]).toEqual(['planned', true]);
  expect(document.querySelector('[data-scenario].active')!.getAttribute('data-scenario')).toBe('planned');
  expect(text('#toast')).toBe('已切換第三航廈完工規劃');
});
