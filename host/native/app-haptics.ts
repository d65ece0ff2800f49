import type { Device } from './device';
import type { NativePlugin } from './plugin';

/**
 * Replaces the phone's vibration. A desktop computer cannot vibrate, so the panel beside the simulated phone shows the
 * number of vibrations instead.
 */
export const createAppHaptics = (device: Device): NativePlugin => ({
  name: 'AppHaptics',
  methods: { selectionChanged: () => device.set({ haptics: device.state.haptics + 1 }) },
});
