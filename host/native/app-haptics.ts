import type { Device } from './device';
import type { StandIn } from './stand-in';

/** A desktop computer cannot vibrate, so the host's panel counts the ticks. */
export const createAppHaptics = (device: Device): StandIn => ({
  name: 'AppHaptics',
  methods: { selectionChanged: () => device.set({ haptics: device.state.haptics + 1 }) },
});
