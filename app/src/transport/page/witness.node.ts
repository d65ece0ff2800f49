import type { NativeTransportPage } from '../native/records';
import { find, texts } from './page-fixture.node';

/** For tests: reads from the transport page what a user sees there, and remembers what the user has chosen. */

/** Elements hidden by style sheets, which tests don't load. */
export const HIDDEN_BY_STYLES =
  '[data-rail-view="input"] > .app-rail-routes, [data-rail-view="routes"] > :is(.app-rail-station-card, .app-rail-next)';
const INVISIBLE_SELECTOR = `[hidden], [inert], details:not([open]) > :not(summary), ${HIDDEN_BY_STYLES}`;

export const findVisible = (selector: string, within: ParentNode = find('#app-transport-page')) =>
  [...within.querySelectorAll<HTMLInputElement>(selector)].filter((one) => !one.closest(INVISIBLE_SELECTOR));

const railActionSelector = (...names: string[]) => names.map((name) => `[data-rail-action="${name}"]`).join();

// ── Map and sheet ──

/**
 * Names what the sheet shows, and therefore the map should: a preview, the guidance, a planned route with its ends, or
 * only inputs.
 */
function describeSheet(): string {
  const showsText = (selector: string, text: RegExp) => findVisible(selector).some((one) => text.test(one.textContent));
  if (showsText('[data-road-action="query"]', /更新路線/)) return 'road';
  if (showsText('[data-bus-status]', /^目前未提供完整官方線形/)) return 'stops';
  if (findVisible('[data-bus-preview-field] select')[0]?.value) return 'bus';
  if (findVisible('.app-guidance').length) return 'guidance';
  const rides = findVisible('[data-route-segment]').map(({ dataset }) => JSON.parse(dataset.routeSegment!));
  if (rides.length && findVisible(railActionSelector('select-route')).length)
    return ['rail', rides[0].from, rides.at(-1).to].join(' ');
  return findVisible(railActionSelector('select-journey')).length ? 'journey' : 'inputs';
}

function describeMap(): string {
  const [kind, source] = [find('[data-map-kind]').textContent, find('[data-map-source]').textContent];
  if (kind === '道路路線預覽') return source.includes('官方站點') ? 'stops' : source.includes('公車') ? 'bus' : 'road';
  if (kind === '混乘方案地點') return 'journey';
  return kind === '所選路線 · 官方座標' ? ['rail', ...texts('[data-map-drawing] .is-endpoint title')].join(' ') : '';
}

function describeNativeMap({ map: { sections } }: NativeTransportPage): string {
  if (!sections.length) return '';
  if (sections.some(({ id }) => id.startsWith('preview-'))) return 'preview';
  if (sections.every(({ points }) => !points.length)) return 'journey';
  return ['rail', sections[0]!.stops[0]?.name, sections.at(-1)!.stops.at(-1)?.name].join(' ');
}

/** What the map may show for each kind of sheet. The native map calls the route of a bus or road card "preview". */
const ALLOWED_MAPS: Readonly<Record<string, readonly string[]>> = {
  bus: ['bus', 'preview'],
  road: ['road', 'preview'],
  stops: ['stops', ''], // the native map draws only lines
  journey: ['journey'],
  rail: ['rail'],
  guidance: ['rail', 'journey'],
  inputs: ['rail', 'journey', ''],
};

function isMapAsExpected(sheet: string, map: string): boolean {
  const [sheetKind, ...sheetStations] = sheet.split(' ');
  const [mapKind, ...mapStations] = map.split(' ');
  if (!ALLOWED_MAPS[sheetKind!]!.includes(mapKind!)) return false;
  // If a route begins with a walk, its start has no marker on the map, so the map may name fewer stations than the
  // sheet.
  const showsSameStations = mapStations.length > 0 && mapStations.every((name) => sheetStations.includes(name));
  return sheetKind !== 'rail' || showsSameStations;
}

/** Returns a description if map and sheet show different things, otherwise an empty string. */
export function describeMismatch(native: NativeTransportPage | undefined): string {
  const [sheet, map] = [describeSheet(), native ? describeNativeMap(native) : describeMap()];
  return isMapAsExpected(sheet, map) ? '' : `the sheet speaks of "${sheet}", the map shows "${map}"`;
}

// ── Choices ──

type Choice = { selector: string; read(): string | undefined; valueOf(control: HTMLInputElement): string };

const fieldChoice = (selector: string): Choice => ({
  selector,
  read: () => findVisible(selector)[0]?.value,
  valueOf: ({ value }) => value,
});
const pressedChoice = (selector: string, attribute: string): Choice => ({
  selector,
  read: () =>
    findVisible(selector).length
      ? (findVisible(`${selector}[aria-pressed="true"]`)[0]?.getAttribute(attribute) ?? '')
      : undefined,
  valueOf: (control) => control.getAttribute(attribute)!,
});
const CHOICES = {
  terminal: fieldChoice('#app-transport-terminal'),
  mode: fieldChoice('#app-transport-mode'),
  date: fieldChoice('[data-trip-date]'),
  time: fieldChoice('[data-trip-time]'),
  buffer: fieldChoice('[data-trip-buffer]'),
  boarding: fieldChoice('select[data-rail-boarding], details select[data-rail-station]'),
  destination: fieldChoice('.app-rail-fields > label select[data-rail-station]'),
  origin: fieldChoice('[data-rail-origin-query]'),
  route: pressedChoice(railActionSelector('select-route'), 'data-index'),
  journey: pressedChoice(railActionSelector('select-journey'), 'data-index'),
  bus: fieldChoice('[data-bus-preview-field] select'),
  purpose: pressedChoice('[data-purpose]', 'data-purpose'),
  place: pressedChoice('[data-place]', 'data-place'),
  address: fieldChoice('#app-transport-destination'),
  code: fieldChoice('#app-transport-flight-code'),
};
type Key = keyof typeof CHOICES;
const KEYS = Object.keys(CHOICES) as Key[];

const TAB = '[data-transport-input-mode]';
/** Choices that both tabs share. */
const SHARED_KEYS: readonly Key[] = ['route', 'journey', 'bus', 'address', 'code'];
const PLAN_CONTROLS = railActionSelector('plan', 'select-route', 'select-journey', 'start', 'start-journey');

/** Controls, and the choices that may change when the user operates them. */
const AFFECTED_CHOICES: readonly (readonly [selector: string, keys: readonly Key[]])[] = [
  [
    `${TAB}, [data-map-airport], [data-transport-choice], .app-transport-flight-result, #app-transport-flight-code, #app-transport-flight-date, [data-transport-action="reselect-flight"]`,
    KEYS.filter((key) => key !== 'code'),
  ],
  ['#app-transport-mode', ['boarding', 'destination', 'origin', 'route', 'journey', 'bus', 'address']],
  ['#app-transport-terminal', ['route', 'journey', 'bus', 'place', 'address']],
  ['[data-trip-date], [data-trip-time]', ['route', 'journey']],
  ['[data-trip-buffer]', ['route', 'journey', 'date', 'time']],
  [
    `details select[data-rail-station], [data-rail-origin-query], ${railActionSelector('choose-origin', 'locate')}`,
    ['boarding', 'origin'],
  ],
  ['[data-rail-station], [data-rail-boarding], [data-rail-origin-query], [data-rail-action]', ['route', 'journey']],
  [`${PLAN_CONTROLS}, [data-item], [data-bus-preview]`, ['bus']],
  ['[data-purpose]', ['place']],
  ['[data-item]', ['address']],
];

export type Memory = ReturnType<typeof createChoiceMemory>;

/**
 * Remembers what the user has entered or selected in each control of the page. Forgets a choice as soon as the user
 * operates another control that may change it.
 */
export function createChoiceMemory() {
  let chosen = new Map<Key, string>();
  let choicesOfOtherTab = new Map<Key, string>();

  return {
    forget(): void {
      chosen = new Map();
      choicesOfOtherTab = new Map();
    },
    /** Call this after the user has operated a control. */
    rememberChoice(control: HTMLInputElement, wasChosen: boolean): void {
      if (wasChosen && !control.matches(PLAN_CONTROLS)) return;
      const before = new Map(chosen);
      for (const [selector, keys] of AFFECTED_CHOICES)
        if (control.matches(selector)) for (const key of keys) chosen.delete(key);
      if (control.matches(TAB)) {
        for (const [key, value] of choicesOfOtherTab) if (!SHARED_KEYS.includes(key)) chosen.set(key, value);
        choicesOfOtherTab = before;
      }
      const key = KEYS.find((one) => control.matches(CHOICES[one].selector));
      if (!key) return;
      const value = CHOICES[key].valueOf(control);
      if (value) chosen.set(key, value);
      else chosen.delete(key);
      if (key === 'boarding' && value === chosen.get('destination')) chosen.delete('destination');
    },
    /** Describes every choice that the page no longer shows. Each is reported once. */
    takeLostChoices(): string[] {
      return [...chosen].flatMap(([key, wanted]) => {
        const now = CHOICES[key].read();
        if (now === undefined || now === wanted) return [];
        chosen.delete(key);
        return [`${key} was "${wanted}" and is "${now}"`];
      });
    },
  };
}

/** Whether the user asked for a plan or selected one, but the map still shows the route of a card. */
export const isPlanHidden = (control: Element | undefined): boolean =>
  control?.matches(PLAN_CONTROLS) === true &&
  ['bus', 'stops', 'road'].includes(describeSheet()) &&
  findVisible(railActionSelector('select-route', 'select-journey')).length > 0;
