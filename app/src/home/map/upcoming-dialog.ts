/**
 * Opens and closes the modal list of upcoming airports. The dialog is looked up by id on each
 * opening, so the map's tap handler can open it without a binding, and nothing happens if the page
 * has no such dialog. The binding needs both the dialog and its trigger, and otherwise returns
 * undefined.
 */
const findUpcomingAirportsDialog = (document: Document) =>
  document.getElementById('upcoming-dialog') as HTMLDialogElement | null;

export function openUpcomingAirportsDialog(document: Document): void {
  const dialog = findUpcomingAirportsDialog(document);
  if (dialog && !dialog.open) dialog.showModal();
}

/** Binds the list of upcoming airports, and the buttons and cards that open it. */
export function bindUpcomingDialog(document: Document = globalThis.document): { dispose(): void } | undefined {
  const dialog = findUpcomingAirportsDialog(document);
  const trigger = document.getElementById('open-upcoming');
  if (!dialog || !trigger) return undefined;

  const openers = [trigger, ...document.querySelectorAll('[data-upcoming-card]')];
  const open = () => openUpcomingAirportsDialog(document);
  for (const opener of openers) opener.addEventListener('click', open);

  document.getElementById('close-upcoming')?.addEventListener('click', () => dialog.close());
  dialog.addEventListener('click', (event) => {
    // Clicks on the dialog's own padding also have the dialog as target, so the coordinates must
    // tell those from the backdrop.
    if (event.target !== dialog) return;
    const { left, right, top, bottom } = dialog.getBoundingClientRect();
    const isInside = event.clientX >= left && event.clientX <= right && event.clientY >= top && event.clientY <= bottom;
    if (!isInside) dialog.close(); // a click on the backdrop
  });

  return {
    dispose() {
      for (const opener of openers) opener.removeEventListener('click', open);
    },
  };
}
