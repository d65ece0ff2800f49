const SHOWN_MS = 4500;

/** One line over the page that says what has just happened. A new text takes the place of the one before. */
export function createNotice() {
  const line = document.createElement('p');
  line.className = 'app-member-open-notice';
  line.setAttribute('role', 'status');
  line.hidden = true;
  document.body.append(line);
  let timer: ReturnType<typeof setTimeout> | undefined;

  return {
    show(text: string): void {
      clearTimeout(timer);
      line.textContent = text;
      line.hidden = false;
      timer = setTimeout(() => {
        line.hidden = true;
      }, SHOWN_MS);
    },
    dispose: () => clearTimeout(timer),
  };
}
