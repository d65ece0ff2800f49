import { isPageVisible, onVisibilityChange } from '../page/page-visibility';
import { cancelSheetMotion, fitSheetToViewport, type SheetMotionState } from './viewport';

const ANIMATION_OPTIONS = { duration: 240, easing: 'cubic-bezier(.2,0,0,1)', fill: 'both' } as const;
const EXTRA_DISTANCE_PX = 2; // so that no edge of the panel stays visible

/** Transforms at the ends of an animation. `animateSheet` replaces `OFF_SCREEN` by the exact distance in pixels. */
export const OFF_SCREEN = 'translateY(100%)';
export const IN_PLACE = 'translateY(0)';

/**
 * Slides a panel from one transform to another. Fades panels that are placed in the centre. Calls `done` at the end,
 * immediately with reduced motion, and never if the animation is cancelled.
 */
export function animateSheet(sheet: SheetMotionState, from: string, to: string, done: () => void): void {
  cancelSheetMotion(sheet);
  const { panel, motionVersion } = sheet;
  if (matchMedia('(prefers-reduced-motion: reduce)').matches || typeof panel.animate !== 'function') {
    done();
    return;
  }
  const motion = panel.animate(createKeyframes(sheet, from, to), ANIMATION_OPTIONS);
  sheet.motion = motion;
  motion.onfinish = () => {
    const wasCancelled = sheet.motionVersion !== motionVersion;
    if (wasCancelled) return;
    sheet.motion = null;
    try {
      done();
    } finally {
      motion.cancel(); // only now, because the animation keeps the panel in its final position
    }
  };
}

function createKeyframes({ panel, placement }: SheetMotionState, from: string, to: string): PropertyIndexedKeyframes {
  if (placement === 'center') return { opacity: to === IN_PLACE ? [0, 1] : [1, 0] };
  const distancePx = Math.ceil(panel.getBoundingClientRect().height) + EXTRA_DISTANCE_PX;
  const toPixels = (transform: string) => (transform === OFF_SCREEN ? `translateY(${distancePx}px)` : transform);
  return { transform: [toPixels(from), toPixels(to)] };
}

/** Returns the panel's current transform, also during an animation. */
export function currentTransform(panel: HTMLElement): string {
  const { transform } = getComputedStyle(panel);
  return transform && transform !== 'none' ? transform : IN_PLACE;
}

/**
 * Makes a dialog slide up from the bottom edge, or fade in at the centre. Replaces the dialog's `showModal` and `close`
 * methods by animated ones.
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
  let isClosing = false;
  let isDisposed = false;
  let pendingReturnValue: string | undefined;

  function open(): void {
    if (isDisposed || (dialog.open && !isClosing)) return;
    const from = dialog.open ? currentTransform(panel) : OFF_SCREEN;
    isClosing = false;
    fitSheetToViewport(sheet);
    if (!dialog.open) openNatively.call(dialog);
    dialog.dataset['appDropdownState'] = 'open';
    animateSheet(sheet, from, IN_PLACE, () => undefined);
  }

  function close(returnValue?: string): void {
    if (!dialog.open || isClosing) return;
    pendingReturnValue = returnValue;
    if (!isPageVisible(page) || isDisposed) {
      finishClosing();
      return;
    }
    const from = currentTransform(panel);
    isClosing = true;
    dialog.dataset['appDropdownState'] = 'closing';
    animateSheet(sheet, from, OFF_SCREEN, finishClosing);
  }

  function finishClosing(): void {
    cancelSheetMotion(sheet);
    isClosing = false;
    delete dialog.dataset['appDropdownState'];
    if (dialog.open) closeNatively.call(dialog, pendingReturnValue);
    pendingReturnValue = undefined;
  }

  const refitSheet = () => {
    if (dialog.open) fitSheetToViewport(sheet);
  };
  const listeners = new AbortController();
  const { signal } = listeners;
  dialog.addEventListener(
    'cancel',
    (event) => {
      if (event.target !== dialog) return; // `cancel` also bubbles from file inputs
      event.preventDefault();
      close();
    },
    { signal },
  );
  const closeOnBackdrop = (event: Event) => {
    if (event.target === dialog) close();
  };
  dialog.addEventListener('click', closeOnBackdrop, { signal });
  // After a prevented `cancel` event, browsers may close the dialog on the next back gesture without another `cancel`
  // event. Then only the clean-up after closing is left to do.
  const onClose = () => {
    if (!dialog.open) finishClosing();
  };
  const onVisibility = (isVisible: boolean) => {
    if (!isVisible && dialog.open) finishClosing();
  };
  dialog.addEventListener('close', onClose, { signal });
  onVisibilityChange(onVisibility, signal, page);
  window.addEventListener('resize', refitSheet, { signal });
  window.visualViewport?.addEventListener('resize', refitSheet, { signal });
  window.visualViewport?.addEventListener('scroll', refitSheet, { signal });
  dialog.showModal = open;
  dialog.close = close;

  return {
    dispose() {
      isDisposed = true;
      finishClosing();
      listeners.abort();
    },
  };
}
