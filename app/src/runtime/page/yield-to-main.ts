const waiting: (() => void)[] = [];
let channel: MessageChannel | undefined;

/**
 * Lets the page draw and answer touches before the next long step. What `scheduler.yield` puts off comes before the next
 * picture: of forty steps of 8 ms only every tenth let one through.
 */
export function yieldToMain(): Promise<void> {
  if (typeof MessageChannel === 'undefined') return new Promise((done) => setTimeout(done, 0));
  return new Promise((done) => {
    // One for all: each that is dropped makes the next collection of garbage longer.
    channel ??= new MessageChannel();
    if (waiting.length === 0) channel.port1.onmessage = goOn;
    waiting.push(done);
    channel.port2.postMessage(null);
  });
}

function goOn(this: MessagePort): void {
  waiting.shift()?.();
  if (waiting.length === 0) this.onmessage = null; // outside a browser, whoever listens keeps the program running
}
