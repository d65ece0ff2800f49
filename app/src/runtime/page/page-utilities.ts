const ICON_SPRITE = '/static/icons.svg?v=1.54.1';
const ARIA_HIDDEN = 'aria-hidden="true" focusable="false"';

const chevron = (path: string) =>
  `<svg class="cta-icon" viewBox="0 0 24 24" fill="none" stroke="currentColor" stroke-width="2" ${ARIA_HIDDEN}><path d="${path}"/></svg>`;

const INLINE_ICONS: Record<string, string> = {
  plane: `<svg class="cta-icon plane-icon" viewBox="0 0 64 64" fill="currentColor" ${ARIA_HIDDEN}><path transform="rotate(45 32 32)" d="M32 4c2.6 0 4.2 4.4 4.2 9v11.2L58 38.4v5.2l-21.8-6.4v12.4l6.4 5v4L32 55.8l-10.6 2.8v-4l6.4-5V37.2L6 43.6v-5.2l21.8-14.2V13c0-4.6 1.6-9 4.2-9z"/></svg>`,
  up: chevron('M6 15l6-6 6 6'),
  down: chevron('M6 9l6 6 6-6'),
};

/** Markup of a button icon, by its name in the icon sprite. */
export const ctaIcon = (name: string): string =>
  INLINE_ICONS[name] ??
  `<svg class="cta-icon" viewBox="0 0 24 24" ${ARIA_HIDDEN}><use href="${ICON_SPRITE}#icon-${name}"/></svg>`;

/** Sets an element's text if it differs. Screen readers would read a status again even if the same text is written. */
export function setText(element: Element | null | undefined, text: string): void {
  if (element && element.textContent !== text) element.textContent = text;
}

export type ResizeWatchOptions = { events?: EventTarget; Observer?: typeof ResizeObserver | null };

/**
 * Calls back when the element or the window changes its size, and when the page is shown again. Returns a function that
 * stops this. While the browser keeps the page in its back/forward cache, nothing is observed.
 */
export function watchViewportResize(
  element: Element,
  callback: () => void,
  { events = window, Observer = globalThis.ResizeObserver ?? null }: ResizeWatchOptions = {},
): () => void {
  const observer = Observer ? new Observer(() => callback()) : null;
  const onShow = () => {
    observer?.observe(element);
    callback();
  };
  const onHide = () => observer?.disconnect();
  observer?.observe(element);
  events.addEventListener('resize', callback);
  events.addEventListener('pageshow', onShow);
  events.addEventListener('pagehide', onHide);
  return () => {
    observer?.disconnect();
    events.removeEventListener('resize', callback);
    events.removeEventListener('pageshow', onShow);
    events.removeEventListener('pagehide', onHide);
  };
}

const CLOSE_BUTTONS = [
  'button[id^="close-"]',
  'button.detail-close',
  'button.dialog-close',
  'button.app-dropdown-dismiss',
  'button.app-dropdown-close',
  'button[aria-label^="關閉"]',
  'button[data-share-close]',
  'button[data-j-action="close-setting"]',
].join();

/** Returns the heading of the dialog's labelled section or, without one, the dialog's own. */
function headingOf(dialog: HTMLElement): HTMLElement | null {
  const labelledSection = dialog.querySelector('[aria-labelledby]');
  return (
    labelledSection?.querySelector<HTMLElement>('h1, h2, h3') ??
    dialog.querySelector<HTMLElement>('h1, h2, h3, [role="heading"], header') ??
    (dialog.firstElementChild as HTMLElement | null)
  );
}

/**
 * Makes dialogs open with the focus on their heading and not on their close button, so that screen readers start with
 * the heading.
 */
export function patchDialogFocus(
  dialogPrototype: Pick<HTMLDialogElement, 'showModal'> = HTMLDialogElement.prototype,
): void {
  const originalShowModal = dialogPrototype.showModal;
  dialogPrototype.showModal = function (this: HTMLDialogElement) {
    const result = originalShowModal.call(this);
    const focused = this.ownerDocument.activeElement;
    const isCloseButtonFocused = focused && this.contains(focused) && focused.matches(CLOSE_BUTTONS);
    if (isCloseButtonFocused) focusHeading(this);
    return result;
  };
}

function focusHeading(dialog: HTMLElement): void {
  const heading = headingOf(dialog);
  if (!heading) return;
  if (!heading.hasAttribute('tabindex')) heading.tabIndex = -1;
  heading.focus({ preventScroll: true });
}

/** Removes the focus from buttons after a touch, because browsers would leave a focus ring there. */
export function removeFocusAfterTouch(): void {
  document.addEventListener(
    'pointerup',
    (event) => {
      if (event.pointerType !== 'touch' || !(event.target instanceof Element)) return;
      const pressed = event.target.closest<HTMLElement>('button, a, [role="button"]');
      if (!pressed) return;
      requestAnimationFrame(() => {
        if (document.activeElement === pressed) pressed.blur();
      });
    },
    true,
  );
}
