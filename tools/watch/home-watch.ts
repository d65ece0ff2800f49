import type { Page } from 'playwright-core';

const MAP_UNITS_PER_KM = 1.37;
const FASTEST_KM_S = 0.3;
const MARGIN_S = 1; // allowance for a busy page, which responds late
/**
 * The map skips steps that are too small to see. It catches up when the next response arrives, even if the aircraft is
 * waiting at that time.
 */
const UNSEEN_KM = 0.1;
/** Each page requests positions every 15 s, so one may know an aircraft that much earlier than the other. */
const NEWS_S = 20;

/** Follows all aircraft on the island map, and reports those that jump or are there twice. */
export function watchIsland(page: Page) {
  /**
   * Last position of each aircraft. An aircraft waits at its last report for the next one, and then makes up for that
   * time in a single step. So `movedAt` is not when it was seen to have moved, but the time of the check before that.
   * On a busy machine, checks are far apart.
   */
  const last = new Map<string, { x: number; y: number; movedAt: number }>();
  const faults = new Set<string>();
  const moved = new Set<string>();
  let maxLengthKm = 0;
  let lookedAt = Number.NEGATIVE_INFINITY;
  return {
    async look(startedAt: number): Promise<void> {
      // A busy page responds late, so it returns the time at which it drew the aircraft together with their positions.
      const { time, planes } = await page.evaluate(async () => {
        await new Promise(requestAnimationFrame);
        return {
          time: performance.now() / 1000,
          planes: Array.from(document.querySelectorAll<SVGGElement>('.island-plane'), (plane) => {
            const { e: x, f: y } = plane.transform.baseVal.getItem(0).matrix;
            return { id: plane.dataset['aircraft']!, x, y };
          }),
        };
      });
      const ids = new Set(planes.map(({ id }) => id));
      if (ids.size < planes.length) faults.add(`an aircraft is on the map twice after ${Math.round(startedAt)} s`);
      for (const id of last.keys()) if (!ids.has(id)) last.delete(id);
      for (const { id, x, y } of planes) {
        const before = last.get(id);
        const km = before ? Math.hypot(x - before.x, y - before.y) / MAP_UNITS_PER_KM : 0;
        if (before && km < UNSEEN_KM) continue;
        last.set(id, { x, y, movedAt: before ? lookedAt : -Infinity }); // unknown how long it has already waited
        if (!before) continue;
        moved.add(id);
        maxLengthKm = Math.max(maxLengthKm, km);
        if (km > FASTEST_KM_S * (time - before.movedAt + MARGIN_S)) faults.add(`${id} jumps ${km.toFixed(1)} km`);
      }
      lookedAt = time;
    },
    report: () => ({ faults: [...faults], moving: moved.size, longestKm: maxLengthKm }),
  };
}

/**
 * Checks the schedule board and the runway cards of the flights tab. A flight on a runway card must be in the scene of
 * its airport, too.
 */
export function watchFlights(page: Page) {
  const rows = new Map<string, string>();
  const onRunways = new Set<string>();
  const missingSince = new Map<string, number>();
  const faults = new Set<string>();
  let changes = 0;
  return {
    async look(time: number, inScene: readonly string[] | null): Promise<void> {
      const listed = await page.$$eval('#home-flights .home-flight', (found) =>
        found.map((row) => [row.getAttribute('data-schedule')!, row.textContent!] as const),
      );
      if (new Map(listed).size < listed.length) faults.add(`a flight is listed twice after ${Math.round(time)} s`);
      const isFirst = rows.size === 0;
      for (const [key, text] of listed) {
        if (!isFirst && rows.get(key) !== text) changes += 1;
        rows.set(key, text);
      }
      const named = await page.locator('#app-runway-cards .app-runway-flight strong').allTextContents();
      if (new Set(named).size < named.length) faults.add(`${named[0]} is on two runways`);
      for (const code of named) {
        onRunways.add(code);
        if (!inScene || inScene.includes(code)) missingSince.delete(code);
        else if (!missingSince.has(code)) missingSince.set(code, time);
        else if (time - missingSince.get(code)! > NEWS_S) faults.add(`${code} is on a runway, but not in the scene`);
      }
    },
    report: () => ({ faults: [...faults], changes, onRunways: [...onRunways] }),
  };
}
