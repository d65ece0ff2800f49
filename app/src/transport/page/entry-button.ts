/**
 * Returns the clicked button if it opens the transport page, and hides the click from other listeners. Returns null for
 * all other clicks. Clicks on the button of a flight's detail page are left to the journeys module.
 */
export function takeOverTransportClick(event: MouseEvent): HTMLButtonElement | null {
  const button = (event.target as Element).closest?.<HTMLButtonElement>('[data-j-action="transport"]');
  if (!button || button.disabled || button.closest('[inert]')) return null;
  const isHandledByJourneys = button.closest('#app-flight-detail-page, .app-flight-detail-page') !== null;
  if (isHandledByJourneys) return null;
  event.preventDefault();
  event.stopImmediatePropagation();
  return button;
}
