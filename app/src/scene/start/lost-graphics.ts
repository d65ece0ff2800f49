import { isPageVisible, onVisibilityChange } from '../../runtime/page/page-visibility';
import { NO_GRAPHICS, showErrorPanel } from './error-panel';

const RETURNS_WITHIN_MS = 10_000;

/**
 * Phones take the graphics context from apps in the background, and restore it when the app is visible again. If it is
 * not restored in time, shows an error, because labels and panels would continue over an empty scene.
 */
export function watchForLostGraphics(canvas: HTMLCanvasElement): void {
  let isLost = false;
  let isTold = false;
  let timer: ReturnType<typeof setTimeout> | undefined;

  function wait(): void {
    clearTimeout(timer);
    if (isLost && isPageVisible()) timer = setTimeout(tell, RETURNS_WITHIN_MS);
  }

  function tell(): void {
    isTold = showErrorPanel(NO_GRAPHICS);
  }

  canvas.addEventListener('webglcontextlost', () => {
    isLost = true;
    wait();
  });
  canvas.addEventListener('webglcontextrestored', () => {
    isLost = false;
    wait();
    const panel = document.getElementById('error-panel');
    if (panel && isTold) panel.hidden = true;
    isTold = false;
  });
  onVisibilityChange(wait);
}
