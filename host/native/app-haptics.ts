import type { Device } from './device';
import type { NativePlugin } from './plugin';

/** A desktop computer cannot vibrate, so the host's panel counts the ticks. */
export const createAppHaptics = (device: Device): NativePlugin => ({
  name: 'AppHaptics',
  methods: { selectionChanged: () => device.set({ haptics: device.state.haptics + 1 }) },
});
