import { REPLAY_VARIANTS } from '../native/location/tracks';
import type { HostRouter } from '../server/router';
import { findOffer } from '../transit/offered';
import { createReplayTrack } from '../transit/replay/replay';
import { answering, Refusal } from './refusal';

/** The track along a way that the host has offered, for somebody who sets out at `start` (epoch ms). */
export function mount(router: HostRouter): void {
  router.get(
    '/__host/guidance-replay',
    answering(({ query }) => {
      const [course, start] = [query.get('course') ?? '', Number(query.get('start') ?? Number.NaN)];
      const variant = REPLAY_VARIANTS.find(({ id }) => id === query.get('variant'));
      if (!variant || !Number.isFinite(start)) throw new Refusal(400, '請求格式不正確。', 'INVALID_REQUEST');
      // A rail guidance puts its airport before the itinerary's id.
      const offer = findOffer(course) ?? findOffer(course.slice(course.indexOf(':') + 1));
      if (!offer) throw new Refusal(404, '桌面主機沒有規劃過這段行程，請重新規劃。');
      return createReplayTrack(offer, start / 1000, variant.id);
    }),
  );
}
