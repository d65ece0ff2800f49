const SHOWN_MS = 4500;

/** A short message over the page. A new message replaces the previous one. */
export function createNotice() {
  const element = document.createElement('p');
  element.className = 'app-member-open-notice';
  element.setAttribute('role', 'status');
  element.popover = 'manual'; // Puts the message over open dialogs, because it also shows their errors.
  element.hidden = true;
  document.body.append(element);
  let timer: ReturnType<typeof setTimeout> | undefined;

  function setShown(shown: boolean): void {
    element.hidden = !shown;
    element.togglePopover?.(shown);
  }

  /** Puts the message over a dialog that was opened after the previous message. A popover must be reopened for that. */
  function showOnTop(): void {
    setShown(false);
    setShown(true);
  }

  return {
    show(text: string): void {
      clearTimeout(timer);
      element.textContent = text;
      showOnTop();
      timer = setTimeout(() => setShown(false), SHOWN_MS);
    },
    dispose: () => clearTimeout(timer),
  };
}
