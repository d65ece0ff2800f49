import { isPageVisible, onVisibilityChange } from '../page/page-visibility';
import { cancelSheetMotion, fitSheetToViewport, type SheetMotionState } from './viewport';

const MOTION = { duration: 240, easing: 'cubic-bezier(.2,0,0,1)', fill: 'both' } as const;
const SHADOW_PX = 2; // so that no edge of the panel stays in sight

/** Where a panel moves from or to; any other transform is where it stands at this moment. */
export const OFF_SCREEN = 'translateY(100%)';
export const IN_PLACE = 'translateY(0)';

/** The one motion of all sheets. `done` runs when it ends, at once without motion, and never after a cancelled one. */
export function animateSheet(sheet: SheetMotionState, from: string, to: string, done: () => void): void {
  cancelSheetMotion(sheet);
  const { panel, placement } = sheet;
  if (matchMedia('(prefers-reduced-motion: reduce)').matches || typeof panel.animate !== 'function') {
    done();
    return;
  }
  const version = sheet.motionVersion;
  const below = `translateY(${Math.ceil(panel.getBoundingClientRect().height) + SHADOW_PX}px)`;
  const keyframes =
    placement === 'center'
      ? { opacity: to === IN_PLACE ? [0, 1] : [1, 0] }
      : { transform: [from, to].map((place) => (place === OFF_SCREEN ? below : place)) };
  const motion = panel.animate(keyframes, MOTION);
  sheet.motion = motion;
  motion.onfinish = () => {
    if (sheet.motionVersion !== version) return;
    sheet.motion = null;
    try {
      done();
    } finally {
      motion.cancel(); // until here it holds the panel at its end
    }
  };
}

/** The panel's transform at this moment, also in the middle of a motion. */
export function currentPlace(panel: HTMLElement): string {
  const { transform } = getComputedStyle(panel);
  return transform && transform !== 'none' ? transform : IN_PLACE;
}

/**
 * Makes a dialog slide up from the bottom edge, or fade in the centre. Its own `showModal` and `close` are the animated
 * ones from now on.
 */
export function createSheetDialog(
  dialog: HTMLDialogElement,
  panel: HTMLElement,
  { placement = 'bottom' }: Pick<SheetMotionState, 'placement'> = {},
): { dispose(): void } {
  const page = dialog.ownerDocument;
  const sheet: SheetMotionState = { dialog, panel, placement, motion: null, motionVersion: 0 };
  const openNatively = dialog.showModal;
  const closeNatively = dialog.close;
  let closing = false;
  let disposed = false;
  let answer: string | undefined;

  function open(): void {
    if (disposed || (dialog.open && !closing)) return;
    const from = dialog.open ? currentPlace(panel) : OFF_SCREEN;
    closing = false;
    fitSheetToViewport(sheet);
    if (!dialog.open) openNatively.call(dialog);
    dialog.dataset['appDropdownState'] = 'open';
    animateSheet(sheet, from, IN_PLACE, () => undefined);
  }

  function close(returnValue?: string): void {
    if (!dialog.open || closing) return;
    answer = returnValue;
    if (!isPageVisible(page) || disposed) {
      finish();
      return;
    }
    const from = currentPlace(panel);
    closing = true;
    dialog.dataset['appDropdownState'] = 'closing';
    animateSheet(sheet, from, OFF_SCREEN, finish);
  }

  function finish(): void {
    cancelSheetMotion(sheet);
    closing = false;
    delete dialog.dataset['appDropdownState'];
    if (dialog.open) closeNatively.call(dialog, ...(answer === undefined ? [] : [answer]));
    answer = undefined;
  }

  const refit = () => {
    if (dialog.open) fitSheetToViewport(sheet);
  };
  const listeners = new AbortController();
  const { signal } = listeners;
  dialog.addEventListener(
    'cancel',
    (event) => {
      if (event.target !== dialog) return; // a file field inside sends one, too
      event.preventDefault();
      close();
    },
    { signal },
  );
  dialog.addEventListener('click', (event) => event.target === dialog && close(), { signal });
  // The browser may close a dialog without asking, after a back gesture that was refused before.
  dialog.addEventListener('close', () => !dialog.open && finish(), { signal });
  onVisibilityChange((seen) => !seen && dialog.open && finish(), signal, page);
  window.addEventListener('resize', refit, { signal });
  window.visualViewport?.addEventListener('resize', refit, { signal });
  window.visualViewport?.addEventListener('scroll', refit, { signal });
  dialog.showModal = open;
  dialog.close = close;

  return {
    dispose() {
      disposed = true;
      finish();
      listeners.abort();
    },
  };
}
