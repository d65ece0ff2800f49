/** Releases a feature when its page is left for good; a page that the browser keeps goes on with it. */
export function releaseOnLeave(feature: { dispose?(): void }): void {
  const release = (event: Event) => {
    if ((event as PageTransitionEvent).persisted) return;
    window.removeEventListener('pagehide', release);
    feature.dispose?.();
  };
  window.addEventListener('pagehide', release);
}
