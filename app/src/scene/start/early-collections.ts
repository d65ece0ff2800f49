import { createForegroundInterval } from '../../runtime/page/sight';

const LOOK_MS = 5_000;
/** The browser waits 100 s before it tidies up. */
const PATIENCE_MS = 50_000;
const RESERVED_BYTES = 64 * 1024 * 1024;
const MOST_RESERVED = 6;

/**
 * After a start the browser expects much new memory, and finds no reason to collect garbage for minutes. Then it tidies up
 * thoroughly, which halts the page ten times as long as a usual collection. So that one of these comes first, room is
 * reserved until it does: never used, it takes no memory, but counts as if it did.
 */
export function keepCollectionsShort(): { dispose(): void } {
  const reserved: ArrayBuffer[] = [];
  /** Once old, it is only missed by a collection of all garbage. */
  let sign: WeakRef<object> | undefined;
  let young: object | undefined;
  let waitedMs = 0;

  return createForegroundInterval(() => {
    if (sign?.deref()) {
      young = undefined;
      waitedMs += LOOK_MS;
      if (waitedMs >= PATIENCE_MS && reserved.length < MOST_RESERVED) reserve();
      return;
    }
    reserved.length = 0;
    waitedMs = 0;
    young = {};
    sign = new WeakRef(young);
  }, LOOK_MS);

  function reserve(): void {
    try {
      reserved.push(new ArrayBuffer(RESERVED_BYTES));
    } catch {
      waitedMs = 0; // a small phone has no room for it
    }
  }
}
