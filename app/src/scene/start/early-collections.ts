import { createForegroundInterval } from '../../runtime/page/page-visibility';

/** Room comes 40 s after the last collection at the latest, and more of it each 20: the browser waits 100 before it tidies up. */
const LOOK_MS = 20_000;
/** How much new memory the browser takes before it collects garbage changes from 60 to 400 MB, with what it has seen so far. */
const RESERVED_BYTES = 240 * 1024 * 1024;
/** Should a browser never tell that it has collected, it has room left for the page. */
const MAX_RESERVED = 3;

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
    else if (reserved.length < MAX_RESERVED) setTimeout(reserve); // the browser keeps the old sign until this task ends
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
