/**
 * If the user has clicked a button that opens the transport page, returns the button and hides the click from other
 * listeners. Otherwise returns null. The journeys module handles the button on a flight's detail page.
 */
export function interceptTransportClick(event: MouseEvent): HTMLButtonElement | null {
  const button = (event.target as Element).closest?.<HTMLButtonElement>('[data-j-action="transport"]');
  if (!button || button.disabled || button.closest('[inert]')) return null;
  const isOnFlightDetailPage = button.closest('#app-flight-detail-page, .app-flight-detail-page') !== null;
  if (isOnFlightDetailPage) return null;
  event.preventDefault();
  event.stopImmediatePropagation();
  return button;
}
