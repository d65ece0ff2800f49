import type { NativeTransportPage } from '../native/records';
import { find, texts } from './page-fixture.node';

/** Test helpers that read what the transport page shows, and check that it keeps the user's choices. */

/** Selects elements that are hidden by the app's style sheets. Tests don't load these style sheets. */
export const HIDDEN_BY_STYLES =
  '[data-rail-view="input"] > .app-rail-routes, [data-rail-view="routes"] > :is(.app-rail-station-card, .app-rail-next)';
const INVISIBLE_SELECTOR = `[hidden], [inert], details:not([open]) > :not(summary), ${HIDDEN_BY_STYLES}`;

export const findVisible = (selector: string, within: ParentNode = find('#app-transport-page')) =>
  [...within.querySelectorAll<HTMLInputElement>(selector)].filter((one) => !one.closest(INVISIBLE_SELECTOR));

const railActionSelector = (...names: string[]) => names.map((name) => `[data-rail-action="${name}"]`).join();

// ── Map and sheet ──

/**
 * What the sheet or the map shows. The route planner creates metro routes and mixed routes, which use several means of
 * transport. Bus routes are chosen in the bus card, road routes in the card for taxis and walks.
 */
type ContentKind =
  | 'metro route'
  | 'mixed route'
  | 'bus route'
  | 'bus stops' // of a bus route whose course is unknown
  | 'road route'
  | 'bus or road route' // the native map does not tell them apart
  | 'guidance'
  | 'input fields'
  | 'nothing';
/** `stations` contains the first and last station of a metro route. It is empty for everything else. */
type Content = { kind: ContentKind; stations: readonly string[] };

const isShown = (selector: string): boolean => findVisible(selector).length > 0;
const showsText = (selector: string, text: RegExp): boolean =>
  findVisible(selector).some((element) => text.test(element.textContent));

/** Returns the rides of the planned metro trip. */
const findMetroRides = (): { from: string; to: string }[] =>
  findVisible('[data-route-segment]').map(({ dataset }) => JSON.parse(dataset.routeSegment!));

/** The button that requests a road route reads "更新路線" (update the route) once a route is loaded. */
const isRoadRouteLoaded = () => showsText('[data-road-action="query"]', /更新路線/);
/** Whether the bus card tells the user that it knows only the stops of the chosen bus route, and not its course. */
const isBusRouteLineMissing = () => showsText('[data-bus-status]', /^目前未提供完整官方線形/);
const isBusRouteSelected = () => findVisible('[data-bus-preview-field] select').some(({ value }) => value !== '');
const isMetroRoutePlanned = () => isShown(railActionSelector('select-route')) && findMetroRides().length > 0;
const isMixedRoutePlanned = () => isShown(railActionSelector('select-journey'));

/**
 * Returns what the sheet shows. Bus and road routes are checked first, because the planned routes may still be listed
 * below them.
 */
function detectSheetContentKind(): ContentKind {
  if (isRoadRouteLoaded()) return 'road route';
  if (isBusRouteLineMissing()) return 'bus stops';
  if (isBusRouteSelected()) return 'bus route';
  if (isShown('.app-guidance')) return 'guidance';
  if (isMetroRoutePlanned()) return 'metro route';
  return isMixedRoutePlanned() ? 'mixed route' : 'input fields';
}

function detectSheetContent(): Content {
  const kind = detectSheetContentKind();
  if (kind !== 'metro route') return { kind, stations: [] };
  const rides = findMetroRides();
  return { kind, stations: [rides[0]!.from, rides.at(-1)!.to] };
}

/** Tells from the source caption below the map whether the map shows bus stops, a bus route or a road route. */
function detectPreviewedRouteKind(): ContentKind {
  const source = find('[data-map-source]').textContent;
  if (source.includes('官方站點')) return 'bus stops';
  return source.includes('公車') ? 'bus route' : 'road route';
}

function detectWebMapContent(): Content {
  switch (find('[data-map-kind]').textContent) {
    case '道路路線預覽':
      return { kind: detectPreviewedRouteKind(), stations: [] };
    case '混乘方案地點':
      return { kind: 'mixed route', stations: [] };
    case '所選路線 · 官方座標':
      return { kind: 'metro route', stations: texts('[data-map-drawing] .is-endpoint title') };
    default:
      return { kind: 'nothing', stations: [] };
  }
}

function detectNativeMapContent({ map: { sections } }: NativeTransportPage): Content {
  const [firstSection, lastSection] = [sections[0], sections.at(-1)];
  if (!firstSection || !lastSection) return { kind: 'nothing', stations: [] };
  const isPreview = sections.some(({ id }) => id.startsWith('preview-'));
  if (isPreview) return { kind: 'bus or road route', stations: [] };
  // For mixed routes, the server sends only the places where the user changes to another vehicle, not the course of the
  // route.
  const isMixedRoute = sections.every(({ points }) => points.length === 0);
  if (isMixedRoute) return { kind: 'mixed route', stations: [] };
  return { kind: 'metro route', stations: [firstSection.stops[0]?.name ?? '', lastSection.stops.at(-1)?.name ?? ''] };
}

/** What the map may show for each content of the sheet. */
const ALLOWED_MAPS: Readonly<Partial<Record<ContentKind, readonly ContentKind[]>>> = {
  'bus route': ['bus route', 'bus or road route'],
  'road route': ['road route', 'bus or road route'],
  'bus stops': ['bus stops', 'nothing'], // the web map shows the stops, the native map nothing
  'mixed route': ['mixed route'],
  'metro route': ['metro route'],
  guidance: ['metro route', 'mixed route'],
  'input fields': ['metro route', 'mixed route', 'nothing'],
};

function doesMapMatchSheet(sheet: Content, map: Content): boolean {
  if (!ALLOWED_MAPS[sheet.kind]!.includes(map.kind)) return false;
  if (sheet.kind !== 'metro route') return true;
  // The map has no marker for the first station if the route begins with a walk, so it may show fewer stations than the
  // sheet.
  return map.stations.length > 0 && map.stations.every((name) => sheet.stations.includes(name));
}

/**
 * Returns a description of the fault if the map and the sheet show different routes. Otherwise returns an empty string.
 */
export function describeMismatch(native: NativeTransportPage | undefined): string {
  const sheet = detectSheetContent();
  const map = native ? detectNativeMapContent(native) : detectWebMapContent();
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
  valueAfterUsing(control: HTMLInputElement): string;
};

const fieldChoice = (selector: string): Choice => ({
  selector,
  shownValue: () => findVisible(selector)[0]?.value,
  valueAfterUsing: (control) => control.value,
});

/** A choice between several buttons. `attribute` contains the value of each button. */
const buttonChoice = (selector: string, attribute: string): Choice => ({
  selector,
  shownValue() {
    if (!isShown(selector)) return undefined;
    const [pressedButton] = findVisible(`${selector}[aria-pressed="true"]`);
    return pressedButton?.getAttribute(attribute) ?? NOTHING_CHOSEN;
  },
  valueAfterUsing: (button) => button.getAttribute(attribute)!,
});

/** All choices that the tests check. */
const CHOICES = {
  terminal: fieldChoice('#app-transport-terminal'),
  mode: fieldChoice('#app-transport-mode'),
  date: fieldChoice('[data-trip-date]'),
  time: fieldChoice('[data-trip-time]'),
  buffer: fieldChoice('[data-trip-buffer]'),
  boarding: fieldChoice('select[data-rail-boarding], details select[data-rail-station]'),
  destination: fieldChoice('.app-rail-fields > label select[data-rail-station]'),
  origin: fieldChoice('[data-rail-origin-query]'),
  metroRoute: buttonChoice(railActionSelector('select-route'), 'data-index'),
  mixedRoute: buttonChoice(railActionSelector('select-journey'), 'data-index'),
  bus: fieldChoice('[data-bus-preview-field] select'),
  purpose: buttonChoice('[data-purpose]', 'data-purpose'),
  place: buttonChoice('[data-place]', 'data-place'),
  address: fieldChoice('#app-transport-destination'),
  code: fieldChoice('#app-transport-flight-code'),
};

type Key = keyof typeof CHOICES;
const KEYS = Object.keys(CHOICES) as Key[];

const INPUT_TAB = '[data-transport-input-mode]';
/** The only choices that the page may lose when the user leaves an input tab and returns to it. */
const FORGETTABLE_KEYS: readonly Key[] = ['metroRoute', 'mixedRoute', 'bus', 'address', 'code'];
/** Buttons that plan or select a route, or start the guidance along it. */
const PLAN_CONTROLS = railActionSelector('plan', 'select-route', 'select-journey', 'start', 'start-journey');

/** For each control, the choices that may change when the user operates it. */
const AFFECTED_CHOICES: readonly (readonly [selector: string, keys: readonly Key[]])[] = [
  [
    `${INPUT_TAB}, [data-map-airport], [data-transport-choice], .app-transport-flight-result, #app-transport-flight-code, #app-transport-flight-date, [data-transport-action="reselect-flight"]`,
    KEYS.filter((key) => key !== 'code'),
  ],
  ['#app-transport-mode', ['boarding', 'destination', 'origin', 'metroRoute', 'mixedRoute', 'bus', 'address']],
  ['#app-transport-terminal', ['metroRoute', 'mixedRoute', 'bus', 'place', 'address']],
  ['[data-trip-date], [data-trip-time]', ['metroRoute', 'mixedRoute']],
  ['[data-trip-buffer]', ['metroRoute', 'mixedRoute', 'date', 'time']],
  [
    `details select[data-rail-station], [data-rail-origin-query], ${railActionSelector('choose-origin', 'locate')}`,
    ['boarding', 'origin'],
  ],
  [
    '[data-rail-station], [data-rail-boarding], [data-rail-origin-query], [data-rail-action]',
    ['metroRoute', 'mixedRoute'],
  ],
  [`${PLAN_CONTROLS}, [data-item], [data-bus-preview]`, ['bus']],
  ['[data-purpose]', ['place']],
  ['[data-item]', ['address']],
];

/**
 * Remembers what the user has chosen, so that a test can check that the page does not lose it. A choice is forgotten
 * when the user operates a control that may change it.
 */
export function createChoiceMemory() {
  let chosen = new Map<Key, string>();
  let choicesOfOtherTab = new Map<Key, string>();

  function forgetAffectedChoices(control: Element): void {
    for (const [selector, keys] of AFFECTED_CHOICES)
      if (control.matches(selector)) for (const key of keys) chosen.delete(key);
  }

  function restoreChoicesOfOtherTab(): void {
    for (const [key, value] of choicesOfOtherTab) if (!FORGETTABLE_KEYS.includes(key)) chosen.set(key, value);
  }

  function rememberValue(key: Key, value: string): void {
    if (value) chosen.set(key, value);
    else chosen.delete(key);
    // A trip can't end where it begins, so the page removes the destination in this case.
    if (key === 'boarding' && value === chosen.get('destination')) chosen.delete('destination');
  }

  return {
    forget(): void {
      chosen = new Map();
      choicesOfOtherTab = new Map();
    },
    /**
     * Call this after the user has operated a control. `wasSelected` is true if the control, for example a tab, was
     * already selected before.
     */
    rememberChoice(control: HTMLInputElement, wasSelected: boolean): void {
      const hasNoEffect = wasSelected && !control.matches(PLAN_CONTROLS);
      if (hasNoEffect) return;
      const previouslyChosen = new Map(chosen);
      forgetAffectedChoices(control);
      if (control.matches(INPUT_TAB)) {
        restoreChoicesOfOtherTab();
        choicesOfOtherTab = previouslyChosen;
      }
      const key = KEYS.find((one) => control.matches(CHOICES[one].selector));
      if (key) rememberValue(key, CHOICES[key].valueAfterUsing(control));
    },
    /**
     * Returns a description of each choice for which the page now shows another value than the user has chosen. Each
     * one is returned only once.
     */
    reportLostChoices(): string[] {
      return [...chosen].flatMap(([key, chosenValue]) => {
        const shownValue = CHOICES[key].shownValue();
        if (shownValue === undefined || shownValue === chosenValue) return [];
        chosen.delete(key);
        return [`${key} was "${chosenValue}" and is "${shownValue}"`];
      });
    },
  };
}

/**
 * Whether the sheet still shows a bus or road route, although the user has just requested or selected a planned route.
 * `pressedControl` is the control that the user has just pressed.
 */
export function isNewPlanHiddenByOldRoute(pressedControl: Element | undefined): boolean {
  const isPlanRequested = pressedControl?.matches(PLAN_CONTROLS) === true;
  const hasPlannedRoutes = isShown(railActionSelector('select-route', 'select-journey'));
  if (!isPlanRequested || !hasPlannedRoutes) return false;
  const isOldRouteShown = ['bus route', 'bus stops', 'road route'].includes(detectSheetContentKind());
  return isOldRouteShown;
}
