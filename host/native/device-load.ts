import { isDrawnInSoftware } from '../../app/src/runtime/page/software-drawing';
import { type Device, loadLevelOf } from './device';
import { createPluginEvents, type NativePlugin, nativeError } from './plugin';

/**
 * The load level that the device reports if it cannot draw fast enough. Pages then reduce the resolution and nothing
 * else.
 */
const OVERLOADED = 1;
/**
 * The device is overloaded if frames take longer than `frameMs` on average for `durationMs`. After a gap of `awayMs`
 * the page was hidden, and the measurement starts again.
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

  /** An overload is final, so that the resolution does not change again and again. */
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
       * Phones collect these samples for their developers, which a desktop does not need. The first sample shows that
       * the page draws in 3D. An earlier check of the graphics card would delay the page.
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
