import type { Plugin } from 'vite';
import { renderAirportPage } from '../../app/src/scene/page/airport-page';

const airportOf = (path: string) => /\/airports\/(\w{4})\.html$/.exec(path)?.[1];

/** The four airport pages are one template; public/airports/RCTP.html and its sisters only name their airport. */
export function airportPages(): Plugin[] {
  return [
    {
      name: 'airport-pages',
      transformIndexHtml: {
        order: 'pre',
        handler(html, { path }) {
          const icao = airportOf(path);
          return icao ? renderAirportPage(icao) : html;
        },
      },
    },
    {
      name: 'airport-page-entry',
      apply: 'build',
      transformIndexHtml: {
        order: 'post',
        handler: (html, { path }) => (airportOf(path) ? keepEntryLast(html) : html),
      },
    },
  ];
}

/**
 * A build moves the page's module into the head and drops its id. The watchdog at the end of the body knows the
 * module by that id, and must be there before the module can fail to load.
 */
function keepEntryLast(html: string): string {
  const scripts = html.match(/<script type="module"[^>]*><\/script>/g);
  const entry = scripts?.at(-1);
  if (!entry) throw new Error('The airport page lost its module');
  const named = entry.replace('<script', '<script id="scene-entry"');
  return html.replace(entry, '').replace('</body>', () => `  ${named}\n  </body>`);
}
