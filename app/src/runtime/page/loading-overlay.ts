import { isPageVisible, onVisibilityChange } from './page-visibility';

// Maximum wait for the end of the fade-out, because browsers do not always report it. The style sheet sets the
// duration.
const MAX_FADE_MS = 680;
const FIRST_LAYER = '[data-loading-layer] img';
const LOGO = 'img.loading-logo';

const nextFrame = () => new Promise<void>((done) => requestAnimationFrame(() => done()));

/** Decodes an image. Hides it if that fails, so that the plain background shows. */
async function decodeOrHide(image: HTMLImageElement | null): Promise<void> {
  await image?.decode?.().catch(() => {
    image.hidden = true;
  });
}
const isScreenLeaving = (screen: HTMLElement) =>
  !screen.isConnected || screen.hidden || screen.classList.contains('is-leaving') || screen.classList.contains('done');

/** Starts to fade in the loading picture. Resolves when it has been painted, or after `timeout` milliseconds. */
export async function waitForLoadingArt({
  document = globalThis.document,
  timeout = 1200,
}: {
  document?: Document;
  timeout?: number;
} = {}): Promise<void> {
  const screen = document.getElementById('loading');
  if (!screen) return;
  screen.classList.add('art-ready');
  let timer: ReturnType<typeof setTimeout> | undefined;
  await Promise.race([
    Promise.all([decodeOrHide(screen.querySelector(FIRST_LAYER)), decodeOrHide(screen.querySelector(LOGO))]),
    new Promise((done) => {
      timer = setTimeout(done, timeout);
    }),
  ]);
  clearTimeout(timer);
  await nextFrame();
  await nextFrame();
}

/** Fades the loading picture in, two frames after it has been decoded. Returns a function that cancels this. */
export function markLoadingArtReady(screen: HTMLElement | null): () => void {
  if (!screen || isScreenLeaving(screen)) return () => undefined;
  let cancelled = false;
  const isCancelled = () => cancelled || isScreenLeaving(screen);
  void (async () => {
    await decodeOrHide(screen.querySelector(FIRST_LAYER));
    for (let frame = 0; frame < 2 && !isCancelled(); frame += 1) await nextFrame();
    if (!isCancelled()) screen.classList.add('art-ready');
  })();
  return () => {
    cancelled = true;
  };
}

export type DismissOptions = { document?: Document; events?: EventTarget; reducedMotion?: MediaQueryList };

/**
 * Fades the loading screen out and removes it. Calls `beforeRemove` once, just before the scene becomes visible. Does
 * all of it at once if the page is hidden or the user prefers reduced motion.
 */
export function dismissLoadingOverlay(
  screen: HTMLElement | null,
  beforeRemove: () => void = () => undefined,
  {
    document = globalThis.document,
    events = window,
    reducedMotion = matchMedia('(prefers-reduced-motion: reduce)'),
  }: DismissOptions = {},
): Promise<void> {
  return new Promise((resolve, reject) => {
    let wasBeforeRemoveCalled = false;
    let isFinished = false;
    let callbackError: { cause: unknown } | undefined;
    const cleanups: (() => void)[] = [];

    const runBeforeRemove = () => {
      if (wasBeforeRemoveCalled) return;
      wasBeforeRemoveCalled = true;
      try {
        beforeRemove();
      } catch (cause) {
        callbackError = { cause };
      }
    };
    const finish = () => {
      if (isFinished) return;
      isFinished = true;
      for (const cleanUp of cleanups) cleanUp();
      runBeforeRemove();
      screen?.remove();
      if (callbackError) reject(callbackError.cause);
      else resolve();
    };
    if (!screen) return finish();

    screen.classList.add('is-leaving');
    if (!isPageVisible(document) || reducedMotion.matches || !screen.isConnected || screen.hidden) return finish();

    const listen = (target: EventTarget, type: string, listener: (event: Event) => void) => {
      target.addEventListener(type, listener);
      cleanups.push(() => target.removeEventListener(type, listener));
    };
    const callAfterFade = (element: Element, callback: () => void) => {
      let wasCalled = false;
      const callOnce = () => {
        if (wasCalled || isFinished) return;
        wasCalled = true;
        clearTimeout(timer);
        callback();
      };
      const timer = setTimeout(callOnce, MAX_FADE_MS);
      cleanups.push(() => clearTimeout(timer));
      listen(element, 'transitionend', (event) => {
        const { propertyName, pseudoElement } = event as TransitionEvent;
        if (event.target === element && propertyName === 'opacity' && !pseudoElement) callOnce();
      });
    };
    const fadeOutScreen = () => {
      const frame = requestAnimationFrame(() => {
        runBeforeRemove();
        if (callbackError) return finish();
        screen.classList.add('done');
        callAfterFade(screen, finish);
      });
      cleanups.push(() => cancelAnimationFrame(frame));
    };

    const visibilityWatch = new AbortController();
    cleanups.push(() => visibilityWatch.abort());
    const finishIfHidden = (isVisible: boolean) => {
      if (!isVisible) finish();
    };
    onVisibilityChange(finishIfHidden, visibilityWatch.signal, document);
    listen(reducedMotion, 'change', () => {
      if (reducedMotion.matches) finish();
    });
    listen(events, 'pagehide', finish);
    const background = screen.querySelector('.loading-background');
    if (background && screen.classList.contains('art-ready')) callAfterFade(background, fadeOutScreen);
    else fadeOutScreen();
  });
}
