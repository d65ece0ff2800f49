import type { Page } from 'playwright-core';

const MAP_UNITS_PER_KM = 1.37;
const MAX_SPEED_KM_S = 0.3;
const RESPONSE_ALLOWANCE_S = 1; // allowance for a busy page, which responds late
/**
 * An aircraft that has moved less than this counts as standing still. The map does not draw such small steps one by
 * one, but together when the next response arrives.
 */
const MIN_STEP_KM = 0.1;
/**
 * A runway card of the flights tab may list a flight up to this long before the airport's page shows it: both request
 * positions every 15 s, but not at the same moment.
 */
const MAX_LAG_S = 20;

/** Watches all aircraft on the island map, and reports those that jump or are there twice. */
export function watchMap(page: Page) {
  /**
   * Last position of each aircraft on the map. `movedAfter` is the time of the last check that found the aircraft
   * elsewhere. If it cannot have flown to its next position in the time since then, it has jumped.
   */
  const lastPositions = new Map<string, { x: number; y: number; movedAfter: number }>();
  const faults = new Set<string>();
  const movedIds = new Set<string>();
  let maxStepKm = 0;
  let checkedAt = Number.NEGATIVE_INFINITY;
  return {
    async check(elapsedS: number): Promise<void> {
      // The page returns the time together with the positions, because a busy page responds late.
      const { drawnAt, planes } = await page.evaluate(async () => {
        await new Promise(requestAnimationFrame);
        return {
          drawnAt: performance.now() / 1000,
          planes: Array.from(document.querySelectorAll<SVGGElement>('.island-plane'), (plane) => {
            const { e: x, f: y } = plane.transform.baseVal.getItem(0).matrix;
            return { id: plane.dataset['aircraft']!, x, y };
          }),
        };
      });
      const ids = new Set(planes.map(({ id }) => id));
      if (ids.size < planes.length) faults.add(`an aircraft is on the map twice after ${Math.round(elapsedS)} s`);
      for (const id of lastPositions.keys()) if (!ids.has(id)) lastPositions.delete(id);
      for (const { id, x, y } of planes) {
        const previous = lastPositions.get(id);
        const distanceKm = previous ? Math.hypot(x - previous.x, y - previous.y) / MAP_UNITS_PER_KM : 0;
        if (previous && distanceKm < MIN_STEP_KM) continue;
        // It is unknown how long a new aircraft has already been here, so its first step may have any length.
        const movedAfter = previous ? checkedAt : -Infinity;
        lastPositions.set(id, { x, y, movedAfter });
        if (!previous) continue;
        movedIds.add(id);
        maxStepKm = Math.max(maxStepKm, distanceKm);
        const maxDistanceKm = MAX_SPEED_KM_S * (drawnAt - previous.movedAfter + RESPONSE_ALLOWANCE_S);
        if (distanceKm > maxDistanceKm) faults.add(`${id} jumps ${distanceKm.toFixed(1)} km`);
      }
      checkedAt = drawnAt;
    },
    report: () => ({ faults: [...faults], moving: movedIds.size, maxStepKm }),
  };
}

/**
 * Checks the schedule board and the runway cards of the flights tab. A flight on a runway card must be in the scene of
 * its airport, too.
 */
export function watchFlightsTab(page: Page) {
  const rows = new Map<string, string>();
  const codesOnRunways = new Set<string>();
  const missingSince = new Map<string, number>();
  const faults = new Set<string>();
  let changes = 0;
  return {
    /**
     * Checks the lists of flights. `codesInScene` are the flights that an airport's page shows. If given, they are
     * compared with the runway cards, which must be those of the same airport.
     */
    async check(elapsedS: number, codesInScene: readonly string[] | undefined): Promise<void> {
      const listedRows = await page.$$eval('#home-flights .home-flight', (found) =>
        found.map((row) => [row.getAttribute('data-schedule')!, row.textContent!] as const),
      );
      if (new Map(listedRows).size < listedRows.length)
        faults.add(`a flight is listed twice after ${Math.round(elapsedS)} s`);
      const isFirstCheck = rows.size === 0;
      for (const [key, text] of listedRows) {
        if (!isFirstCheck && rows.get(key) !== text) changes += 1;
        rows.set(key, text);
      }
      const runwayCodes = await page.locator('#app-runway-cards .app-runway-flight strong').allTextContents();
      if (new Set(runwayCodes).size < runwayCodes.length) faults.add(`${runwayCodes[0]} is on two runways`);
      for (const code of runwayCodes) {
        codesOnRunways.add(code);
        if (!codesInScene) continue;
        if (codesInScene.includes(code)) {
          missingSince.delete(code);
          continue;
        }
        const missingSinceS = missingSince.get(code) ?? elapsedS;
        missingSince.set(code, missingSinceS);
        if (elapsedS - missingSinceS > MAX_LAG_S) faults.add(`${code} is on a runway, but not in the scene`);
      }
    },
    report: () => ({ faults: [...faults], changes, onRunways: [...codesOnRunways] }),
  };
}
