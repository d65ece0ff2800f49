const waiting: (() => void)[] = [];
let channel: MessageChannel | undefined;

/**
 * Resolves in a new task, so that the page can draw and handle input before the next long piece of work. `scheduler.yield`
 * would resolve before the next frame is drawn: of forty pieces of 8 ms, only every tenth let a frame through.
 */
export function yieldToMain(): Promise<void> {
  if (typeof MessageChannel === 'undefined') return new Promise((done) => setTimeout(done, 0));
  return new Promise((done) => {
    // One channel for all calls, because discarded channels make the next garbage collection longer.
    channel ??= new MessageChannel();
    if (waiting.length === 0) channel.port1.onmessage = resolveNext;
    waiting.push(done);
    channel.port2.postMessage(null);
  });
}

function resolveNext(this: MessagePort): void {
  waiting.shift()?.();
  if (waiting.length === 0) this.onmessage = null; // Outside a browser, a listener would keep the process running.
}
