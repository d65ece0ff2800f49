import { registerPlugin } from '../../runtime/native/native-bridge';
import { searchTransportPlaces } from '../../transport/planner/place-search';

type PlaceService = { available(): Promise<{ available?: unknown }> };

/** Asks once whether the device can search places, and tells the transport guide. */
export async function detectPlaceSearch(
  places: PlaceService = registerPlugin<PlaceService>('AppPlaces'),
): Promise<void> {
  const answer = await places.available().catch(() => null); // a device without the service
  searchTransportPlaces.available = answer?.available === true;
  document.dispatchEvent(new Event('airport-place-search-availability'));
}
