import { vi } from 'vitest';
import type { HomeNavigation } from '../home/shell/navigation';
import type { AppConfig } from '../runtime/app-config';
import type { MemberState } from '../runtime/member/client';
import { createJourneyController } from './journey-controller';
import type { JourneysPlugin } from './journey-plugin';
import { emptyJourneyState, type JourneyFlight, type JourneyState, type JourneyTrack } from './journey-state';

/** The home page's trips with a fake native app that records its calls. */

export const FLIGHT = {
  airport: 'RCTP',
  kind: 'departure',
  date: '2026-03-09',
  code: 'BR198',
  service_id: 's1',
  scheduled: '2026-03-09T14:00:00+08:00',
} satisfies JourneyFlight;

export const trackOf = (key: string, more: Partial<JourneyTrack> = {}): JourneyTrack => ({
  key,
  flight: FLIGHT,
  fetched_at: '',
  fresh: true,
  role: 'self',
  lead: 0,
  ...more,
});

const signedIn = (email: string): MemberState => ({
  ready: true,
  available: true,
  ...(email && { member: { email } }),
});

export function openHomePage({ owner = '' as string | null, state = {} as Partial<JourneyState> } = {}) {
  const asked: string[] = [];
  let answers: Partial<JourneyState> = state;
  const answer = (name: string) => async (request?: object) => {
    asked.push([name, ...(request ? [JSON.stringify(request)] : [])].join(' '));
    return { ...emptyJourneyState(), ...answers };
  };
  const listen = async () => ({ remove: async () => undefined });
  const journeys = {
    addListener: vi.fn(listen),
    scope: vi.fn(answer('scope')),
    state: vi.fn(answer('state')),
    update: vi.fn(answer('update')),
    mapUpdates: vi.fn(answer('mapUpdates')),
    refresh: vi.fn(answer('refresh')),
    ingest: vi.fn(answer('ingest')),
    enableNotifications: vi.fn(answer('enableNotifications')),
    previewSound: vi.fn(answer('previewSound')),
    notificationSettings: vi.fn(answer('notificationSettings')),
    guidanceMonitoring: async () => undefined,
  };

  let report: (state: MemberState) => void = () => undefined;
  const members = {
    state: owner === null ? { ready: false, available: false } : signedIn(owner),
    subscribe(listener: typeof report) {
      report = listener;
      listener(members.state);
      return () => undefined;
    },
  };

  let isDetailOpen = false;
  let whenDetailCloses = () => {};
  let onBack = () => false;
  const navigation = {
    context: () => ({ page: 'home', child: 'main' }),
    isFlightDetail: () => isDetailOpen,
    openFlightDetail: vi.fn(() => {
      isDetailOpen = true;
    }),
    closeFlightDetail: vi.fn(() => {
      if (isDetailOpen) whenDetailCloses();
      isDetailOpen = false;
    }),
    onFlightDetailClose: (callback: () => void) => {
      whenDetailCloses = callback;
    },
    onFlightDetailBack: (callback: () => boolean) => {
      onBack = callback;
    },
    openPage: vi.fn(),
    openReminders: vi.fn(),
    openMoreChild: vi.fn(),
    openAirportMap: vi.fn(),
    openFlights: vi.fn(),
    openFlightSearch: vi.fn(),
  };

  const config = { airports: { RCTP: {}, RCKH: {} } } as unknown as AppConfig;
  const controller = createJourneyController(config, navigation as unknown as HomeNavigation, {
    members,
    plugin: journeys as unknown as JourneysPlugin,
    app: { addListener: listen },
  });
  const settle = () => vi.advanceTimersByTimeAsync(0);

  return {
    controller,
    journeys,
    navigation,
    /** All native calls with their requests. */
    asked,
    settle,
    pressBack: () => onBack(),
    /** Sets the response of the native app. */
    answerWith(next: Partial<JourneyState>): void {
      answers = next;
    },
    /** Reports the signed-in member, or with null that the service is unavailable. */
    async report(email: string | null): Promise<void> {
      members.state = email === null ? { ...members.state, ready: true, available: false } : signedIn(email);
      report(members.state);
      await settle();
    },
    notice: () => document.querySelector<HTMLElement>('.app-member-open-notice:not([hidden])')?.textContent ?? '',
    async click(markup: string): Promise<void> {
      document.body.insertAdjacentHTML('beforeend', markup);
      (document.body.lastElementChild as HTMLElement).click();
      await settle();
    },
  };
}
