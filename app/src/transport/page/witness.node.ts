import type { NativeTransportPage } from '../native/records';
import { find, texts } from './page-fixture.node';

/** Test helpers: read the texts and controls that are visible on the transport page, and record the test's choices. */

/** Selects elements that are hidden by the app's style sheets. Tests don't load these style sheets. */
export const HIDDEN_BY_STYLES =
  '[data-rail-view="input"] > .app-rail-routes, [data-rail-view="routes"] > :is(.app-rail-station-card, .app-rail-next)';
const INVISIBLE_SELECTOR = `[hidden], [inert], details:not([open]) > :not(summary), ${HIDDEN_BY_STYLES}`;

export const findVisible = (selector: string, within: ParentNode = find('#app-transport-page')) =>
  [...within.querySelectorAll<HTMLInputElement>(selector)].filter((one) => !one.closest(INVISIBLE_SELECTOR));

const railActionSelector = (...names: string[]) => names.map((name) => `[data-rail-action="${name}"]`).join();

// ── Map and sheet ──

type ContentKind = 'bus' | 'stops' | 'road' | 'preview' | 'rail' | 'journey' | 'guidance' | 'inputs' | 'nothing';
/**
 * What the sheet or the map shows. `stations` contains the first and last station of a metro route, and is empty for
 * everything else.
 */
type Content = { kind: ContentKind; stations: readonly string[] };

const isShown = (selector: string): boolean => findVisible(selector).length > 0;
const showsText = (selector: string, text: RegExp): boolean =>
  findVisible(selector).some((element) => text.test(element.textContent));

/** Returns the rides of the planned metro trip. */
const findMetroRides = (): { from: string; to: string }[] =>
  findVisible('[data-route-segment]').map(({ dataset }) => JSON.parse(dataset.routeSegment!));

/**
 * How to recognise what the sheet shows. The first match counts. Bus and road routes come first, because the planned
 * routes may still be listed below them.
 */
const SHEET_CHECKS: readonly (readonly [kind: ContentKind, isShown: () => boolean])[] = [
  ['road', () => showsText('[data-road-action="query"]', /更新路線/)],
  ['stops', () => showsText('[data-bus-status]', /^目前未提供完整官方線形/)],
  ['bus', () => findVisible('[data-bus-preview-field] select').some(({ value }) => value !== '')],
  ['guidance', () => isShown('.app-guidance')],
  ['rail', () => isShown(railActionSelector('select-route')) && findMetroRides().length > 0],
  ['journey', () => isShown(railActionSelector('select-journey'))],
];

function detectSheetContent(): Content {
  const kind = SHEET_CHECKS.find(([, isKindShown]) => isKindShown())?.[0] ?? 'inputs';
  if (kind !== 'rail') return { kind, stations: [] };
  const rides = findMetroRides();
  return { kind, stations: [rides[0]!.from, rides.at(-1)!.to] };
}

function detectPreviewKind(): ContentKind {
  const source = find('[data-map-source]').textContent;
  if (source.includes('官方站點')) return 'stops';
  return source.includes('公車') ? 'bus' : 'road';
}

function detectMapContent(): Content {
  switch (find('[data-map-kind]').textContent) {
    case '道路路線預覽':
      return { kind: detectPreviewKind(), stations: [] };
    case '混乘方案地點':
      return { kind: 'journey', stations: [] };
    case '所選路線 · 官方座標':
      return { kind: 'rail', stations: texts('[data-map-drawing] .is-endpoint title') };
    default:
      return { kind: 'nothing', stations: [] };
  }
}

function detectNativeMapContent({ map: { sections } }: NativeTransportPage): Content {
  const [firstSection, lastSection] = [sections[0], sections.at(-1)];
  if (!firstSection || !lastSection) return { kind: 'nothing', stations: [] };
  const isBusOrRoadRoute = sections.some(({ id }) => id.startsWith('preview-'));
  if (isBusOrRoadRoute) return { kind: 'preview', stations: [] };
  const hasOnlyPlaces = sections.every(({ points }) => points.length === 0);
  if (hasOnlyPlaces) return { kind: 'journey', stations: [] }; // the server sends no lines for journeys
  return { kind: 'rail', stations: [firstSection.stops[0]?.name ?? '', lastSection.stops.at(-1)?.name ?? ''] };
}

/**
 * What the map may show for each content of the sheet. The native map uses the word "preview" for bus and road routes.
 */
const ALLOWED_MAPS: Readonly<Partial<Record<ContentKind, readonly ContentKind[]>>> = {
  bus: ['bus', 'preview'],
  road: ['road', 'preview'],
  stops: ['stops', 'nothing'], // the native map never draws the stops of a bus route, so it may be empty
  journey: ['journey'],
  rail: ['rail'],
  guidance: ['rail', 'journey'],
  inputs: ['rail', 'journey', 'nothing'],
};

function doesMapMatchSheet(sheet: Content, map: Content): boolean {
  if (!ALLOWED_MAPS[sheet.kind]!.includes(map.kind)) return false;
  if (sheet.kind !== 'rail') return true;
  // The map has no marker for the first station if the route begins with a walk, so it may show fewer stations than the
  // sheet.
  return map.stations.length > 0 && map.stations.every((name) => sheet.stations.includes(name));
}

/**
 * Returns a description of the fault if the map and the sheet show different routes. Otherwise returns an empty string.
 */
export function describeMismatch(native: NativeTransportPage | undefined): string {
  const sheet = detectSheetContent();
  const map = native ? detectNativeMapContent(native) : detectMapContent();
  const textOf = ({ kind, stations }: Content) => [kind, ...stations].join(' ');
  return doesMapMatchSheet(sheet, map) ? '' : `the sheet speaks of "${textOf(sheet)}", the map shows "${textOf(map)}"`;
}

// ── Choices ──

const NOTHING_CHOSEN = '';

/** A choice that the user can make, for example the airport. `selector` finds its controls. */
type Choice = {
  selector: string;
  /** Returns the value that the page shows now. Undefined if the page shows no control for the choice. */
  shownValue(): string | undefined;
  /** Returns the value that the user sets with this control. */
  valueSetBy(control: HTMLInputElement): string;
};

const fieldChoice = (selector: string): Choice => ({
  selector,
  shownValue: () => findVisible(selector)[0]?.value,
  valueSetBy: (control) => control.value,
});

/** A choice between several buttons. `attribute` contains the value of each button. */
const buttonChoice = (selector: string, attribute: string): Choice => ({
  selector,
  shownValue() {
    if (!isShown(selector)) return undefined;
    const [pressedButton] = findVisible(`${selector}[aria-pressed="true"]`);
    return pressedButton?.getAttribute(attribute) ?? NOTHING_CHOSEN;
  },
  valueSetBy: (button) => button.getAttribute(attribute)!,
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
  route: buttonChoice(railActionSelector('select-route'), 'data-index'),
  journey: buttonChoice(railActionSelector('select-journey'), 'data-index'),
  bus: fieldChoice('[data-bus-preview-field] select'),
  purpose: buttonChoice('[data-purpose]', 'data-purpose'),
  place: buttonChoice('[data-place]', 'data-place'),
  address: fieldChoice('#app-transport-destination'),
  code: fieldChoice('#app-transport-flight-code'),
};
type Key = keyof typeof CHOICES;
const KEYS = Object.keys(CHOICES) as Key[];

const TAB = '[data-transport-input-mode]';
/** Choices that are the same in both input tabs of the page. */
const SHARED_KEYS: readonly Key[] = ['route', 'journey', 'bus', 'address', 'code'];
const PLAN_CONTROLS = railActionSelector('plan', 'select-route', 'select-journey', 'start', 'start-journey');

/** For each control, the choices that may change when the user operates it. */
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
 * Remembers the user's choices, to check later that the page still shows them. A choice is forgotten when the user
 * operates a control that may change it.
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
      const value = CHOICES[key].valueSetBy(control);
      if (value) chosen.set(key, value);
      else chosen.delete(key);
      if (key === 'boarding' && value === chosen.get('destination')) chosen.delete('destination');
    },
    /** Returns a description of each choice that the page no longer shows. Each one is returned only once. */
    reportLostChoices(): string[] {
      return [...chosen].flatMap(([key, wanted]) => {
        const now = CHOICES[key].shownValue();
        if (now === undefined || now === wanted) return [];
        chosen.delete(key);
        return [`${key} was "${wanted}" and is "${now}"`];
      });
    },
  };
}

/**
 * Whether the map still shows a bus or road route, although the user has just requested or selected a planned route.
 * `pressedControl` is the control that the user has just pressed.
 */
export function isPlanCoveredByOtherRoute(pressedControl: Element | undefined): boolean {
  const isPlanRequested = pressedControl?.matches(PLAN_CONTROLS) === true;
  if (!isPlanRequested || !isShown(railActionSelector('select-route', 'select-journey'))) return false;
  return ['bus', 'stops', 'road'].includes(detectSheetContent().kind);
}
