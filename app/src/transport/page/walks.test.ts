// @vitest-environment happy-dom
import { afterEach, expect, test, vi } from 'vitest';
import { seededRandom, seedOf } from '../../../../host/world/random';
import { offlineMetroNetwork } from '../../journeys/transit/offline-network';
import { fixAt, offsetGeoPoint } from '../../journeys/transit/transit.fixture';
import { createNativeTransportMap } from '../native/native-map';
import type {
  NativeTransportMapPlugin,
  NativeTransportPage,
  NativeTransportRow,
  TransportAction,
} from '../native/records';
import {
  find,
  flightItem,
  isShown,
  setForeground,
  settle,
  startTransportPage,
  stopTransportPage,
} from './page-fixture.node';
import { transportPartFactories } from './whole-page';
import {
  createChoiceMemory,
  describeMismatch,
  findVisible,
  HIDDEN_BY_STYLES,
  isNewPlanHiddenByOldRoute,
} from './witness.node';

const phone = vi.hoisted(() => ({ platform: '', search: vi.fn(), confirmJourneyPlanning: vi.fn(), left: vi.fn() }));
vi.mock('../../runtime/native/native-bridge', async (original) => {
  const bridge = await original<typeof import('../../runtime/native/native-bridge')>();
  return {
    ...bridge,
    nativePlatform: () => phone.platform,
    registerPlugin: (name: string) => (name === 'AppPlaces' ? phone : bridge.registerPlugin(name)),
  };
});
vi.mock('../../runtime/packages/map-packages', () => ({ MapPackages: { openTransportLink: phone.left } }));
vi.mock('../../runtime/page/navigation-memory', async (original) => ({
  ...(await original<typeof import('../../runtime/page/navigation-memory')>()),
  openAirportScene: phone.left,
}));

afterEach(() => {
  stopTransportPage();
  vi.unstubAllGlobals();
  sessionStorage.clear();
});

/** The environment variable TRANSPORT_WALKS=0-200 runs 200 of these tests. This takes a quarter of an hour. */
const [FIRST = 0, END = 4] = (process.env['TRANSPORT_WALKS'] ?? '').split('-').filter(Boolean).map(Number);
const STEPS = 100;

const CONTROLS = 'button, a[href]:not([target]), summary, select, input';
/**
 * Controls that open further views. They are used more often than others, because random choices would rarely open
 * those views.
 */
const NEXT = [
  '.app-transport-flight-form > *, .app-transport-flight-result, [data-rail-station], [data-rail-origin-query]',
  '[data-bus-preview], [data-bus-preview-field] select, [data-transport-action="road-preview"]',
  ...['plan', 'start', 'start-journey', 'search-origin', 'choose-origin'].map(
    (action) => `[data-rail-action="${action}"]`,
  ),
].join();
const NEXT_ON_PHONE = /起點 ·|終點 ·|預覽/;
const FLIGHTS = ['BR198', 'CI100'];
const WORDS = ['台北', '左營', '桃園', ''];
const SONGSHAN = { latitude: 25.06, longitude: 121.55 };

const stations = Object.values(offlineMetroNetwork.stations);

function nameOf(control: HTMLElement): string {
  const data = Object.entries(control.dataset).map(([key, value]) => `${key}=${value!.slice(0, 16)}`);
  const text = control.matches('select') ? '' : control.textContent.trim().slice(0, 16);
  return [control.id || control.localName, ...data, text].filter(Boolean).join(' ');
}

/** Operates random controls of the page. Returns a description of each fault. */
async function walk(number: number): Promise<string[]> {
  phone.platform = number % 2 ? 'android' : 'web';
  const [seed, steps, faults] = [seedOf('transport page', number), [] as string[], [] as string[]];
  let turn = 0;
  const random = () => seededRandom(seed, turn++);
  const one = <T>(list: readonly T[]): T => list[Math.floor(random() * list.length)]!;
  const complain = (fault: string) => faults.push(`${fault}, after: ${steps.slice(-6).join(' > ')}`);

  // ── The phone ──

  let record: NativeTransportPage | undefined;
  let tell: (action: Omit<TransportAction, 'session'>) => void = () => {};
  const api: NativeTransportMapPlugin = {
    async addListener(_name, listener) {
      tell = (action) => listener({ ...action, session: record!.session });
      return { remove: async () => undefined };
    },
    async renderTransportPage(page) {
      record = page;
      return undefined;
    },
    positionTransportMap: async () => undefined,
    headingTransportMap: async () => undefined,
    closeTransportPage: async () => undefined,
  };
  const getComputedStyle = (element: Element) => ({
    display: element.matches(HIDDEN_BY_STYLES) ? 'none' : '',
    getPropertyValue: () => '',
  });
  vi.stubGlobal('getComputedStyle', getComputedStyle); // the real function is very slow
  const { runtime, navigation, device, server, openAt } = await startTransportPage({
    ...transportPartFactories,
    createNativeTransportMap: (page, options) => createNativeTransportMap(page, { ...options, api }),
  });
  server.findsFlightsAtOnce = true;
  runtime.prepareAirport = async () => true;
  phone.confirmJourneyPlanning.mockImplementation(async () => ({ approved: random() < 0.8 }));
  phone.search.mockImplementation(async ({ query }: { query: string }) => ({
    places: [1, 2].map((id) => ({
      ...offsetGeoPoint(200, 100, one(stations)),
      id: `${query}${id}`,
      name: `${query}${id}`,
    })),
  }));

  // ── User actions ──

  const memory = createChoiceMemory();
  let item = flightItem();
  let last: HTMLInputElement | undefined;
  let changes = 0;
  const observer = new MutationObserver((records) => void (changes += records.length));
  observer.observe(document, { subtree: true, childList: true, attributes: true, characterData: true });

  async function open(): Promise<void> {
    memory.forget();
    const airport = one(['RCTP', 'RCTP', 'RCSS', 'RCKH', 'RCMQ']);
    item = flightItem({ airport, terminal: one(['1', '2']), kind: one(['arrival', 'departure']), code: one(FLIGHTS) });
    item.fetched_at = new Date().toISOString();
    const way = one(['flight', 'search', 'airport', 'airport']);
    steps.push(`open ${way} ${airport}`);
    if (way === 'flight') navigation.openFlightDetail();
    else navigation.closeFlightDetail();
    if (way === 'airport') await openAt(airport, one(['T1', 'INT', '']), one(['to', 'from']));
    else runtime.openTransport!(way === 'flight' ? item : null);
  }

  async function use(label: string, act: () => void): Promise<void> {
    const touched = new Set<HTMLInputElement>();
    const onTouch = ({ target }: Event) =>
      touched.add((target as Element).closest<HTMLInputElement>('button, a, select, input')!);
    const listening = new AbortController();
    for (const name of ['click', 'change', 'input'])
      document.addEventListener(name, onTouch, { signal: listening.signal, capture: true });
    const calls = [phone.left, phone.search].map(({ mock }) => mock.calls);
    const effects = () =>
      [changes, server.requestedUrls.length, device.watches.size, ...calls.map(({ length }) => length)].join();
    const chosenAlready = new Set(document.querySelectorAll('[aria-pressed="true"], [aria-selected="true"]'));
    const [before, focused] = [effects(), document.activeElement];
    const isRepeated = steps.slice(-4).includes(label); // a repeated action may change nothing
    steps.push(label);
    act();
    listening.abort();
    const used = [...touched].filter(Boolean);
    for (const control of used) memory.rememberChoice(control, chosenAlready.has(control));
    last = [...touched][0];
    await settle();
    const speaks = '[data-map-action], .app-transport-flight-form *, select, input'; // these may have no effect
    const didNothing = effects() === before && document.activeElement === focused && !isRepeated;
    const [first] = used;
    if (didNothing && first && !chosenAlready.has(first) && !first.matches(speaks))
      complain(`"${nameOf(first)}" did nothing`);
  }

  /** Operates a random control of the web page. */
  function useControl(): Promise<void> {
    const sheet = document.querySelector('dialog[open]') ?? find('#app-transport-page');
    const controls = findVisible(CONTROLS, sheet).filter(
      ({ disabled, readOnly, type }) => !disabled && !readOnly && type !== 'hidden',
    );
    const kinds = new Map<string, HTMLInputElement[]>(); // grouped by kind, because a calendar alone has forty buttons
    for (const control of controls) {
      const data = Object.entries(control.dataset).map(([key, value]) =>
        /action|preview|choice/i.test(key) ? value : key,
      );
      const kind = [control.id || control.localName, ...data].join(' ');
      kinds.set(kind, [...(kinds.get(kind) ?? []), control]);
    }
    const next = controls.filter((control) => control.matches(NEXT));
    const control = next.length && random() < 0.4 ? one(next) : one(one([...kinds.values()]));
    const options = [...control.querySelectorAll('option')].map(({ value }) => value);
    const text = one(options.length ? options : control.matches('#app-transport-flight-code') ? FLIGHTS : WORDS);
    const isField: boolean = control.matches('select, input');
    return use(isField ? `${nameOf(control)} := ${text}` : nameOf(control), () => {
      if (control.localName === 'summary') control.parentElement!.toggleAttribute('open');
      else if (!isField) control.click();
      else {
        control.value = text;
        for (const name of ['input', 'change']) control.dispatchEvent(new Event(name, { bubbles: true }));
      }
    });
  }

  const flat = (rows: readonly NativeTransportRow[]): NativeTransportRow[] =>
    rows.flatMap((row) => [
      row,
      ...flat(row.children ?? []),
      ...flat([row['stops'] ?? []].flat() as NativeTransportRow[]),
    ]);

  /** Operates a random row of the native page. */
  function useRow({ rows, modal }: NativeTransportPage): Promise<void> {
    const usable = flat(modal?.rows ?? rows).filter(({ id, disabled }) => id && !disabled);
    if (modal && (!usable.length || random() < 0.1))
      return use('close', () => tell({ kind: 'close-dialog', id: modal.id }));
    const next = usable.filter(
      ({ stickyFooter, searchable, card, text }) =>
        stickyFooter || searchable || card || NEXT_ON_PHONE.test(text ?? ''),
    );
    const { id, type, text = '', options } = next.length && random() < 0.4 ? one(next) : one(usable);
    const values: Readonly<Record<string, readonly string[]>> = {
      select: (options as { value: string }[] | undefined)?.map(({ value }) => value) ?? [],
      field: text === '航班號碼' ? FLIGHTS : WORDS,
      date: ['2026-12-30', '2026-12-31'],
      time: ['10:30', '18:00', '23:30'],
    };
    const value = values[type] && one(values[type]);
    const kind = value !== undefined ? 'value' : type === 'details' ? 'toggle' : 'click';
    const label = [type, text.slice(0, 20), ...(value === undefined ? [] : [':=', value])].join(' ');
    return use(label, () => tell({ kind, id: id!, value }));
  }

  /** Other events, such as a lost connection, and how often they happen. */
  const EVENTS: readonly (readonly [share: number, name: string, happen: () => unknown])[] = [
    [0.05, 'time', () => settle(one([1, 60, 120, 600, 600, 3600]) * 1000)],
    [
      0.03,
      'another app',
      async () => {
        setForeground(false);
        await settle(one([1000, 600_000]));
        setForeground(true);
      },
    ],
    [0.02, 'position', () => device.send(fixAt(one(stations)))],
    [0.02, 'old flight data', () => runtime.updateTransportFlight!(item)],
    [0.02, 'new flight data', () => runtime.updateTransportFlight!({ ...item, fetched_at: new Date().toISOString() })],
    [0.01, 'back', () => document.querySelector('dialog[open]') ?? find('#app-header-back').click()],
  ];

  async function step(): Promise<void> {
    last = undefined;
    if (!navigation.isContextPage('transport')) return open();
    if (record && /起點 ·|終點 ·/.test(steps.at(-1)!)) {
      steps.push('tap on the map');
      return tell({ kind: 'map-point', point: offsetGeoPoint(random() * 800, random() * 800, SONGSHAN) });
    }
    let chosen = random();
    const event = EVENTS.find(([share]) => (chosen -= share) < 0);
    if (!event) return record ? useRow(record) : useControl();
    steps.push(event[1]);
    await event[2]();
  }

  for (let count = 0; count < STEPS; count += 1) {
    await step();
    await settle(10); // the native page is sent in the next task
    if (!isShown('#app-transport-page')) continue;
    for (const loss of memory.reportLostChoices()) complain(loss);
    if (isNewPlanHiddenByOldRoute(last)) complain('a preview hides the plan');
    const contradicted = describeMismatch(record);
    if (contradicted) complain(contradicted);
  }
  observer.disconnect();
  return faults;
}

test.each(Array.from({ length: END - FIRST }, (_, index) => FIRST + index))(
  'on random walk %i no choice is lost, every button does something, and the map shows what the sheet says',
  async (number) => expect(await walk(number)).toEqual([]),
);
