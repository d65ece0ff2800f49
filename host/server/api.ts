import { createSoundAnswers } from '../sound/answers';
import { answerApi } from '../world/answers/answers';
import { Refusal } from '../world/answers/asked';
import type { HostClock } from './clock';
import type { HostAnswer, HostRequest } from './router';

/** Answers below /api/ come from the simulated day, at the host's time and weather. */
export function createApi(clock: HostClock) {
  const answerSound = createSoundAnswers(clock);
  return async ({ method, path, query, headers, body }: Omit<HostRequest, 'params'>): Promise<HostAnswer> => {
    try {
      const sound = await answerSound({ method, path, query, body });
      if (sound) return sound;
      const { weather, marked, unheard } = clock;
      return await answerApi({ method, path, query, headers, body, now: clock.now(), weather, marked, unheard });
    } catch (error) {
      if (error instanceof Refusal) return error.answer;
      console.error(`${method} ${path}:`, error);
      return { status: 500, json: { status: 'unavailable', error: 'the host could not answer' } };
    }
  };
}
