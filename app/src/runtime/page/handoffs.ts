import { escapeHtml } from '../../core/text';
import type { SchedulePayload, ScheduleRow } from '../../flights/schedule-payload';
import { getMemberClient, type MemberState } from '../member/client';
import { type PluginEvents, registerPlugin } from '../native/native-bridge';
import { type AirportAppRuntime, currentRuntime } from '../runtime-object';
import { readStoredJson, removeStored, writeStored } from '../settings/storage';
import { yieldToMain } from './yield-to-main';

export const JOURNEY_KEY = 'airport-journey-add-v1';
const RUNWAY_KEY = 'airport-runway-focus-v1';
const MAX_RUNWAY_FOCUS_AGE_MS = 120_000;
const MAX_BUTTONS = 200;

/** A flight that the user wants to follow, passed from an airport page to the home page, which reads it once. */
export type JourneyHandoff = {
  flight: ScheduleRow & { airport: string };
  fetched_at: string;
  verified: boolean;
  /** When the user pressed the button to follow the flight, Unix milliseconds. The home page ignores old records. */
  at: number;
  sceneAirport: string;
};

/** A runway that the home page asks the airport page to show. */
export type RunwayFocusHandoff = { airport: string; id: string; at: number };

type ScheduleSource = { fetched_at?: string } & Partial<SchedulePayload>;

export type FlightJourneys = PluginEvents<{ openJourney: unknown }> & {
  scope(request: { owner: string }): Promise<unknown>;
  ingest(request: { payload: unknown }): Promise<unknown>;
};

export type JourneyButtonOptions = {
  document?: Document;
  events?: EventTarget;
  runtime?: Partial<AirportAppRuntime>;
  journeys?: FlightJourneys;
  members?: { subscribe(listener: (state: MemberState) => void): () => void };
  storage?: () => Storage;
  location?: Pick<Location, 'assign' | 'replace'>;
  now?: () => number;
};

/**
 * Adds a button to the scene's flight cards. The button adds the flight to the trips on the home page. Also passes
 * schedules and the signed-in user to the native app.
 */
export function bindJourneyButtons({
  document = globalThis.document,
  events = window,
  runtime = currentRuntime(),
  journeys = registerPlugin<FlightJourneys>('FlightJourneys'),
  members = getMemberClient(),
  storage = () => window.sessionStorage,
  location = window.location,
  now = Date.now,
}: JourneyButtonOptions = {}): void {
  const airport = document.body.dataset['airport'] ?? '';
  const flightsByButton = new Map<string, Omit<JourneyHandoff, 'at' | 'sceneAirport'>>();
  let lastButtonId = 0;
  let owner: string | undefined;
  let pendingCalls: Promise<unknown> = Promise.resolve();

  /**
   * Calls the native app once at a time and in order, because it must know the signed-in user before it gets schedules.
   * Each call runs in a task of its own, because serialising a large schedule takes long.
   */
  const callInOrder = (call: () => Promise<unknown>) => {
    pendingCalls = pendingCalls
      .then(yieldToMain)
      .then(call)
      .catch((cause) => console.warn('Cannot send the schedule or the user to the native app', cause));
  };

  /** Returns the markup of a button, and remembers the flight that it stands for. */
  function createTrackFlightButton(row: ScheduleRow, payload: ScheduleSource): string {
    lastButtonId += 1;
    const id = String(lastButtonId);
    flightsByButton.set(id, {
      flight: { ...row, airport },
      fetched_at: payload.fetched_at ?? '',
      verified: payload.service_date_verified !== false && row.service_date_status !== 'not_provided',
    });
    const [oldestId] = flightsByButton.keys();
    if (flightsByButton.size > MAX_BUTTONS) flightsByButton.delete(oldestId!);
    return `<button type="button" class="app-scene-track-flight" data-app-track-flight="${escapeHtml(id)}">追蹤此航班與設定提醒</button>`;
  }

  function onClick({ target }: Event): void {
    const button = (target as Element | null)?.closest?.<HTMLElement>('[data-app-track-flight]');
    const flight = flightsByButton.get(button?.dataset['appTrackFlight'] ?? '');
    if (!button || !flight) return;
    const handoff: JourneyHandoff = { ...flight, at: now(), sceneAirport: airport };
    if (writeStored(JOURNEY_KEY, JSON.stringify(handoff), storage)) location.replace('/#home');
    else button.textContent = '無法暫存航班，請從航班頁搜尋加入';
  }

  const onSchedule = (event: Event) => {
    const payload = (event as CustomEvent).detail;
    callInOrder(() => journeys.ingest({ payload }));
  };

  if (runtime) runtime.journeySceneButton = createTrackFlightButton;
  const unsubscribe = members.subscribe(({ ready, available, member }) => {
    const email = member?.email ?? '';
    if (!ready || !available || email === owner) return;
    owner = email;
    callInOrder(() => journeys.scope({ owner: email }));
  });
  const openListener = journeys.addListener('openJourney', () => location.assign('/#home'));
  openListener.catch((cause) => console.warn('Trips cannot be opened from here', cause));
  document.addEventListener('airport-app-schedule', onSchedule);
  document.addEventListener('click', onClick);
  events.addEventListener(
    'pagehide',
    () => {
      unsubscribe();
      // If the listener could not be added, there is nothing to remove.
      openListener.then((handle) => handle.remove()).catch(() => undefined);
      document.removeEventListener('airport-app-schedule', onSchedule);
      document.removeEventListener('click', onClick);
    },
    { once: true },
  );
}

/** Asks the scene to show the runway that the user chose on the home page, as soon as the scene is ready. */
export function forwardRunwayFocus({
  document = globalThis.document,
  events = window,
  storage = () => window.sessionStorage,
  now = Date.now,
}: {
  document?: Document;
  events?: EventTarget;
  storage?: () => Storage;
  now?: () => number;
} = {}): void {
  const request = readStoredJson(RUNWAY_KEY, storage) as RunwayFocusHandoff | null;
  removeStored(RUNWAY_KEY, storage);
  const isForThisAirport = request?.airport === document.body.dataset['airport'];
  if (!request || !isForThisAirport) return;
  const isRecent = now() - request.at <= MAX_RUNWAY_FOCUS_AGE_MS;
  if (!isRecent) return;
  const showRunway = () => events.dispatchEvent(new CustomEvent('airport-app-focus-runway', { detail: request }));
  if (document.documentElement.dataset['sceneReady'] === 'true') showRunway();
  else events.addEventListener('airport-scene-ready', showRunway, { once: true });
}
