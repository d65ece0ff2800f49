import { isPageVisible, onVisibilityChange } from '../../runtime/page/page-visibility';
import { NO_GRAPHICS, showErrorPanel } from './error-panel';

const RESTORE_TIMEOUT_MS = 10_000;

/**
 * Shows an error if a lost graphics context is not restored in time. Otherwise, labels and panels would continue over
 * an empty scene. Phones take the context from apps in the background, and restore it when the app is visible again.
 */
export function watchForLostGraphics(canvas: HTMLCanvasElement): void {
  let isLost = false;
  let isErrorShown = false;
  let timer: ReturnType<typeof setTimeout> | undefined;

  function restartTimer(): void {
    clearTimeout(timer);
    if (isLost && isPageVisible()) timer = setTimeout(showError, RESTORE_TIMEOUT_MS);
  }

  function showError(): void {
    isErrorShown = showErrorPanel(NO_GRAPHICS);
  }

  canvas.addEventListener('webglcontextlost', () => {
    isLost = true;
    restartTimer();
  });
  canvas.addEventListener('webglcontextrestored', () => {
    isLost = false;
    restartTimer();
    const panel = document.getElementById('error-panel');
    if (panel && isErrorShown) panel.hidden = true;
    isErrorShown = false;
  });
  onVisibilityChange(restartTimer);
}
