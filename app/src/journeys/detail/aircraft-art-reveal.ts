import { isPageVisible } from '../../runtime/page/page-visibility';

const FADE = { duration: 120 };
const SLIDE = { duration: 700, easing: 'cubic-bezier(.16,1,.3,1)' };

/** Slides the picture of a flight's aircraft in when it has loaded, once for each flight. */
export function createAircraftArtReveal() {
  let currentFlight = '';
  let shownElement: HTMLElement | null = null;
  let shownStyle = '';
  let isRevealed = false;
  let animation: Animation | undefined;
  let revealCount = 0;

  function cancel(): void {
    revealCount += 1;
    animation?.cancel();
    animation = undefined;
  }

  function reset(flight: string): void {
    cancel();
    currentFlight = flight;
    shownElement = null;
    isRevealed = false;
  }

  async function reveal(element: HTMLElement, picture: HTMLImageElement): Promise<void> {
    const countBefore = revealCount;
    // Hides the picture until it has loaded. An animation does this, because a redraw of the page would reset a style.
    animation = element.animate({ opacity: [0, 0] }, { duration: 1, fill: 'both' });
    const isDrawable = await picture.decode().then(
      () => true,
      () => false, // The picture cannot be decoded.
    );
    if (countBefore !== revealCount) return;
    cancel();
    if (!isDrawable || !element.isConnected) return;
    isRevealed = true;
    if (!isPageVisible()) return;
    const isMotionReduced = matchMedia('(prefers-reduced-motion: reduce)').matches;
    animation = isMotionReduced
      ? element.animate({ opacity: [0, 1] }, FADE)
      : element.animate({ opacity: [0, 1], transform: ['translateX(24px)', 'none'] }, SLIDE);
  }

  return {
    set(element: HTMLElement | null, flight: string): void {
      if (flight !== currentFlight) reset(flight);
      const picture = element?.querySelector('img');
      const newStyle = element ? `${element.style.cssText}|${picture?.src}` : '';
      if (element === shownElement && newStyle === shownStyle) return;
      cancel();
      shownElement = element;
      shownStyle = newStyle;
      if (element && picture && !isRevealed && typeof element.animate === 'function') void reveal(element, picture);
    },
    /** Makes the next flight slide in, even if it is the same one. */
    dispose: () => reset(''),
  };
}
