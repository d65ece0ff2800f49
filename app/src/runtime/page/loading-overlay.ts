import { isPageVisible, onVisibilityChange } from './page-visibility';

// The fade of the style; a transition that never reports its end is not waited for longer than this.
const FADE_LIMIT_MS = 680;
const FIRST_LAYER = '[data-loading-layer] img';
const LOGO = 'img.loading-logo';

const nextFrame = () => new Promise<void>((done) => requestAnimationFrame(() => done()));

/** The plain colour is better than a picture that cannot be shown. */
async function decoded(image: HTMLImageElement | null): Promise<void> {
  await image?.decode?.().catch(() => {
    image.hidden = true;
  });
}
const isFinished = (screen: HTMLElement) =>
  !screen.isConnected || screen.hidden || screen.classList.contains('is-leaving') || screen.classList.contains('done');

/** Shows the loading picture; resolves when it has been painted, or after the time-out. */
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
    Promise.all([decoded(screen.querySelector(FIRST_LAYER)), decoded(screen.querySelector(LOGO))]),
    new Promise((done) => {
      timer = setTimeout(done, timeout);
    }),
  ]);
  clearTimeout(timer);
  await nextFrame();
  await nextFrame();
}

/** Fades the picture in two frames after it has decoded. Returns what prevents it. */
export function markLoadingArtReady(screen: HTMLElement | null): () => void {
  if (!screen || isFinished(screen)) return () => undefined;
  let cancelled = false;
  const stopped = () => cancelled || isFinished(screen);
  void (async () => {
    await decoded(screen.querySelector(FIRST_LAYER));
    for (let frame = 0; frame < 2 && !stopped(); frame += 1) await nextFrame();
    if (!stopped()) screen.classList.add('art-ready');
  })();
  return () => {
    cancelled = true;
  };
}

export type DismissOptions = { document?: Document; events?: EventTarget; reducedMotion?: MediaQueryList };

/**
 * Fades the loading screen out and removes it. `beforeRemove` runs once, at the latest moment before the scene
 * shows through; when nobody can see a fade, everything happens within the call.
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
    let prepared = false;
    let settled = false;
    let failure: { cause: unknown } | undefined;
    const releases: (() => void)[] = [];

    const prepare = () => {
      if (prepared) return;
      prepared = true;
      try {
        beforeRemove();
      } catch (cause) {
        failure = { cause };
      }
    };
    const finish = () => {
      if (settled) return;
      settled = true;
      for (const release of releases) release();
      prepare();
      screen?.remove();
      if (failure) reject(failure.cause);
      else resolve();
    };
    if (!screen) return finish();

    screen.classList.add('is-leaving');
    if (!isPageVisible(document) || reducedMotion.matches || !screen.isConnected || screen.hidden) return finish();

    const listen = (target: EventTarget, type: string, listener: (event: Event) => void) => {
      target.addEventListener(type, listener);
      releases.push(() => target.removeEventListener(type, listener));
    };
    const afterFade = (element: Element, next: () => void) => {
      let ended = false;
      const end = () => {
        if (ended || settled) return;
        ended = true;
        clearTimeout(timer);
        next();
      };
      const timer = setTimeout(end, FADE_LIMIT_MS);
      releases.push(() => clearTimeout(timer));
      listen(element, 'transitionend', (event) => {
        const { propertyName, pseudoElement } = event as TransitionEvent;
        if (event.target === element && propertyName === 'opacity' && !pseudoElement) end();
      });
    };
    const fadeScreen = () => {
      const frame = requestAnimationFrame(() => {
        prepare();
        if (failure) return finish();
        screen.classList.add('done');
        afterFade(screen, finish);
      });
      releases.push(() => cancelAnimationFrame(frame));
    };

    const watch = new AbortController();
    releases.push(() => watch.abort());
    onVisibilityChange((seen) => seen || finish(), watch.signal, document);
    listen(reducedMotion, 'change', () => reducedMotion.matches && finish());
    listen(events, 'pagehide', finish);
    const background = screen.querySelector('.loading-background');
    if (background && screen.classList.contains('art-ready')) afterFade(background, fadeScreen);
    else fadeScreen();
  });
}
