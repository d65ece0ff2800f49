const findDialog = (page: Document) => page.getElementById('upcoming-dialog') as HTMLDialogElement | null;

export function openUpcomingDialog(page: Document): void {
  const dialog = findDialog(page);
  if (dialog && !dialog.open) dialog.showModal();
}

/** Binds the list of upcoming airports, and the buttons and cards that open it. */
export function bindUpcomingDialog(page: Document = document): { dispose(): void } | undefined {
  const dialog = findDialog(page);
  const trigger = page.getElementById('open-upcoming');
  if (!dialog || !trigger) return undefined;

  const openers = [trigger, ...page.querySelectorAll('[data-upcoming-card]')];
  const open = () => openUpcomingDialog(page);
  for (const opener of openers) opener.addEventListener('click', open);

  page.getElementById('close-upcoming')?.addEventListener('click', () => dialog.close());
  dialog.addEventListener('click', (event) => {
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
