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
  trips(): readonly JourneyTrack[];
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

/** Remembers which flight the detail page shows: one of the user's trips, or a flight from a list. */
export function createDetailFlight({
  navigation,
  trips,
  isConfigured,
  findListed,
  notify,
  closeSheet,
  render,
}: DetailFlightOptions) {
  /** The key of the selected trip, if the flight is one of the user's trips. */
  let selectedTripKey: string | undefined;
  /** The selected flight as it was in the list where the user opened it. Null if the user opened a trip. */
  let selectedFlight: JourneyFlightItem | null = null;
  let fromFlights = false;
  let handoff = takeFlightFromAirportPage();
  /** The airport page that passed the flight on. The back button returns to it. */
  let airportToReturnTo = '';

  function selectTrip(key: string | undefined): void {
    selectedTripKey = key;
    selectedFlight = null;
  }

  function selectFlight(item: JourneyFlightItem | null): void {
    selectedTripKey = undefined;
    selectedFlight = item;
  }

  const findSelectedTrip = () => trips().find(({ key }) => key === selectedTripKey);

  /**
   * Selects the user's trip for the selected flight, if there is one. From then on the trip's key identifies it,
   * because the trip's flight can change and then no longer match the selected one.
   */
  function selectTripOfSelectedFlight(): JourneyTrack | undefined {
    const trip = selectedFlight ? findTrackForFlight(trips(), selectedFlight.flight) : undefined;
    if (trip) selectedTripKey = trip.key;
    return trip;
  }

  /** Returns the flight of the detail page: from the user's trips if it is one of them, otherwise from the list. */
  function currentItem(): JourneyFlightItem | null {
    const trip = findSelectedTrip() ?? selectTripOfSelectedFlight();
    return trip ? { t: trip, flight: trip.flight, fetched_at: trip.fetched_at, verified: true } : selectedFlight;
  }

  const isOnFlightsPage = () => navigation.context().page === 'flights';

  function openDetailPage(): void {
    closeSheet();
    const item = currentItem();
    if (!item) return;
    fromFlights = isOnFlightsPage();
    navigation.openFlightDetail(item.flight.code || '航班詳情');
    render();
  }

  return {
    currentItem,
    get fromFlights() {
      return fromFlights;
    },
    get airportToReturnTo() {
      return airportToReturnTo;
    },
    forgetAirportToReturnTo(): void {
      airportToReturnTo = '';
    },
    /** Selects a trip for the detail page, without opening or drawing the page. */
    selectTrip,
    /** Like `selectTrip`, but for a flight that is not one of the trips. */
    selectFlight,
    clear: () => selectFlight(null),

    openTrip(key: string): void {
      selectTrip(key);
      openDetailPage();
    },

    openListed(ref: string): void {
      selectFlight(findListed(ref) ?? null);
      if (!selectedFlight) return;
      if (!currentItem()!.verified) notify('航班資訊持續更新中，請稍後再設定行程提醒。');
      openDetailPage();
    },

    openFlightRequestedByAirportPage(): void {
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

    /** Updates the selected flight from a newer schedule, unless two rows match equally well. */
    updateFromSchedule(payload: SchedulePayload): void {
      if (!selectedFlight || payload.airport !== selectedFlight.flight.airport) return;
      const fetchedAt = parseTaipeiTime(payload.fetched_at);
      if (!(fetchedAt >= (parseTaipeiTime(selectedFlight.fetched_at) || 0))) return;
      const rows = flightsOfBoard(payload);
      const flight = rows[matchFlightIndex(selectedFlight.flight, rows)];
      if (!flight) return;
      const { trackingSupported } = selectedFlight;
      const verified = isServiceDateVerified(flight, payload);
      selectedFlight = { flight, fetched_at: payload.fetched_at!, verified, trackingSupported };
    },

    capture(): FlightDetailCapture | null {
      const item = currentItem();
      if (!item) return null;
      const { flight, fetched_at, verified, t } = item;
      return { flight, fetched_at, verified, role: t?.role ?? null, fromFlights };
    },

    restore(capture: Partial<FlightDetailCapture> | null | undefined): void {
      const { flight, fetched_at, verified } = capture ?? {};
      if (!isFlight(flight) || !isConfigured(flight.airport)) return;
      selectFlight({ flight, fetched_at: fetched_at || '', verified: verified === true, trackingSupported: true });
      fromFlights = capture?.fromFlights === true && isOnFlightsPage();
      navigation.openFlightDetail(flight.code || '航班詳情');
      render();
    },
  };
}

export type DetailFlight = ReturnType<typeof createDetailFlight>;
