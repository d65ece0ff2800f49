// @vitest-environment happy-dom
import { expect, test } from 'vitest';
import { AIRPORT_CODES } from '../../core/capabilities';
import { updateAdsbSourceCredit } from '../../runtime/requests/adsb-credit';
import { renderAirportPage } from './airport-page';

// Layers add these elements to the page themselves.
const MADE_LATER = new Set(['airport-music-panel']);

// Each airport code gives one run, so a failure names the airport whose markup broke.
test.each(AIRPORT_CODES)('%s: every id is unique, and every element that is referred to exists', (icao) => {
  const template = document.createElement('template');
  // Only what is inside the body is parsed; the s flag lets the dot match across line breaks.
  // Content of a template is inert, so the page's scripts do not run here.
  template.innerHTML = /<body[^>]*>(.*)<\/body>/s.exec(renderAirportPage(icao))![1];
  const page = template.content;
  const ids = [...page.querySelectorAll('[id]')].map((element) => element.id);
  // indexOf finds the first place of an id, so an id at a later index is a repeat and lands in the
  // list.
  expect(ids.filter((id, index) => ids.indexOf(id) !== index)).toEqual([]);

  // One attribute may hold several ids separated by spaces, so each value is split before the
  // lookup.
  const references = ['aria-controls', 'aria-labelledby', 'for'].flatMap((name) =>
    [...page.querySelectorAll(`[${name}]`)].flatMap((element) => element.getAttribute(name)!.split(' ')),
  );
  // Without this lower bound, a selector that matched nothing would leave an empty list and let
  // the next check pass.
  expect(references.length).toBeGreaterThan(10);
  expect(references.filter((id) => !ids.includes(id) && !MADE_LATER.has(id))).toEqual([]);

  // A title alone does not count as a name here; disabled buttons are left out.
  const nameless = [...page.querySelectorAll('button, a')].filter(
    (element) =>
      !element.textContent?.trim() && !element.getAttribute('aria-label') && !element.hasAttribute('disabled'),
  );
  // The scene fills in the text of these three.
  expect(nameless.map(({ id }) => id)).toEqual(['restore-follow', 'traffic-source']);
  // Parsing the embedded JSON also proves that its escaping of angle brackets is undone on
  // reading.
  expect(JSON.parse(page.querySelector('#scene-capabilities')!.textContent!).airport).toBe(icao);
});

test('offers only what the airport has', () => {
  const has = (icao: string, id: string) => renderAirportPage(icao).includes(`id="${id}"`);
  // The expected values follow the order of AIRPORT_CODES, so reordering that list changes these
  // rows too.
  expect(AIRPORT_CODES.map((icao) => has(icao, 'apm-panel'))).toEqual([true, false, false, false]);
  expect(AIRPORT_CODES.map((icao) => has(icao, 'metro-button'))).toEqual([true, true, true, false]);
  expect(AIRPORT_CODES.map((icao) => has(icao, 'boarding-sound'))).toEqual([true, true, true, false]);
  expect(() => renderAirportPage('KLAX')).toThrow();
});

test('names the service that collects positions on pages that show them', () => {
  // The match takes just the footer, which holds the credit element that the update looks for.
  document.body.innerHTML = /<footer class="map-footer">.*<\/footer>/s.exec(renderAirportPage('RCKH'))![0];
  const credit = document.querySelector<HTMLElement>('[data-app-ferrowind-credit]')!;
  expect(credit.hidden).toBe(true);
  updateAdsbSourceCredit({ sources: [{ source: 'Ferrowind', collection_mode: 'azure-tailscale' }] });
  expect(credit.hidden).toBe(false);
});
