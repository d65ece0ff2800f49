import type { Device } from '../device';
import { createPluginEvents, type NativePlugin, nativeError } from '../plugin';
import type { LocationSource } from './source';

/** Event with the compass direction, in devices that have a compass. */
const SENSOR_EVENT = 'deviceorientationabsolute';

type AppHeadingOptions = { page: Window; device: Device; source: LocationSource; now?: () => number };

/** Reports the direction in which the device points: from its compass, or the direction of the simulated track. */
export function createAppHeading({ page, device, source, now = Date.now }: AppHeadingOptions): NativePlugin {
  const events = createPluginEvents();
  let stopReports: (() => void) | undefined;

  const report = (heading: number, reliable: boolean) =>
    events.emit('heading', { heading: (heading + 360) % 360, reliable, reference: 'true', timestamp: now() });

  /** Starts the reports. Returns the function that stops them. */
  function startReports(): () => void {
    if (device.state.locationSource !== 'browser')
      return source.watch((position) => {
        if ('coords' in position && position.coords.heading !== null) report(position.coords.heading, true);
      });
    const onDeviceTurned = (event: Event) => {
      const { alpha, absolute } = event as DeviceOrientationEvent;
      if (alpha !== null) report(360 - alpha, absolute); // `alpha` increases counterclockwise
    };
    page.addEventListener(SENSOR_EVENT, onDeviceTurned);
    return () => page.removeEventListener(SENSOR_EVENT, onDeviceTurned);
  }

  return {
    name: 'AppHeading',
    events,
    methods: {
      /**
       * Does nothing here. Phones need the position to calculate true north, which browsers and simulated tracks
       * already report.
       */
      reference: () => undefined,
      setEnabled({ enabled }) {
        if (typeof enabled !== 'boolean') throw nativeError('"enabled" is true or false', 'INVALID_ARGUMENT');
        stopReports?.();
        stopReports = enabled ? startReports() : undefined;
      },
    },
  };
}
