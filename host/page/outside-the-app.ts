import type { AirportAppRuntime } from '../../app/src/runtime/runtime-object';

// As far as sound goes, an airport page's runtime then looks like that of a plain web page.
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
