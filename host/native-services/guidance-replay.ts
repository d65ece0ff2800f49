import { REPLAY_VARIANTS } from '../native/location/tracks';
import type { HostRouter } from '../server/router';
import { findOffer } from '../transit/offered';
import { createReplayTrack } from '../transit/replay/replay';
import { Refusal, respondWithJson } from './refusal';

/**
 * Adds the endpoint that returns a simulated track along a planned route. Its query parameter `start` is the departure
 * in epoch milliseconds.
 */
export function mount(router: HostRouter): void {
  router.get(
    '/__host/guidance-replay',
    respondWithJson(({ query }) => {
      const [offerId, start] = [query.get('course') ?? '', Number(query.get('start') ?? Number.NaN)];
      const variant = REPLAY_VARIANTS.find(({ id }) => id === query.get('variant'));
      if (!variant || !Number.isFinite(start)) throw new Refusal(400, '請求格式不正確。', 'INVALID_REQUEST');
      // For rail rides, the id may begin with the airport and a colon. The stored offers do not have this prefix.
      const offer = findOffer(offerId) ?? findOffer(offerId.slice(offerId.indexOf(':') + 1));
      if (!offer) throw new Refusal(404, '桌面主機沒有規劃過這段行程，請重新規劃。');
      return createReplayTrack(offer, start / 1000, variant.id);
    }),
  );
}
