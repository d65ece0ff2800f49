import { registerPlugin } from '../../runtime/native/native-bridge';
import { searchTransportPlaces } from '../../transport/planner/place-search';

type PlaceService = { available(): Promise<{ available?: unknown }> };

/** Checks whether the device can search for places, and informs the transport guide. */
export async function detectPlaceSearchSupport(
  places: PlaceService = registerPlugin<PlaceService>('AppPlaces'),
): Promise<void> {
  const answer = await places.available().catch(() => null); // rejects if the device has no such service
  const canSearchPlaces = answer?.available === true;
  searchTransportPlaces.available = canSearchPlaces;
  document.dispatchEvent(new Event('airport-place-search-availability'));
}
