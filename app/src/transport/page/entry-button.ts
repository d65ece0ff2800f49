/**
 * Returns the clicked button if it opens the transport page, otherwise null. Other listeners don't receive the click
 * then. The journeys module handles the button on a flight's detail page, so null is returned for that one.
 */
export function claimTransportButtonClick(event: MouseEvent): HTMLButtonElement | null {
  const button = (event.target as Element).closest?.<HTMLButtonElement>('[data-j-action="transport"]');
  if (!button || button.disabled || button.closest('#app-flight-detail-page, .app-flight-detail-page, [inert]'))
    return null;
  event.preventDefault();
  event.stopImmediatePropagation();
  return button;
}
