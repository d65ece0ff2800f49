import { createForegroundInterval } from '../../runtime/page/sight';

/** The browser waits 100 s before it tidies up: room must come after 60 at the latest. */
const LOOK_MS = 30_000;
/** The browser collects garbage with more than 64 MB of new memory outside its lists. */
const RESERVED_BYTES = 80 * 1024 * 1024;

/**
 * After a start the browser expects much new memory, and finds no reason to collect garbage for minutes. Then it tidies up
 * thoroughly, which halts the page ten times as long as a usual collection. So that one of these comes first, room is
 * reserved: never used, it takes no memory, but counts as if it did.
 */
export function keepCollectionsShort(): { dispose(): void } {
  /** Held from one look to the next, it outlives the small collections. Then only one of all garbage misses it. */
  let sign: object | undefined;
  let old: WeakRef<object> | undefined;
  const reserved: ArrayBuffer[] = [];

  return createForegroundInterval(() => {
    reserved.length = 0;
    if (old?.deref()) reserve();
    old = sign && new WeakRef(sign);
    sign = {};
  }, LOOK_MS);

  function reserve(): void {
    try {
      reserved.push(new ArrayBuffer(RESERVED_BYTES));
    } catch {
      // A small phone has no room for it.
    }
  }
}
