import { isPageVisible, onVisibilityChange } from '../../runtime/page/page-visibility';
import type { FollowCandidate } from '../../scene/contracts/follow-candidate';
import { addCarouselPanel } from './carousel-panel';
import { type CarouselState, createCarouselScheduler } from './carousel-scheduler';
import { DEFAULT_ORDER, readCarouselSettings, storeCarouselSettings } from './carousel-settings';

export type FlightCarousel = {
  /** Call this in every frame. Unless `force` is set, calls that follow within half a second have no effect. */
  update(force?: boolean): void;
  /** Call this when the user takes over the camera. */
  pause(): void;
  owns(target: { kind: string; id: string } | null): boolean;
  readonly overview: boolean;
  readonly overviewTarget: FollowCandidate | null;
  dispose(): void;
};

type FlightCarouselOptions = {
  candidates(): FollowCandidate[];
  /** Moves the camera to the candidate. Returns false if it cannot be shown. The tour then tries the next one. */
  select(candidate: FollowCandidate): boolean;
  release(candidate: FollowCandidate): void;
  onChange(state: CarouselState): void;
};

const MIN_UPDATE_MS = 500;

/**
 * Creates the automatic tour. It shows the aircraft one after the other, and in each round two views of the whole
 * airport. It is off until the user starts it.
 */
export function createFlightCarousel({ candidates, select, release, onChange }: FlightCarouselOptions): FlightCarousel {
  const { settings, stored } = readCarouselSettings();
  const scheduler = createCarouselScheduler({ candidates, select, release, settings, onChange: showState });
  const { state } = scheduler;
  let updatedAt = -Infinity;
  let disposed = false;

  const panel = addCarouselPanel({
    settings,
    onEnable(on) {
      scheduler.enable(on);
      updateNow();
    },
    onPause() {
      if (state.paused) scheduler.resume();
      else scheduler.pause();
      updateNow();
    },
    onNext: () => updateNow({ showNext: true }),
    onSeconds: (seconds) => changeSettings({ ...state.settings, seconds }),
    onOrder: (order) => changeSettings({ ...state.settings, order }),
    onReset() {
      changeSettings({ ...state.settings, order: DEFAULT_ORDER });
      panel?.showOrder(state.settings.order);
    },
    onOpen: () => updateNow(),
  });
  panel?.show(state);
  panel?.showStored(stored);

  function showState(changed: CarouselState): void {
    panel?.show(changed);
    onChange(changed);
  }

  function changeSettings(next: unknown): void {
    scheduler.configure(next);
    const isStored = storeCarouselSettings(state.settings);
    panel?.showStored(isStored);
    updateNow();
  }

  const isRunning = () => state.enabled && !state.paused;

  function updateIfDue(): void {
    if (performance.now() - updatedAt >= MIN_UPDATE_MS) updateNow();
  }

  /** Moves on to the next view if it is time for that, or if `showNext` is set. Also updates the open panel. */
  function updateNow(change?: { showNext: boolean }): void {
    const isPanelOpen = panel?.isOpen ?? false;
    if (disposed || !isPageVisible()) return;
    if (!isRunning() && !isPanelOpen) return;
    updatedAt = performance.now();
    const rows = candidates();
    scheduler.update({ next: change?.showNext ?? false, rows });
    if (!isPanelOpen) return;
    panel?.showCounts(rows);
    panel?.show(state);
  }

  const getOverview = (): FollowCandidate | null =>
    isRunning() && state.current?.kind === 'airport-overview' ? state.current : null;

  /** Updates in the next frame, because the last update may be outdated. */
  function updateSoon(): void {
    updatedAt = -Infinity;
  }
  function onPageHide({ persisted }: PageTransitionEvent): void {
    if (!persisted) dispose();
  }
  function dispose(): void {
    if (disposed) return;
    disposed = true;
    listeners.abort();
    window.removeEventListener('pagehide', onPageHide);
    scheduler.dispose();
    panel?.dispose();
  }
  const listeners = new AbortController();
  onVisibilityChange(updateSoon, listeners.signal);
  window.addEventListener('pagehide', onPageHide);

  return {
    update: (force) => (force ? updateNow() : updateIfDue()),
    pause: scheduler.pause,
    owns: scheduler.owns,
    get overview() {
      return getOverview() !== null;
    },
    get overviewTarget() {
      return getOverview();
    },
    dispose,
  };
}
