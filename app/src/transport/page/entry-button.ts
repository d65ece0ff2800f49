/**
 * If the click is on a button that opens the transport page, returns the button and hides the click from other
 * listeners. Otherwise returns null, also for the button on a flight's detail page, which the journeys module handles.
 */
export function claimTransportButtonClick(event: MouseEvent): HTMLButtonElement | null {
  const button = (event.target as Element).closest?.<HTMLButtonElement>('[data-j-action="transport"]');
  if (!button || button.disabled || button.closest('#app-flight-detail-page, .app-flight-detail-page, [inert]'))
    return null;
  event.preventDefault();
  event.stopImmediatePropagation();
  return button;
}
