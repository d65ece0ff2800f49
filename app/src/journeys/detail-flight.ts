import { isRecord } from '../core/readers';
import { parseTaipeiTime } from '../core/taipei-time';
import { flightsOfBoard } from '../flights/boards';
import type { SchedulePayload } from '../flights/schedule-payload';
import type { HomeNavigation } from '../home/shell/navigation';
import { JOURNEY_KEY, type JourneyHandoff } from '../runtime/page/handoffs';
import { readStoredJson, removeStored } from '../runtime/settings/storage';
import { findTrackForFlight, isServiceDateVerified, matchFlightIndex } from './flight-keys';
import type { FlightDetailCapture, JourneyFlight, JourneyFlightItem, JourneyTrack } from './journey-state';

const MAX_HANDOFF_AGE_MS = 120_000;

export type DetailFlightOptions = {
  navigation: HomeNavigation;
  tracks(): readonly JourneyTrack[];
  isConfigured(icao: string): boolean;
  findListed(ref: string): JourneyFlightItem | undefined;
  notify(text: string): void;
  closeSheet(): void;
  /** Draws the detail page. */
  render(): void;
};

const isFlight = (value: unknown): value is JourneyFlight => isRecord(value) && typeof value['airport'] === 'string';

/** Returns the flight that an airport page has passed on, unless it is too old. Removes it from the storage. */
function takeFlightFromAirportPage(): JourneyHandoff | null {
  const session = () => window.sessionStorage;
  const handoff = readStoredJson(JOURNEY_KEY, session) as Partial<JourneyHandoff> | null;
  removeStored(JOURNEY_KEY, session);
  const age = Date.now() - (handoff?.at ?? Number.NaN);
  return isFlight(handoff?.flight) && age <= MAX_HANDOFF_AGE_MS ? (handoff as JourneyHandoff) : null;
}

/** Keeps track of the flight on the detail page: one of the user's trips, or one that a page has listed. */
export function createDetailFlight({
  navigation,
  tracks,
  isConfigured,
  findListed,
  notify,
  closeSheet,
  render,
}: DetailFlightOptions) {
  /** The key of the trip on the page, if the flight is one of the user's trips. */
  let trackKey: string | undefined;
  /** The flight as a page has listed it. Null if the page was opened for a trip. */
  let listedFlight: JourneyFlightItem | null = null;
  let fromFlights = false;
  let handoff = takeFlightFromAirportPage();
  /** The airport page that passed the flight on. The back button returns to it. */
  let airportToReturnTo = '';

  function selectTrack(key: string | undefined): void {
    trackKey = key;
    listedFlight = null;
  }

  function selectFlight(item: JourneyFlightItem | null): void {
    trackKey = undefined;
    listedFlight = item;
  }

  const findSelectedTrack = () => tracks().find(({ key }) => key === trackKey);

  /**
   * Selects the trip for the listed flight, if there is one. From then on its key identifies it, because the trip's
   * flight can change and then no longer match the listed one.
   */
  function selectTrackOfListedFlight(): JourneyTrack | undefined {
    const track = listedFlight ? findTrackForFlight(tracks(), listedFlight.flight) : undefined;
    if (track) trackKey = track.key;
    return track;
  }

  /** Returns the selected flight: from the user's trips if it is one of them, otherwise as a page has listed it. */
  function current(): JourneyFlightItem | null {
    const track = findSelectedTrack() ?? selectTrackOfListedFlight();
    return track ? { t: track, flight: track.flight, fetched_at: track.fetched_at, verified: true } : listedFlight;
  }

  const isInFlights = () => navigation.context().page === 'flights';

  function openDetailPage(): void {
    closeSheet();
    const item = current();
    if (!item) return;
    fromFlights = isInFlights();
    navigation.openFlightDetail(item.flight.code || '航班詳情');
    render();
  }

  return {
    current,
    get fromFlights() {
      return fromFlights;
    },
    get airportToReturnTo() {
      return airportToReturnTo;
    },
    forgetAirportToReturnTo(): void {
      airportToReturnTo = '';
    },
    /** Selects a trip for the page, without opening or drawing the page. */
    selectTrack,
    /** Like `selectTrack`, but for a flight that is not one of the trips. */
    selectFlight,
    clear: () => selectFlight(null),

    openTrack(key: string): void {
      selectTrack(key);
      openDetailPage();
    },

    openListed(ref: string): void {
      selectFlight(findListed(ref) ?? null);
      if (!listedFlight) return;
      if (!current()!.verified) notify('航班資訊持續更新中，請稍後再設定行程提醒。');
      openDetailPage();
    },

    openFlightFromAirportPage(): void {
      if (!handoff) return;
      const { flight, fetched_at, verified, sceneAirport } = handoff;
      handoff = null;
      selectFlight({
        flight,
        fetched_at: fetched_at || '',
        verified: verified === true,
        trackingSupported: isConfigured(flight.airport),
      });
      airportToReturnTo = isConfigured(sceneAirport) ? sceneAirport : '';
      openDetailPage();
    },

    /** Updates the listed flight from a newer schedule, unless two rows match equally well. */
    updateFromSchedule(payload: SchedulePayload): void {
      if (!listedFlight || payload.airport !== listedFlight.flight.airport) return;
      const fetchedAt = parseTaipeiTime(payload.fetched_at);
      if (!(fetchedAt >= (parseTaipeiTime(listedFlight.fetched_at) || 0))) return;
      const rows = flightsOfBoard(payload);
      const flight = rows[matchFlightIndex(listedFlight.flight, rows)];
      if (!flight) return;
      const { trackingSupported } = listedFlight;
      const verified = isServiceDateVerified(flight, payload);
      listedFlight = { flight, fetched_at: payload.fetched_at!, verified, trackingSupported };
    },

    capture(): FlightDetailCapture | null {
      const item = current();
      if (!item) return null;
      const { flight, fetched_at, verified, t } = item;
      return { flight, fetched_at, verified, role: t?.role ?? null, fromFlights };
    },

    restore(capture: Partial<FlightDetailCapture> | null | undefined): void {
      const { flight, fetched_at, verified } = capture ?? {};
      if (!isFlight(flight) || !isConfigured(flight.airport)) return;
      selectFlight({ flight, fetched_at: fetched_at || '', verified: verified === true, trackingSupported: true });
      fromFlights = capture?.fromFlights === true && isInFlights();
      navigation.openFlightDetail(flight.code || '航班詳情');
      render();
    },
  };
}

export type DetailFlight = ReturnType<typeof createDetailFlight>;
