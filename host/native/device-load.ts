import { isDrawnInSoftware } from '../../app/src/runtime/page/software-drawing';
import { type Device, loadLevelOf } from './device';
import { createPluginEvents, type NativePlugin, nativeError } from './plugin';

/** Load level that is reported if the computer draws too slowly. At this level, pages only reduce the resolution. */
const OVERLOADED = 1;
/** The device is overloaded if its frames take longer than this on average during a measurement. */
const MAX_FRAME_MS = 100;
const MEASUREMENT_MS = 15_000;
/** A longer gap between two frames means that the page was hidden. The measurement then starts again. */
const MAX_FRAME_GAP_MS = 5000;

type DeviceLoadOptions = { page: Window; device: Device; measuresLoad: boolean };

/** Reports the device's load: the level set in the host's panel, or else the measured one. */
export function createDeviceLoad({ page, device, measuresLoad }: DeviceLoadOptions): NativePlugin {
  const events = createPluginEvents();
  const currentLoad = () => ({ level: loadLevelOf(device.state), lowPower: device.state.lowPower });
  let reportedLoad = currentLoad();
  device.subscribe(() => {
    const load = currentLoad();
    if (load.level === reportedLoad.level && load.lowPower === reportedLoad.lowPower) return;
    reportedLoad = load;
    events.emit('change', load);
  });

  /**
   * Once reported, the overload lasts, even if frames get faster again. Otherwise the resolution would change back and
   * forth.
   */
  const reportOverload = () => device.set({ ownLoad: OVERLOADED });

  /** Measures the page's frames again and again, until the device is overloaded. */
  function watchFrames(): void {
    let measuredSince = 0;
    let frameCount = 0;
    let previousFrameAt = Number.NEGATIVE_INFINITY;

    function startMeasurement(now: number): void {
      measuredSince = now;
      frameCount = 0;
    }

    function onFrame(now: number): void {
      const wasPageHidden = now - previousFrameAt > MAX_FRAME_GAP_MS;
      previousFrameAt = now;
      if (wasPageHidden) startMeasurement(now);
      else frameCount += 1;

      const measuredMs = now - measuredSince;
      const isComplete = measuredMs >= MEASUREMENT_MS;
      const averageFrameMs = measuredMs / frameCount;
      if (isComplete && averageFrameMs > MAX_FRAME_MS) {
        reportOverload();
        return; // the overload lasts, so there is nothing left to measure
      }
      if (isComplete) startMeasurement(now);
      page.requestAnimationFrame(onFrame);
    }
    page.requestAnimationFrame(onFrame);
  }

  /** Whether the measurement has yet to start. */
  let awaitsFirstSample = measuresLoad;
  return {
    name: 'DeviceLoad',
    events,
    methods: {
      getState: currentLoad,
      /**
       * Receives a measurement of the 3D scene's rendering quality. Phones store it, but the host only checks that it
       * is valid JSON. The first one shows that the scene is running, so the device's load is measured from then on.
       */
      recordQuality({ sample }) {
        try {
          JSON.parse(String(sample));
        } catch (cause) {
          throw nativeError('A quality sample is JSON text', 'INVALID_ARGUMENT', cause);
        }
        if (!awaitsFirstSample) return;
        awaitsFirstSample = false;
        if (isDrawnInSoftware(page.document)) reportOverload();
        else watchFrames();
      },
    },
  };
}
