import { type PlaceResult, sanitizePlaces } from '../../journeys/routes/places';
import { registerPlugin } from '../../runtime/native/native-bridge';
import { isPageVisible } from '../../runtime/page/page-visibility';
import { isOnline } from '../../runtime/requests/app-fetch';

export const QUERY_LENGTH = { min: 2, max: 160 };

type PlacesPlugin = {
  search(options: { query: string }): Promise<unknown>;
  confirmJourneyPlanning(): Promise<{ approved?: boolean }>;
};

const places = registerPlugin<PlacesPlugin>('AppPlaces');

/**
 * `available` is false if the device can't search for places. It is undefined until the device has responded, and the
 * search is offered during that time.
 */
export type PlaceSearch = ((query: string) => Promise<{ places: PlaceResult[] }>) & { available?: boolean };

export const searchTransportPlaces: PlaceSearch = async (text) => {
  const query = String(text ?? '').trim();
  if (query.length < QUERY_LENGTH.min || query.length > QUERY_LENGTH.max)
    throw new Error('請輸入至少兩個字的地址、地標或車站。');
  if (!isOnline()) throw new Error('請連線後再搜尋地點，或使用目前位置與離線車站資訊。');
  if (!isPageVisible()) throw new Error('請回到 App 再搜尋地點。');
  return { places: sanitizePlaces(await places.search({ query })) };
};

/** Asks the user whether the start of the trip may be sent to the server. */
export const confirmJourneyPlanning = (): Promise<{ approved?: boolean }> => places.confirmJourneyPlanning();
