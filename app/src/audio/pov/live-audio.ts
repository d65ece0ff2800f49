// Not built yet: the live sound of onboard cameras. There is none.
import type { AirportCode } from '../../core/capabilities';

export function createPovLiveAudio(_options: { airport: AirportCode }): unknown {
  return undefined;
}
