import { isPageVisible } from '../../runtime/page/page-visibility';

const FADE = { duration: 120 };
const SLIDE = { duration: 700, easing: 'cubic-bezier(.16,1,.3,1)' };

/** Slides the picture of a flight's aircraft in when it has loaded, once for each flight. */
export function createAircraftArtReveal() {
  let identity = '';
  let shown: HTMLElement | null = null;
  let look = '';
  let revealed = false;
  let motion: Animation | undefined;
  let turn = 0;

  function cancel(): void {
    turn += 1;
    motion?.cancel();
    motion = undefined;
  }

  function startOver(next: string): void {
    cancel();
    identity = next;
    shown = null;
    revealed = false;
  }

  async function reveal(element: HTMLElement, picture: HTMLImageElement): Promise<void> {
    const current = turn;
    // Hides the picture until it has loaded. An animation does this, because a redraw of the page would reset a style.
    motion = element.animate({ opacity: [0, 0] }, { duration: 1, fill: 'both' });
    const isDrawable = await picture.decode().then(
      () => true,
      () => false, // The picture cannot be decoded.
    );
    if (current !== turn) return;
    cancel();
    if (!isDrawable || !element.isConnected) return;
    revealed = true;
    if (!isPageVisible()) return;
    const isCalm = matchMedia('(prefers-reduced-motion: reduce)').matches;
    motion = isCalm
      ? element.animate({ opacity: [0, 1] }, FADE)
      : element.animate({ opacity: [0, 1], transform: ['translateX(24px)', 'none'] }, SLIDE);
  }

  return {
    set(element: HTMLElement | null, flight: string): void {
      if (flight !== identity) startOver(flight);
      const picture = element?.querySelector('img');
      const next = element ? `${element.style.cssText}|${picture?.src}` : '';
      if (element === shown && next === look) return;
      cancel();
      shown = element;
      look = next;
      if (element && picture && !revealed && typeof element.animate === 'function') void reveal(element, picture);
    },
    /** Makes the next flight slide in, even if it is the same one. */
    dispose: () => startOver(''),
  };
}
