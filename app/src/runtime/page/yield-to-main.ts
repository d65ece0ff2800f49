/**
 * Lets the page draw and answer touches before the next long step. What `scheduler.yield` puts off comes before the next
 * picture: of forty steps of 8 ms only every tenth let one through.
 */
export function yieldToMain(): Promise<void> {
  if (typeof MessageChannel === 'undefined') return new Promise((done) => setTimeout(done, 0));
  return new Promise((done) => {
    const { port1, port2 } = new MessageChannel();
    port1.onmessage = () => {
      port1.close();
      done();
    };
    port2.postMessage(null);
  });
}
