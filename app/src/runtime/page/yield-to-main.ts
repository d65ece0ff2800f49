const pendingResolvers: (() => void)[] = [];
let channel: MessageChannel | undefined;

/**
 * Resolves in a new task, so that the page can draw and handle input before the next long piece of work.
 * `scheduler.yield` would resolve before the next frame is drawn: in a test with forty pieces of 8 ms, the page drew
 * only after every tenth.
 */
export function yieldToMain(): Promise<void> {
  if (typeof MessageChannel === 'undefined') return new Promise((done) => setTimeout(done, 0));
  return new Promise((done) => {
    // One channel for all calls, because discarded channels make the next garbage collection longer.
    channel ??= new MessageChannel();
    if (pendingResolvers.length === 0) channel.port1.onmessage = resumeNextCaller;
    pendingResolvers.push(done);
    channel.port2.postMessage(null);
  });
}

function resumeNextCaller(this: MessagePort): void {
  pendingResolvers.shift()?.();
  // Outside a browser, a listener would keep the process running.
  if (pendingResolvers.length === 0) this.onmessage = null;
}
