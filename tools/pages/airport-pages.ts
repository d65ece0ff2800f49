import type { Plugin } from 'vite';
import { renderAirportPage } from '../../app/src/scene/page/airport-page';

const airportCodeOf = (path: string) => /\/airports\/(\w{4})\.html$/.exec(path)?.[1];

/**
 * Renders the four airport pages from one template. Files such as public/airports/RCTP.html are empty: only their names
 * say which airport to show.
 */
export function airportPages(): Plugin[] {
  return [
    {
      name: 'airport-pages',
      transformIndexHtml: {
        order: 'pre',
        handler(html, { path }) {
          const icao = airportCodeOf(path);
          return icao ? renderAirportPage(icao) : html;
        },
      },
    },
    {
      name: 'airport-page-entry',
      apply: 'build',
      transformIndexHtml: {
        order: 'post',
        handler: (html, { path }) => (airportCodeOf(path) ? moveEntryToEnd(html) : html),
      },
    },
  ];
}

/**
 * Moves the page's main module back to the end of the body, and gives it its id again. Vite's build moves it into the
 * head and drops the id, but the watchdog script at the end of the body needs the id, and has to run before the module
 * can fail to load.
 */
function moveEntryToEnd(html: string): string {
  const scripts = html.match(/<script type="module"[^>]*><\/script>/g);
  const entry = scripts?.at(-1);
  if (!entry) throw new Error('The airport page lost its module');
  const entryWithId = entry.replace('<script', '<script id="scene-entry"');
  return html.replace(entry, '').replace('</body>', () => `  ${entryWithId}\n  </body>`);
}
