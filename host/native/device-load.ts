import type { Device } from './device';
import { createPluginEvents, nativeError, type StandIn } from './stand-in';

/** How loaded the device is, as the host's panel sets it. */
export function createDeviceLoad(device: Device): StandIn {
  const events = createPluginEvents();
  const load = () => ({ level: device.state.loadLevel, lowPower: device.state.lowPower });
  let last = JSON.stringify(load());
  device.subscribe(() => {
    const next = JSON.stringify(load());
    if (next === last) return;
    last = next;
    events.emit('change', load());
  });
  return {
    name: 'DeviceLoad',
    events,
    methods: {
      getState: load,
      /** Samples help the makers of a phone app; on a desktop the browser's own tools show more. */
      recordQuality({ sample }) {
        try {
          JSON.parse(String(sample));
        } catch (cause) {
          throw nativeError('A quality sample is JSON text', 'INVALID_ARGUMENT', cause);
        }
      },
    },
  };
}
