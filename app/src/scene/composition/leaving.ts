/** Disposes a feature when the user leaves the page for good, but not if the browser keeps the page for a return. */
export function releaseOnLeave(feature: { dispose?(): void }): void {
  const release = (event: Event) => {
    if ((event as PageTransitionEvent).persisted) return;
    window.removeEventListener('pagehide', release);
    feature.dispose?.();
  };
  window.addEventListener('pagehide', release);
}
