/*
 * Answers API requests in a fixed order: the sound handler may claim a request first, and whatever
 * it leaves goes to the handler of the simulated world. Failures become responses as well, and
 * each response passes through `withHostDate` at the end.
 */
import { createSoundHandler } from '../sound/responses';
import { Refusal } from '../world/responses/api-request';
import { handleApiRequest } from '../world/responses/responses';
import type { HostSimulation } from './clock';
import { type HostRequest, type HostResponse, withHostDate } from './router';

type ApiRequest = Omit<HostRequest, 'params'>;

/** Creates the handler for requests below /api/. It responds with data of the simulated day. */
export function createApiHandler(simulation: HostSimulation) {
  const handleSound = createSoundHandler(simulation);

  async function handleRequest(request: ApiRequest): Promise<HostResponse> {
    const soundResponse = await handleSound(request);
    if (soundResponse) return soundResponse;
    // These are getters, read anew for each request, so a change through `simulation.set` takes
    // effect with the next one.
    const { weather, labelsPositionsAsSimulated, hasNoTaichungReceivers } = simulation;
    return handleApiRequest({
      ...request,
      now: simulation.now(),
      weather,
      labelsPositionsAsSimulated,
      hasNoTaichungReceivers,
    });
  }

  return async (request: ApiRequest): Promise<HostResponse> => {
    // Catching before `withHostDate` gives error responses the same treatment as successful ones.
    const response = await handleRequest(request).catch((error: unknown) => createErrorResponse(request, error));
    return withHostDate(response, simulation);
  };
}

function createErrorResponse({ method, path }: ApiRequest, error: unknown): HostResponse {
  if (error instanceof Refusal) return error.response;
  console.error(`${method} ${path}:`, error);
  return { status: 500, json: { status: 'unavailable', error: 'the host could not answer' } };
}
