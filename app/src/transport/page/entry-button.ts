/**
 * Returns the clicked button if it opens the transport page, and stops the event. The button on a flight's detail page
 * is left out, because the journeys module handles it and passes the flight on.
 */
export function claimTransportButtonClick(event: MouseEvent): HTMLButtonElement | null {
  const button = (event.target as Element).closest?.<HTMLButtonElement>('[data-j-action="transport"]');
  if (!button || button.disabled || button.closest('#app-flight-detail-page, .app-flight-detail-page, [inert]'))
    return null;
  event.preventDefault();
  event.stopImmediatePropagation();
  return button;
}
