import type { FollowCandidate } from '../../scene/contracts/follow-candidate';
import { carouselCategoryOf } from './carousel-categories';
import { type CarouselSettings, normaliseCarouselSettings } from './carousel-settings';

export type CarouselState = {
  enabled: boolean;
  paused: boolean;
  /** The aircraft or the view of the airport that the carousel shows now. */
  current: FollowCandidate | null;
  reason: 'off' | 'waiting' | 'following' | 'manual';
  settings: CarouselSettings;
};

type CarouselSchedulerOptions = {
  candidates(): readonly FollowCandidate[];
  /** Moves the camera to the candidate. Returns false if it cannot be shown. The tour then tries the next one. */
  select(candidate: FollowCandidate): boolean;
  release(candidate: FollowCandidate): void;
  onChange(state: CarouselState): void;
  settings: CarouselSettings;
  /** Seconds. */
  clock?: () => number;
};

type Target = { kind: string; id: string };

const keyOf = ({ kind, id }: Target): string => `${kind}:${id}`;

/** Used as the time at which a candidate was last shown, if it never was. It is before all real times. */
const NEVER = -1;

/** Decides what the tour shows next, and when. */
export function createCarouselScheduler({
  candidates,
  select,
  release,
  onChange,
  settings,
  clock = () => performance.now() / 1000,
}: CarouselSchedulerOptions) {
  const state: CarouselState = { enabled: false, paused: false, current: null, reason: 'off', settings };
  let shownAt = -Infinity;
  const lastShown = new Map<string, number>();
  /**
   * Keys of the candidates that are still to be shown in this round. Candidates that appear later wait for the next
   * round.
   */
  let queue: string[] = [];

  function releaseShownView(): void {
    const { current } = state;
    state.current = null;
    if (current) release(current);
  }

  function resetTour(): void {
    state.paused = false;
    shownAt = -Infinity;
    queue = [];
  }

  /**
   * Sorts candidates by the user's order of categories. Within a category, those that were not shown for the longest
   * time come first.
   */
  function sortCandidates(rows: readonly FollowCandidate[]): Map<string, FollowCandidate> {
    const ranked = rows.map((candidate) => {
      const key = keyOf(candidate);
      return {
        key,
        candidate,
        categoryRank: state.settings.order.indexOf(carouselCategoryOf(candidate)),
        lastShownAt: lastShown.get(key) ?? NEVER,
        distance: candidate.order ?? Number.MAX_VALUE,
      };
    });
    ranked.sort(
      (left, right) =>
        left.categoryRank - right.categoryRank ||
        left.lastShownAt - right.lastShownAt ||
        left.distance - right.distance ||
        Number(left.key > right.key) - Number(left.key < right.key),
    );
    return new Map(ranked.map(({ key, candidate }) => [key, candidate]));
  }

  /** Deletes candidates that no longer exist from `lastShown`. Otherwise it would grow forever. */
  function forgetAbsent(present: readonly FollowCandidate[]): void {
    const presentKeys = new Set(present.map(keyOf));
    for (const key of lastShown.keys()) if (!presentKeys.has(key)) lastShown.delete(key);
  }

  function waitForCandidates(): void {
    const hasChanged = state.current !== null || state.reason !== 'waiting';
    releaseShownView();
    queue = [];
    state.reason = 'waiting';
    if (hasChanged) onChange(state);
  }

  /** Starts the next round if all candidates of this one were shown. */
  function updateQueue(available: ReadonlyMap<string, FollowCandidate>, currentKey: string): void {
    queue = queue.filter((key) => available.has(key));
    if (queue.length > 0) return;
    queue = [...available.keys()];
    const beginsWithCurrent = queue.length > 1 && queue[0] === currentKey;
    if (beginsWithCurrent) queue.push(queue.shift()!);
  }

  /** Shows the first candidate of the queue that can be shown. If the tour already shows it, it stays. */
  function showNextInQueue(available: ReadonlyMap<string, FollowCandidate>, currentKey: string, now: number): void {
    for (let key = queue.shift(); key !== undefined; key = queue.shift()) {
      if (key === currentKey) {
        shownAt = now;
        return;
      }
      const candidate = available.get(key)!;
      if (!select(candidate)) continue;
      state.current = candidate;
      state.reason = 'following';
      shownAt = now;
      lastShown.set(key, now);
      onChange(state);
      return;
    }
  }

  return {
    state: state as Readonly<CarouselState>,
    /** Whether the tour has chosen this target. Called in every frame. */
    owns: (target: Target | null): boolean => {
      const { enabled, paused, current } = state;
      return enabled && !paused && !!target && target.kind === current?.kind && target.id === current.id;
    },
    configure(next: unknown): void {
      const previousSettings = state.settings;
      state.settings = normaliseCarouselSettings(next);
      if (state.settings.order.join() !== previousSettings.order.join()) queue = [];
      onChange(state);
    },
    enable(on = true): void {
      resetTour();
      state.enabled = on;
      state.reason = on ? 'waiting' : 'off';
      if (!on) releaseShownView();
      onChange(state);
    },
    /** Call this when the user takes over the camera. */
    pause(): void {
      if (!state.enabled || state.paused) return;
      Object.assign(state, { paused: true, current: null, reason: 'manual' });
      onChange(state);
    },
    resume(): void {
      resetTour();
      Object.assign(state, { enabled: true, current: null, reason: 'waiting' });
      onChange(state);
    },
    /**
     * Shows the next candidate if the present one was shown long enough. `next` does so at once. `rows` can contain the
     * candidates, if the caller knows them.
     */
    update({ next = false, rows }: { next?: boolean; rows?: readonly FollowCandidate[] } = {}): void {
      if (!state.enabled || state.paused) return;
      const present = rows ?? candidates();
      forgetAbsent(present);
      const available = sortCandidates(present.filter((candidate) => candidate.available));
      if (available.size === 0) {
        waitForCandidates();
        return;
      }

      const now = clock();
      const currentKey = state.current ? keyOf(state.current) : '';
      const currentCandidate = available.get(currentKey);
      if (currentCandidate) {
        state.current = currentCandidate; // the new record, because its phase may have changed
        const isTimeOver = now - shownAt >= state.settings.seconds;
        if (!next && !isTimeOver) return;
      }
      updateQueue(available, currentKey);
      showNextInQueue(available, currentKey, now);
    },
    dispose(): void {
      state.enabled = false;
      releaseShownView();
      lastShown.clear();
      queue = [];
    },
  };
}
