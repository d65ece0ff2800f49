import { markLoadingArtReady } from '../../runtime/page/loading-overlay';
import { landscapePicture, portraitPicture } from '../../runtime/page/loading-screen-markup';
import { isPageVisible, onVisibilityChange } from '../../runtime/page/page-visibility';

export type LoadingBackgroundOptions = {
  interval?: number;
  events?: EventTarget;
  reducedMotion?: MediaQueryList;
};

/** Fades slowly from one picture of the loading screen to the next. */
export function bindLoadingBackground(
  screen: HTMLElement | null,
  {
    interval = 5000,
    events = window,
    reducedMotion = matchMedia('(prefers-reduced-motion: reduce)'),
  }: LoadingBackgroundOptions = {},
): () => void {
  const layers = [...(screen?.querySelectorAll<HTMLElement>('[data-loading-layer]') ?? [])];
  const names = readSceneNames(screen);
  if (!screen || layers.length !== 2 || names.length < 2) return () => undefined;

  const failed = new Set<number>();
  let current = Number(screen.dataset['loadingIndex']) || 0;
  let timer: ReturnType<typeof setTimeout> | undefined;
  let step = 0; // incremented to cancel the current step
  let disposed = false;

  const isGone = () =>
    !screen.isConnected ||
    screen.hidden ||
    screen.classList.contains('is-leaving') ||
    screen.classList.contains('done');
  const mayCycle = () => !disposed && !isGone() && isPageVisible() && !reducedMotion.matches;

  function arm(): void {
    clearTimeout(timer);
    if (mayCycle()) timer = setTimeout(advance, interval);
  }

  async function advance(): Promise<void> {
    const next = names.map((_, offset) => (current + 1 + offset) % names.length).find((index) => !failed.has(index));
    if (next === undefined || next === current || !mayCycle()) return;
    step += 1;
    const thisStep = step;
    const shown = layers.find((layer) => layer.classList.contains('is-active')) ?? layers[0];
    const hidden = layers.find((layer) => layer !== shown)!;
    const image = hidden.querySelector('img')!;
    hidden.querySelector('source')!.srcset = portraitPicture(names[next]);
    image.hidden = false;
    image.src = landscapePicture(names[next]);
    const loaded = await image.decode().then(
      () => true,
      () => false,
    );
    if (thisStep !== step || !mayCycle()) return;
    if (loaded) {
      hidden.classList.add('is-active');
      shown.classList.remove('is-active');
      current = next;
      screen!.dataset['loadingScene'] = names[next];
    } else {
      failed.add(next);
    }
    arm();
  }

  function onChange(): void {
    step += 1;
    if (isGone()) dispose();
    else arm();
  }
  const onMutation = () => {
    if (isGone()) dispose();
  };

  const observer = new MutationObserver(onMutation);
  observer.observe(screen, { attributes: true, attributeFilter: ['class', 'hidden'] });
  if (screen.parentNode) observer.observe(screen.parentNode, { childList: true });
  const life = new AbortController();
  onVisibilityChange(onChange, life.signal);
  reducedMotion.addEventListener('change', onChange);
  events.addEventListener('pagehide', dispose);
  const cancelArt = markLoadingArtReady(screen);
  arm();

  function dispose(): void {
    if (disposed) return;
    disposed = true;
    step += 1;
    clearTimeout(timer);
    cancelArt();
    observer.disconnect();
    life.abort();
    reducedMotion.removeEventListener('change', onChange);
    events.removeEventListener('pagehide', dispose);
  }
  return dispose;
}

function readSceneNames(screen: HTMLElement | null): string[] {
  try {
    const names: unknown = JSON.parse(screen?.querySelector('[data-loading-scenes]')?.textContent ?? '[]');
    return Array.isArray(names) ? names.filter((name) => typeof name === 'string') : [];
  } catch {
    return []; // the first picture stays
  }
}
