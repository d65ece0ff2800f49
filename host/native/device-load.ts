import { isDrawnInSoftware } from '../../app/src/runtime/page/software-drawing';
import { type Device, loadLevelOf } from './device';
import { createPluginEvents, nativeError, type StandIn } from './stand-in';

/**
 * The load level that the device reports if it cannot draw fast enough. Pages then reduce the resolution and nothing
 * else.
 */
const OVERLOADED = 1;
/**
 * The device is overloaded if frames take longer than `frameMs` on average for `forMs`. After a gap of `awayMs` the
 * page was hidden, and the measurement starts again.
 */
const SLOW = { frameMs: 100, forMs: 15_000, awayMs: 5_000 };

type DeviceLoadOptions = { page: Window; device: Device; feelsLoad: boolean };

/** Reports the device's load: the level set in the host's panel, or else the measured one. */
export function createDeviceLoad({ page, device, feelsLoad }: DeviceLoadOptions): StandIn {
  const events = createPluginEvents();
  const load = () => ({ level: loadLevelOf(device.state), lowPower: device.state.lowPower });
  let last = JSON.stringify(load());
  device.subscribe(() => {
    const next = JSON.stringify(load());
    if (next === last) return;
    last = next;
    events.emit('change', load());
  });

  /** An overload is final, so that the resolution does not change again and again. */
  const tellOverload = () => device.set({ ownLoad: OVERLOADED });

  function watchFrames(): void {
    let since = 0;
    let before = Number.NEGATIVE_INFINITY;
    let frames = 0;
    const restart = (now: number) => {
      since = now;
      frames = 0;
    };
    page.requestAnimationFrame(function count(now) {
      if (now - before > SLOW.awayMs) restart(now);
      else frames++;
      before = now;
      if (now - since >= SLOW.forMs) {
        if ((now - since) / frames > SLOW.frameMs) {
          tellOverload();
          return;
        }
        restart(now);
      }
      page.requestAnimationFrame(count);
    });
  }

  let isFelt = !feelsLoad;
  return {
    name: 'DeviceLoad',
    events,
    methods: {
      getState: load,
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
        if (isFelt) return;
        isFelt = true;
        if (isDrawnInSoftware(page.document)) tellOverload();
        else watchFrames();
      },
    },
  };
}
