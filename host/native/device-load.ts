import { isDrawnInSoftware } from '../../app/src/runtime/page/software-drawing';
import { type Device, loadLevelOf } from './device';
import { createPluginEvents, type NativePlugin, nativeError } from './plugin';

/** Load level that is reported if the computer draws too slowly. At this level, pages only reduce the resolution. */
const OVERLOADED = 1;
/**
 * The device is overloaded if frames take longer than `frameMs` on average during `durationMs`. A gap of more than
 * `awayMs` between two frames means that the page was hidden. The measurement then starts again.
 */
const SLOW_FRAMES = { frameMs: 100, durationMs: 15_000, awayMs: 5_000 };

type DeviceLoadOptions = { page: Window; device: Device; measuresLoad: boolean };

/** Reports the device's load: the level set in the host's panel, or else the measured one. */
export function createDeviceLoad({ page, device, measuresLoad }: DeviceLoadOptions): NativePlugin {
  const events = createPluginEvents();
  const currentLoad = () => ({ level: loadLevelOf(device.state), lowPower: device.state.lowPower });
  let reportedLoad = JSON.stringify(currentLoad());
  device.subscribe(() => {
    const next = JSON.stringify(currentLoad());
    if (next === reportedLoad) return;
    reportedLoad = next;
    events.emit('change', currentLoad());
  });

  /**
   * Once reported, the overload lasts, even if frames get faster again. Otherwise the resolution would change back and
   * forth.
   */
  const reportOverload = () => device.set({ ownLoad: OVERLOADED });

  function watchFrames(): void {
    let startedAt = 0;
    let previousFrameAt = Number.NEGATIVE_INFINITY;
    let frameCount = 0;
    const restart = (now: number) => {
      startedAt = now;
      frameCount = 0;
    };
    page.requestAnimationFrame(function count(now) {
      if (now - previousFrameAt > SLOW_FRAMES.awayMs) restart(now);
      else frameCount++;
      previousFrameAt = now;
      if (now - startedAt >= SLOW_FRAMES.durationMs) {
        if ((now - startedAt) / frameCount > SLOW_FRAMES.frameMs) {
          reportOverload();
          return;
        }
        restart(now);
      }
      page.requestAnimationFrame(count);
    });
  }

  let hasStarted = !measuresLoad;
  return {
    name: 'DeviceLoad',
    events,
    methods: {
      getState: currentLoad,
      /**
       * Checks that a sample of the drawing quality is valid JSON, but does not store it: only phones collect samples.
       * The first sample shows that the 3D scene is running, so the load is measured from then on.
       */
      recordQuality({ sample }) {
        try {
          JSON.parse(String(sample));
        } catch (cause) {
          throw nativeError('A quality sample is JSON text', 'INVALID_ARGUMENT', cause);
        }
        if (hasStarted) return;
        hasStarted = true;
        if (isDrawnInSoftware(page.document)) reportOverload();
        else watchFrames();
      },
    },
  };
}
