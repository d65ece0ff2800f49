import { isPageVisible, onVisibilityChange } from '../../runtime/page/page-visibility';
import { NO_GRAPHICS, showErrorPanel } from './error-panel';

const RETURNS_WITHIN_MS = 10_000;

/**
 * Phones take the graphics context from an app in the background, and give it back when somebody looks again. When it
 * stays away, the page says so: labels and panels would go on over an empty picture.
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
