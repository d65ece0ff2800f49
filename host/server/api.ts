import { createSoundHandler } from '../sound/responses';
import { Refusal } from '../world/responses/api-request';
import { handleApiRequest } from '../world/responses/responses';
import type { HostClock } from './clock';
import { type HostRequest, type HostResponse, withHostDate } from './router';

type ApiRequest = Omit<HostRequest, 'params'>;

/**
 * Creates the handler for requests below /api/. It responds with data of the simulated day. `clock` has the time, the
 * weather and the other settings of that day.
 */
export function createApiHandler(clock: HostClock) {
  const handleSound = createSoundHandler(clock);

  async function handleRequest(request: ApiRequest): Promise<HostResponse> {
    const soundResponse = await handleSound(request);
    if (soundResponse) return soundResponse;
    // the clock also keeps the other settings of the simulated day
    const { weather, labelsPositionsAsSimulated, hasNoTaichungReceivers } = clock;
    return handleApiRequest({
      ...request,
      now: clock.now(),
      weather,
      labelsPositionsAsSimulated,
      hasNoTaichungReceivers,
    });
  }

  return async (request: ApiRequest): Promise<HostResponse> => {
    const response = await handleRequest(request).catch((error: unknown) => createErrorResponse(request, error));
    return withHostDate(response, clock);
  };
}

function createErrorResponse({ method, path }: ApiRequest, error: unknown): HostResponse {
  if (error instanceof Refusal) return error.response;
  console.error(`${method} ${path}:`, error);
  return { status: 500, json: { status: 'unavailable', error: 'the host could not answer' } };
}
