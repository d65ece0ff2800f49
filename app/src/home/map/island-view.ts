import { rememberHomeDeparture, type ViewBox } from '../../runtime/page/navigation-memory';
import { type MapSize, MIN_WIDE_LAYOUT_PX, overviewBox, type Point, readViewBox } from './boxes';

/** On narrow screens, the island is moved up from the cards below it by this distance, if there is room. */
const ISLAND_SHIFT_UP_PX = 36;

/** Returns the elements of the island map, the positions of its airports, and functions that measure the map. */
export function createIslandView(document: Document) {
  const island = document.getElementById('island-map');
  const picture = document.getElementById('island-picture') as SVGSVGElement | null;
  const extentScript = document.getElementById('regional-map-extent');
  if (!island || !picture || !extentScript) return null;
  const extent = JSON.parse(extentScript.textContent!) as ViewBox;
  const dots = new Map([...picture.querySelectorAll<SVGElement>('.airport-dot, .upcoming-dot')].map(readAirportDot));
  const northernmostY = Math.min(...[...dots.values()].map(({ y }) => y));

  const mapSize = (): MapSize => ({ width: island.clientWidth, height: island.clientHeight });

  /** Returns the section that the map shows while no animation runs, or null while the map has no size. */
  function calculateOverviewBox(): ViewBox | null {
    const carouselHeight = document.getElementById('airport-carousel')?.offsetHeight ?? 0;
    const map = mapSize();
    const areCardsBelowIsland = carouselHeight > 0 && map.width < MIN_WIDE_LAYOUT_PX;
    const focusLift = areCardsBelowIsland ? ISLAND_SHIFT_UP_PX : 0;
    return overviewBox(map, extent, { carouselHeight, focusLift, northY: northernmostY });
  }

  return { island, picture, extent, dots, mapSize, calculateOverviewBox };
}

/** Stores the visible part of the map, so that the map can zoom out to it when the user returns from the airport. */
export function rememberIslandView(document: Document, airport: string): void {
  const island = document.getElementById('island-map');
  const picture = document.getElementById('island-picture');
  if (!island || !picture) return;
  const { clientWidth: width, clientHeight: height } = island;
  rememberHomeDeparture(() => sessionStorage, { airport, box: readViewBox(picture), width, height });
}

/** Returns an airport's code and the position of its dot. */
function readAirportDot(dot: SVGElement): [string, Point] {
  const { mapAirport, upcomingAirport } = dot.closest<SVGElement>('g, a')!.dataset;
  return [(mapAirport ?? upcomingAirport)!, { x: Number(dot.getAttribute('cx')), y: Number(dot.getAttribute('cy')) }];
}
