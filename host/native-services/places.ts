/*
 * Answers searches for places as JSON, and refuses texts that are too short or too long.
 */
import type { HostRouter } from '../server/router';
import { createPlaceSearch } from './place-search';
import { Refusal, respondWithJson } from './refusal';

export function mount(router: HostRouter): void {
  const search = createPlaceSearch();
  router.get(
    '/__host/places',
    respondWithJson(({ query }) => {
      const words = query.get('query')?.trim() ?? '';
      // The length counts after trimming, so a missing or blank query has length 0 and is refused.
      if (words.length < 2 || words.length > 160)
        throw new Refusal('請輸入至少兩個字的地址、地標或車站。', 400, 'INVALID_REQUEST');
      return { places: search(words) };
    }),
  );
}
