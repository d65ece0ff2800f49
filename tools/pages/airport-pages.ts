import type { Plugin } from 'vite';
import { renderAirportPage } from '../../app/src/scene/page/airport-page';

/** The four airport pages are one template; public/airports/RCTP.html and its sisters only name their airport. */
export function airportPages(): Plugin {
  return {
    name: 'airport-pages',
    transformIndexHtml: {
      order: 'pre',
      handler(html, { path }) {
        const icao = /\/airports\/(\w{4})\.html$/.exec(path)?.[1];
        return icao ? renderAirportPage(icao) : html;
      },
    },
  };
}
