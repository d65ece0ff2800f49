const SHOWN_MS = 2600;
let hideTimer: ReturnType<typeof setTimeout> | undefined;

/** Shows a short notice over the page. A new notice replaces the previous one. */
export function showToast(text: string): void {
  const toast = document.getElementById('toast');
  if (!toast) return;
  toast.textContent = text;
  toast.classList.add('show');
  clearTimeout(hideTimer);
  hideTimer = setTimeout(() => toast.classList.remove('show'), SHOWN_MS);
}
