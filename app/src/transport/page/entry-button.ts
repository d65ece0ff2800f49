/**
 * Returns the clicked button if it opens the transport page, and hides the click from other listeners. Returns null for
 * all other clicks. The button on a flight's detail page does not count, because the journeys module handles it.
 */
export function claimTransportButtonClick(event: MouseEvent): HTMLButtonElement | null {
  const button = (event.target as Element).closest?.<HTMLButtonElement>('[data-j-action="transport"]');
  if (!button || button.disabled || button.closest('#app-flight-detail-page, .app-flight-detail-page, [inert]'))
    return null;
  event.preventDefault();
  event.stopImmediatePropagation();
  return button;
}
