/**
 * The pressed button that opens the transport page, whose click then goes no further. The detail page's own button hands
 * its flight over, so that one is left to the trips.
 */
export function takeEntryClick(event: MouseEvent): HTMLButtonElement | null {
  const button = (event.target as Element).closest?.<HTMLButtonElement>('[data-j-action="transport"]');
  if (!button || button.disabled || button.closest('#app-flight-detail-page, .app-flight-detail-page, [inert]'))
    return null;
  event.preventDefault();
  event.stopImmediatePropagation();
  return button;
}
