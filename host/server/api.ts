import { answerApi } from '../world/answers/answers';
import type { HostClock } from './clock';
import type { HostAnswer, HostRequest } from './router';

/** Answers below /api/ come from the simulated day, at the host's time and weather. */
export function createApi(clock: HostClock) {
  return async ({ method, path, query, headers, body }: Omit<HostRequest, 'params'>): Promise<HostAnswer> => {
    try {
      const { weather, marked, unheard } = clock;
      return await answerApi({ method, path, query, headers, body, now: clock.now(), weather, marked, unheard });
    } catch (error) {
      console.error(`${method} ${path}:`, error);
      return { status: 500, json: { status: 'unavailable', error: 'the host could not answer' } };
    }
  };
}
