import { isDrawnInSoftware } from '../../app/src/runtime/page/software-drawing';
import { type Device, loadLevelOf } from './device';
import { createPluginEvents, nativeError, type StandIn } from './stand-in';

/** What the device reports when it can draw no faster: the picture gets fewer pixels and keeps all else. */
const OVERLOADED = 1;
/** It can't when frames take longer than this for so long. After a longer gap somebody has been away. */
const SLOW = { frameMs: 100, forMs: 15_000, awayMs: 5_000 };

type DeviceLoadOptions = { page: Window; device: Device; feelsLoad: boolean };

/** How loaded the device is: as the host's panel sets it, else as it finds out by itself. */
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

  /** Once overloaded it stays so: the picture must not change every few seconds. */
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
       * Samples help the makers of a phone app; on a desktop the browser's own tools show more. The first one tells that
       * the page draws in 3D: an earlier look at the graphics card would hold it up.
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
