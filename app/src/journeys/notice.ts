const SHOWN_MS = 4500;

/** A short message over the page. A new message replaces the previous one. */
export function createNotice() {
  const line = document.createElement('p');
  line.className = 'app-member-open-notice';
  line.setAttribute('role', 'status');
  line.popover = 'manual'; // Lies over open dialogs, because it also shows their errors.
  line.hidden = true;
  document.body.append(line);
  let timer: ReturnType<typeof setTimeout> | undefined;

  function setShown(shown: boolean): void {
    line.hidden = !shown;
    line.togglePopover?.(shown);
  }

  return {
    show(text: string): void {
      clearTimeout(timer);
      line.textContent = text;
      setShown(false); // Shown again, so that it lies over a dialog that was opened in the meantime.
      setShown(true);
      timer = setTimeout(() => setShown(false), SHOWN_MS);
    },
    dispose: () => clearTimeout(timer),
  };
}
