import { isPageVisible } from '../../runtime/page/page-visibility';

const FADE = { duration: 120 };
const SLIDE = { duration: 700, easing: 'cubic-bezier(.16,1,.3,1)' };

/**
 * Hides an element until the returned animation is cancelled. An animation does this, because a redraw of the page
 * would reset a style.
 */
const hide = (element: HTMLElement): Animation => element.animate({ opacity: [0, 0] }, { duration: 1, fill: 'both' });

function slideIn(element: HTMLElement): Animation {
  const isMotionReduced = matchMedia('(prefers-reduced-motion: reduce)').matches;
  return isMotionReduced
    ? element.animate({ opacity: [0, 1] }, FADE)
    : element.animate({ opacity: [0, 1], transform: ['translateX(24px)', 'none'] }, SLIDE);
}

/** Resolves when a picture has loaded. Returns false if it cannot be decoded. */
const waitUntilDecoded = (picture: HTMLImageElement): Promise<boolean> =>
  picture.decode().then(
    () => true,
    () => false,
  );

/** Slides the picture of a flight's aircraft in when it has loaded, once for each flight. */
export function createAircraftArtReveal() {
  let currentFlightKey = '';
  let pictureElement: HTMLElement | null = null;
  let pictureStyle = '';
  /** Whether the picture of the current flight has already been revealed. */
  let isPictureRevealed = false;
  /** The animation that hides the picture or slides it in. */
  let animation: Animation | undefined;

  /** If the animation has hidden the picture, this also shows it again. */
  function cancelAnimation(): void {
    animation?.cancel();
    animation = undefined;
  }

  function resetForFlight(flightKey: string): void {
    cancelAnimation();
    currentFlightKey = flightKey;
    pictureElement = null;
    isPictureRevealed = false;
  }

  async function reveal(element: HTMLElement, picture: HTMLImageElement): Promise<void> {
    const hiding = hide(element);
    animation = hiding;
    const isDrawable = await waitUntilDecoded(picture);
    const wasCancelled = animation !== hiding; // Because the picture or the flight has changed.
    if (wasCancelled) return;
    cancelAnimation();
    if (!isDrawable || !element.isConnected) return;
    isPictureRevealed = true;
    if (isPageVisible()) animation = slideIn(element);
  }

  return {
    revealOnce(element: HTMLElement | null, flightKey: string): void {
      if (flightKey !== currentFlightKey) resetForFlight(flightKey);
      const picture = element?.querySelector('img');
      const newStyle = element ? `${element.style.cssText}|${picture?.src}` : '';
      if (element === pictureElement && newStyle === pictureStyle) return;
      cancelAnimation();
      pictureElement = element;
      pictureStyle = newStyle;
      const canAnimate = typeof element?.animate === 'function';
      if (element && picture && canAnimate && !isPictureRevealed) void reveal(element, picture);
    },
    /** Forgets the flight, so that its picture slides in again when the page is opened next. */
    reset: () => resetForFlight(''),
  };
}
