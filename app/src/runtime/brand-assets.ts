// Not built yet: airline artwork kept on the device.
import type { AirportAppRuntime } from './runtime-object';

export function installBrandAssets(runtime: AirportAppRuntime): void {
  runtime.brandAssetsReady = Promise.resolve();
}
