import { type DeviceLoadState, NO_LOAD } from '../../runtime/native/device-load';

const DECREASE_DELAY_MS = 60_000;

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
  const getReportedLoad = () => globalThis.airportDeviceLoad ?? NO_LOAD;
  let load = getReportedLoad();
  let pendingDecrease: { timer: unknown } | undefined;

  function setLoad(next: DeviceLoadState): void {
    load = next;
    onChange();
  }

  function cancelDecrease(): void {
    if (pendingDecrease) cancel(pendingDecrease.timer as never);
    pendingDecrease = undefined;
  }

  function applyDecrease(): void {
    pendingDecrease = undefined;
    setLoad(getReportedLoad());
  }

  function onLoadReported(): void {
    const reported = getReportedLoad();
    cancelDecrease();
    const isDecrease = reported.level < load.level || (load.lowPower && !reported.lowPower);
    if (!isDecrease) {
      setLoad(reported);
      return;
    }
    // Heat (`level`) and power saving are separate: while one of them waits to decrease, the other can increase.
    setLoad({ level: Math.max(reported.level, load.level), lowPower: reported.lowPower || load.lowPower });
    pendingDecrease = { timer: schedule(applyDecrease, DECREASE_DELAY_MS) };
  }

  events.addEventListener('airport-device-load', onLoadReported);
  return {
    get load() {
      return load;
    },
    dispose(): void {
      cancelDecrease();
      events.removeEventListener('airport-device-load', onLoadReported);
    },
  };
}
