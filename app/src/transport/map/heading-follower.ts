import { type CompassReading, isCompassHeadingUsable, isPositionFixUsable } from '../../core/geo-frame';
import type { PositionFix } from '../../runtime/location/device-location';
import { type PluginEvents, registerPlugin } from '../../runtime/native/native-bridge';

const HEADING_MS = 2500;

export type AppHeadingPlugin = PluginEvents<{ heading: CompassReading }> & {
  /** With the position the device turns magnetic north into true north. */
  reference(position: PositionFix['coords'] & { timestamp: number }): Promise<unknown>;
  setEnabled(options: { enabled: boolean }): Promise<unknown>;
};

export type HeadingFollowerOptions = {
  isActive(): boolean;
  /** Degrees clockwise from true north; none when that is no longer known. */
  onHeading(heading: number | null): void;
  native?: AppHeadingPlugin;
  now?: () => number;
};

/** A device without a compass only has no arrow. */
const ignore = () => undefined;

/** Runs the compass only while a map is in use and has a good position. */
export function createHeadingFollower({
  isActive,
  onHeading,
  native = registerPlugin<AppHeadingPlugin>('AppHeading'),
  now = Date.now,
}: HeadingFollowerOptions) {
  let enabled = false;
  let disposed = false;
  let switches = 0;
  let lapse: ReturnType<typeof setTimeout> | undefined;

  function clear(): void {
    clearTimeout(lapse);
    onHeading(null);
  }

  function onReading(reading: CompassReading): void {
    if (!enabled || !isActive()) return;
    if (!isCompassHeadingUsable(reading, now())) {
      clear();
      return;
    }
    clearTimeout(lapse);
    lapse = setTimeout(clear, Math.max(0, reading.timestamp + HEADING_MS - now()));
    onHeading(reading.heading);
  }

  const listening = native.addListener('heading', onReading).catch(ignore);

  async function switchCompass(): Promise<void> {
    const own = ++switches;
    await listening;
    if (own === switches) await native.setEnabled({ enabled }).catch(() => own === switches && clear());
  }

  return {
    sync(fix: PositionFix | null | undefined): void {
      const wanted = !disposed && isPositionFixUsable(fix, now()) && isActive();
      if (wanted) native.reference({ ...fix!.coords, timestamp: fix!.timestamp }).catch(ignore);
      if (wanted === enabled) return;
      enabled = wanted;
      if (!enabled) clear();
      void switchCompass();
    },
    dispose(): void {
      disposed = true;
      enabled = false;
      switches += 1;
      clear();
      listening.then((handle) => handle?.remove()).catch(ignore);
      native.setEnabled({ enabled: false }).catch(ignore);
    },
  };
}
