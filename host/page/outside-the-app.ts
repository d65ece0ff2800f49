// Lets an airport page play its sound as in a plain web browser: removes the native player from the page's runtime
// object.

import type { AirportAppRuntime } from '../../app/src/runtime/runtime-object';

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
