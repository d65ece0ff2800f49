/** Releases a feature when its page is left for good; a page that the browser keeps goes on with it. */
export function releaseOnLeave(feature: { dispose?(): void }, events: EventTarget = window): void {
  const release = (event: Event) => {
    if ((event as PageTransitionEvent).persisted) return;
    events.removeEventListener('pagehide', release);
    feature.dispose?.();
  };
  events.addEventListener('pagehide', release);
}
