/** Disposes a feature when the user leaves the page for good, but not if the browser keeps the page for a return. */
export function disposeOnLeave(feature: { dispose?(): void }): void {
  const onPageHide = (event: Event) => {
    if ((event as PageTransitionEvent).persisted) return;
    window.removeEventListener('pagehide', onPageHide);
    feature.dispose?.();
  };
  window.addEventListener('pagehide', onPageHide);
}
