import type { AirportAppRuntime } from '../../app/src/runtime/runtime-object';

// Makes the runtime of an airport page look like that of a plain web page, as far as sound is concerned.
let runtime: AirportAppRuntime | undefined;
Object.defineProperty(window, 'airportAppRuntime', {
  configurable: true,
  get: () => runtime,
  set(published: AirportAppRuntime | undefined) {
    runtime = published;
    if (!published?.bindNativePOV) return;
    delete published.bindNativePOV;
    published.liveMediaEnabled = true;
  },
});
