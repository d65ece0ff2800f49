// Not built yet: the live audio of an onboard camera through the native player.
import type { AppConfig } from '../../runtime/app-config';

export type PovBindingFactory = (options: { airport: string }) => unknown;

export function createNativePovBinding(_config: AppConfig): PovBindingFactory {
  return () => undefined;
}
