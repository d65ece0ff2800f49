import { type HeadingReading, isCompassHeadingUsable, isPositionFixUsable } from '../../core/geo-frame';
import type { PositionFix } from '../../runtime/location/device-location';
import { type PluginEvents, registerPlugin } from '../../runtime/native/native-bridge';

const MAX_READING_AGE_MS = 2500;

export type AppHeadingPlugin = PluginEvents<{ heading: HeadingReading }> & {
  /** Tells the device its position, with which the device calculates true north from magnetic north. */
  reference(position: PositionFix['coords'] & { timestamp: number }): Promise<unknown>;
  setEnabled(options: { enabled: boolean }): Promise<unknown>;
};

export type HeadingFollowerOptions = {
  isActive(): boolean;
  /** Called with the compass heading in degrees clockwise from true north. Null if the heading is unknown. */
  onHeading(heading: number | null): void;
  native?: AppHeadingPlugin;
  now?: () => number;
};

/** Without a compass, the map just shows no direction, so errors are ignored. */
const ignoreError = () => undefined;

/** Switches the compass on while a map is shown and the user's position is known. */
export function createHeadingFollower({
  isActive,
  onHeading,
  native: compass = registerPlugin<AppHeadingPlugin>('AppHeading'),
  now = Date.now,
}: HeadingFollowerOptions) {
  let enabled = false;
  let disposed = false;
  let latestRequest = 0; // number of the latest request to switch the compass on or off; earlier ones are outdated
  let expiryTimer: ReturnType<typeof setTimeout> | undefined;

  function clearHeading(): void {
    clearTimeout(expiryTimer);
    onHeading(null);
  }

  function onReading(reading: HeadingReading): void {
    if (!enabled || !isActive()) return;
    if (!isCompassHeadingUsable(reading, now())) {
      clearHeading();
      return;
    }
    clearTimeout(expiryTimer);
    expiryTimer = setTimeout(clearHeading, Math.max(0, reading.timestamp + MAX_READING_AGE_MS - now()));
    onHeading(reading.heading);
  }

  const listenerAdded = compass.addListener('heading', onReading).catch(ignoreError);

  async function setCompassEnabled(isCompassNeeded: boolean): Promise<void> {
    const thisRequest = ++latestRequest;
    const isOutdated = () => thisRequest !== latestRequest;
    await listenerAdded;
    if (isOutdated()) return;
    try {
      await compass.setEnabled({ enabled: isCompassNeeded });
    } catch {
      if (!isOutdated()) clearHeading();
    }
  }

  return {
    /**
     * Call this when the user's position or the visibility of the map changes. `fix` is the position, or null if it is
     * unknown.
     */
    sync(fix: PositionFix | null | undefined): void {
      const isCompassNeeded = !disposed && isPositionFixUsable(fix, now()) && isActive();
      if (fix && isCompassNeeded) compass.reference({ ...fix.coords, timestamp: fix.timestamp }).catch(ignoreError);
      if (isCompassNeeded === enabled) return;
      enabled = isCompassNeeded;
      if (!enabled) clearHeading();
      void setCompassEnabled(enabled);
    },
    dispose(): void {
      disposed = true;
      enabled = false;
      latestRequest += 1;
      clearHeading();
      listenerAdded.then((handle) => handle?.remove()).catch(ignoreError);
      compass.setEnabled({ enabled: false }).catch(ignoreError);
    },
  };
}
