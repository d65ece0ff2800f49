import { createForegroundInterval } from '../../runtime/page/sight';

/** Room comes 50 s after the last collection at the latest: the browser waits 100 before it tidies up. */
const LOOK_MS = 25_000;
/** With more than 64 MB of new memory outside its lists the browser collects garbage, right after a start only with some 200. */
const RESERVED_BYTES = 240 * 1024 * 1024;

/**
 * After a start the browser expects much new memory, and finds no reason to collect garbage for minutes. Then it tidies up
 * thoroughly, which halts the page ten times as long as a usual collection. So that one of these comes first, room is
 * reserved: never used, it takes no memory, but counts as if it did.
 */
export function keepCollectionsShort(): { dispose(): void } {
  /** Held from one look to the next, it outlives the small collections. Then only one of all garbage misses it. */
  let sign = {};
  let old: WeakRef<object> | undefined;
  const reserved: ArrayBuffer[] = [];

  return createForegroundInterval(() => {
    if (!old?.deref()) reserved.length = 0;
    else if (reserved.length === 0) reserve();
    old = new WeakRef(sign);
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
