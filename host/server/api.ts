import { createSoundHandler } from '../sound/responses';
import { Refusal } from '../world/responses/api-request';
import { handleApiRequest } from '../world/responses/responses';
import type { HostClock } from './clock';
import type { HostRequest, HostResponse } from './router';

type ApiRequest = Omit<HostRequest, 'params'>;

/**
 * Creates the handler for requests below /api/. It responds with data of the simulated day, at the time and in the
 * weather that the host's clock is set to.
 */
export function createApiHandler(clock: HostClock) {
  const handleSound = createSoundHandler(clock);

  async function handleRequest({ method, path, query, headers, body }: ApiRequest): Promise<HostResponse> {
    try {
      const sound = await handleSound({ method, path, query, body });
      if (sound) return sound;
      const { weather, marksSimulated, hasNoTaichungReports } = clock;
      return await handleApiRequest({
        method,
        path,
        query,
        headers,
        body,
        now: clock.now(),
        weather,
        marksSimulated,
        hasNoTaichungReports,
      });
    } catch (error) {
      if (error instanceof Refusal) return error.response;
      console.error(`${method} ${path}:`, error);
      return { status: 500, json: { status: 'unavailable', error: 'the host could not answer' } };
    }
  }

  return async (request: ApiRequest): Promise<HostResponse> => {
    const response = await handleRequest(request);
    return { ...response, headers: { Date: new Date(clock.now()).toUTCString(), ...response.headers } };
  };
}
