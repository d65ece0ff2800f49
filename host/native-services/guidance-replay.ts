import { REPLAY_VARIANTS } from '../native/location/tracks';
import type { HostRouter } from '../server/router';
import { findOffer } from '../transit/offered';
import { createReplayTrack } from '../transit/replay/replay';
import { Refusal, respondWithJson } from './refusal';

/** Mounts the tracks along planned routes. `start` is the time of the departure in epoch milliseconds. */
export function mount(router: HostRouter): void {
  router.get(
    '/__host/guidance-replay',
    respondWithJson(({ query }) => {
      const [offerId, start] = [query.get('course') ?? '', Number(query.get('start') ?? Number.NaN)];
      const variant = REPLAY_VARIANTS.find(({ id }) => id === query.get('variant'));
      if (!variant || !Number.isFinite(start)) throw new Refusal(400, '請求格式不正確。', 'INVALID_REQUEST');
      // The guidance for rail rides puts the airport before the id of the itinerary.
      const offer = findOffer(offerId) ?? findOffer(offerId.slice(offerId.indexOf(':') + 1));
      if (!offer) throw new Refusal(404, '桌面主機沒有規劃過這段行程，請重新規劃。');
      return createReplayTrack(offer, start / 1000, variant.id);
    }),
  );
}
