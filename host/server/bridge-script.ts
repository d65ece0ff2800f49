import { resolve } from 'node:path';
import { bundleClassicScript } from '../../tools/pages/classic-scripts';
import type { HostSimulation } from './clock';

const BRIDGE = resolve(import.meta.dirname, '../native/bridge.ts');
const SHIFTED_CLOCK = resolve(import.meta.dirname, '../page/shifted-clock.ts');
const OUTSIDE_THE_APP = resolve(import.meta.dirname, '../page/outside-the-app.ts');

export const BRIDGE_TAG = '<script src="/__host/bridge.js"></script>';

/** `view` is the camera view with which an airport scene starts. `panel` is true if the host's panel is shown. */
type PageSettings = { view?: string | undefined; panel: boolean };

/**
 * Creates the script that runs first in every page. It contains the host's settings, its clock and the native bridge.
 */
export function createBridgeScript({
  simulation,
  page,
  rebuildsScripts,
}: {
  simulation: HostSimulation;
  page: PageSettings;
  rebuildsScripts: boolean;
}) {
  const storedBundles = new Map<string, Promise<string>>();

  function bundle(entry: string, name: string): Promise<string> {
    const storedBundle = storedBundles.get(entry);
    // during development, the scripts are built again for each page, so that changes take effect
    if (storedBundle && !rebuildsScripts) return storedBundle;
    const newBundle = bundleClassicScript(entry, name);
    storedBundles.set(entry, newBundle);
    newBundle.catch(() => storedBundles.delete(entry)); // the next page tries again
    return newBundle;
  }

  return async (): Promise<string> => {
    const { hour, date, speed } = simulation.settings;
    const isClockShifted = [hour, date, speed].some((setting) => setting !== undefined);
    const settings = {
      __hostView: page.view,
      __hostPanel: page.panel,
      __hostClock: isClockShifted ? simulation.start : undefined,
    };
    const scripts = await Promise.all([
      isClockShifted ? bundle(SHIFTED_CLOCK, 'hostShiftedClock') : '',
      simulation.sound === 'web' ? bundle(OUTSIDE_THE_APP, 'hostOutsideTheApp') : '',
      bundle(BRIDGE, 'hostBridge'),
    ]);
    return [`Object.assign(window, ${JSON.stringify(settings)});`, ...scripts].join('\n');
  };
}
