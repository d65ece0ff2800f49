import { REPLAY_VARIANTS } from '../native/location/tracks';
import type { HostRouter } from '../server/router';
import { findOfferedRoute } from '../transit/offered';
import { createReplayTrack } from '../transit/replay/replay';
import { Refusal, respondWithJson } from './refusal';

/**
 * Adds the endpoint that returns a simulated track along a planned route. Its query has the id of the route (`course`),
 * the departure in epoch milliseconds (`start`), and the mistake that the simulated traveller makes, if any
 * (`variant`).
 */
export function mount(router: HostRouter): void {
  router.get(
    '/__host/guidance-replay',
    respondWithJson(({ query }) => {
      const routeId = query.get('course') ?? '';
      const startMs = Number(query.get('start') ?? Number.NaN);
      const variant = REPLAY_VARIANTS.find(({ id }) => id === query.get('variant'));
      if (!variant || !Number.isFinite(startMs)) throw new Refusal('請求格式不正確。', 400, 'INVALID_REQUEST');
      const route = findOfferedRoute(routeId);
      if (!route) throw new Refusal('桌面主機沒有規劃過這段行程，請重新規劃。', 404);
      return createReplayTrack(route, startMs / 1000, variant.id);
    }),
  );
}
