const SHOWN_MS = 4500;

/** One line over the page that says what has just happened. A new text takes the place of the one before. */
export function createNotice() {
  const line = document.createElement('p');
  line.className = 'app-member-open-notice';
  line.setAttribute('role', 'status');
  line.popover = 'manual'; // lies over an open sheet, whose failures it tells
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
      setShown(false); // a sheet may have opened since
      setShown(true);
      timer = setTimeout(() => setShown(false), SHOWN_MS);
    },
    dispose: () => clearTimeout(timer),
  };
}
