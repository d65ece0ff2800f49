import type { Vector3 } from 'three';
import { vi } from 'vitest';
import { setPageVisible } from '../../app/src/runtime/page/page-visibility.fixture';
import type { FrameLoop } from '../../app/src/scene/frame/loop';
import { playFrames } from '../../app/src/scene/frame/loop.fixture';

const SAME_PLACE_M = 20;

/** The aircraft that a page shows at one moment, with their positions. */
export type Look = {
  places: Record<string, Vector3>;
  /**
   * Ids of the aircraft whose positions the page can know at this moment, because the latest response contains them.
   */
  known: readonly string[];
};

type LooksOptions = {
  loop: FrameLoop;
  frameMs: number;
  count: number;
  see(): Look;
  /** Requests new data. Only needed for pages that do not do so by themselves. */
  ask?(): Promise<void>;
  /** How long the main thread is blocked before each request, seconds. */
  haltS?: number;
  /** How long the page is hidden, seconds. Each time, it has been visible for 45 s before. */
  awaysS?: readonly number[];
};

const EVERY_S = 5;
const LOOKS_BETWEEN = 9;
const LOOKS_A_POLL = 3;

/** Records every five seconds what a page shows. While the page is hidden, the entries are empty. */
export async function takeLooks({ loop, frameMs, count, see, ask, haltS = 0, awaysS = [] }: LooksOptions) {
  const looks: Look[] = [];
  const aways = [...awaysS];
  let leavesAt = LOOKS_BETWEEN;
  while (looks.length < count) {
    const awayS = looks.length === leavesAt ? (aways.shift() ?? 0) : 0;
    if (awayS > 0) {
      setPageVisible(false);
      await vi.advanceTimersByTimeAsync(awayS * 1000);
      setPageVisible(true);
      loop.resume(awayS);
      for (let unseen = EVERY_S; unseen <= awayS; unseen += EVERY_S) looks.push({ places: {}, known: [] });
      leavesAt = looks.length + LOOKS_BETWEEN;
    }
    const asks = looks.length % LOOKS_A_POLL === 0;
    if (asks) await vi.advanceTimersByTimeAsync(haltS * 1000);
    if (asks || awayS > 0) await ask?.();
    await playFrames(loop, { seconds: EVERY_S - (awayS % EVERY_S) - (asks ? haltS : 0), frameMs });
    await vi.advanceTimersByTimeAsync(0); // runs what is due between two frames
    looks.push(see());
  }
  return looks;
}

/** Compares two pages. Returns the aircraft that both know, but show in different places. */
export const findApart = (steady: readonly Look[], other: readonly Look[]): string[] =>
  steady.flatMap(({ places, known }, look) =>
    known.flatMap((id) => {
      const [here, there] = [places[id], other[look].places[id]];
      if (!other[look].known.includes(id) || (!here && !there)) return [];
      const metres = here && there ? here.distanceTo(there) : Number.NaN;
      return metres < SAME_PLACE_M ? [] : `look ${look}: ${id} ${Math.round(metres)} m`;
    }),
  );
