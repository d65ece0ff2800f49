import type { Device } from '../device';
import { createPluginEvents, type NativePlugin, nativeError } from '../plugin';
import type { LocationSource } from './source';

/** Event with the compass direction, in devices that have a compass. */
const SENSOR_EVENT = 'deviceorientationabsolute';

type AppHeadingOptions = { page: Window; device: Device; source: LocationSource; now?: () => number };

/** Reports the direction in which the device points: from its compass, or the direction of the simulated track. */
export function createAppHeading({ page, device, source, now = Date.now }: AppHeadingOptions): NativePlugin {
  const events = createPluginEvents();
  let stopHeadingReports: (() => void) | undefined;

  const reportHeading = ({ heading, reliable }: { heading: number; reliable: boolean }) =>
    events.emit('heading', { heading: (heading + 360) % 360, reliable, reference: 'true', timestamp: now() });

  /** Starts to report the heading. Returns the function that stops the reports. */
  function startHeadingReports(): () => void {
    if (device.state.locationSource !== 'browser')
      return source.watch((position) => {
        const heading = 'coords' in position ? position.coords.heading : null;
        if (heading !== null) reportHeading({ heading, reliable: true });
      });
    const onDeviceTurned = (event: Event) => {
      const { alpha, absolute } = event as DeviceOrientationEvent;
      // `alpha` increases counterclockwise
      if (alpha !== null) reportHeading({ heading: 360 - alpha, reliable: absolute });
    };
    page.addEventListener(SENSOR_EVENT, onDeviceTurned);
    return () => page.removeEventListener(SENSOR_EVENT, onDeviceTurned);
  }

  return {
    name: 'AppHeading',
    events,
    methods: {
      /**
       * On phones, the page passes its position to this method, because the compass needs it to calculate true north.
       * Does nothing here: browsers and simulated tracks already report directions from true north.
       */
      reference: () => undefined,
      setEnabled({ enabled }) {
        if (typeof enabled !== 'boolean') throw nativeError('"enabled" is true or false', 'INVALID_ARGUMENT');
        stopHeadingReports?.();
        stopHeadingReports = enabled ? startHeadingReports() : undefined;
      },
    },
  };
}
