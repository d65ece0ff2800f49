import { type DeviceLoadState, NO_LOAD } from '../../runtime/native/device-load';

const RELAX_AFTER_MS = 60_000;

export type DeviceLoadMemoryOptions = {
  events: EventTarget;
  schedule: (callback: () => void, ms: number) => unknown;
  cancel: (timer: never) => void;
  onChange(): void;
};

/**
 * Provides the device's load with a delay: an increase counts at once, a decrease only after a minute without a new
 * increase.
 */
export function createDeviceLoadMemory({ events, schedule, cancel, onChange }: DeviceLoadMemoryOptions) {
  const reported = () => globalThis.airportDeviceLoad ?? NO_LOAD;
  let load = reported();
  let relaxing: { timer: unknown } | undefined;

  function take(next: DeviceLoadState): void {
    load = next;
    onChange();
  }

  function stay(): void {
    if (relaxing) cancel(relaxing.timer as never);
    relaxing = undefined;
  }

  function relax(): void {
    relaxing = undefined;
    take(reported());
  }

  function follow(): void {
    const next = reported();
    stay();
    if (next.level >= load.level && (next.lowPower || !load.lowPower)) {
      take(next);
      return;
    }
    take({ level: Math.max(next.level, load.level), lowPower: next.lowPower || load.lowPower });
    relaxing = { timer: schedule(relax, RELAX_AFTER_MS) };
  }

  events.addEventListener('airport-device-load', follow);
  return {
    get load() {
      return load;
    },
    dispose(): void {
      stay();
      events.removeEventListener('airport-device-load', follow);
    },
  };
}
