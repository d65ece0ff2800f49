import type { Device } from './device';
import type { StandIn } from './stand-in';

/** A desktop does not shake: the host's panel counts the ticks instead. */
export const createAppHaptics = (device: Device): StandIn => ({
  name: 'AppHaptics',
  methods: { selectionChanged: () => device.set({ haptics: device.state.haptics + 1 }) },
});
