import type { Device } from '../device';
import { createPluginEvents, nativeError, type StandIn } from '../stand-in';
import type { LocationSource } from './source';

/** Turns the compass of a device that has one into degrees clockwise from north. */
const SENSOR_EVENT = 'deviceorientationabsolute';

type AppHeadingOptions = { page: Window; device: Device; source: LocationSource; now?: () => number };

/** Where the device points: its compass, or the direction of the track that is being played. */
export function createAppHeading({ page, device, source, now = Date.now }: AppHeadingOptions): StandIn {
  const events = createPluginEvents();
  let stop: (() => void) | undefined;

  const report = (heading: number, reliable: boolean) =>
    events.emit('heading', { heading: (heading + 360) % 360, reliable, reference: 'true', timestamp: now() });

  function start(): () => void {
    if (device.state.locationSource !== 'browser')
      return source.watch((position) => {
        if ('coords' in position && position.coords.heading !== null) report(position.coords.heading, true);
      });
    const onTurn = (event: Event) => {
      const { alpha, absolute } = event as DeviceOrientationEvent;
      if (alpha !== null) report(360 - alpha, absolute);
    };
    page.addEventListener(SENSOR_EVENT, onTurn);
    return () => page.removeEventListener(SENSOR_EVENT, onTurn);
  }

  return {
    name: 'AppHeading',
    events,
    methods: {
      /** A phone corrects magnetic north with the position; browsers and tracks already give true north. */
      reference: () => undefined,
      setEnabled({ enabled }) {
        if (typeof enabled !== 'boolean') throw nativeError('"enabled" is true or false', 'INVALID_ARGUMENT');
        stop?.();
        stop = enabled ? start() : undefined;
      },
    },
  };
}
