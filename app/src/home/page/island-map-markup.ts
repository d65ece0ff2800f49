/*
 * Draws the map of airports as one SVG in layers: sea, land, relief, night lights, shades, names,
 * aircraft and finally airports, which stay on top because SVG paints in document order. The path
 * `regional-land` starts without a shape. The coastline, the sea mask and the clip of the relief
 * all refer to it by id, so setting it once updates all three. The background pictures have
 * `data-href` instead of `href`, so the browser loads none of them until a script sets the
 * address.
 */
import { projectToMap } from '../map/boxes';
import { AVAILABLE_AIRPORTS, SOON, UPCOMING_AIRPORTS } from './airport-table';

// Coordinates are in map units, see `projectToMap`.

/** The area covered by the land's outline and by the background pictures (sea floor, relief and night lights). */
export const MAP_EXTENT = { x: -1848, y: -2025, width: 4900, height: 4500 };
/**
 * Shows x from 0 to 720 and y from -40 to 800, a small part of `MAP_EXTENT`. The rest leaves room
 * for moving and zooming out.
 */
const INITIAL_VIEW_BOX = '0 -40 720 840';
/**
 * The mask, the pictures and the shades share these attributes, so they cover exactly the same
 * area. A different value on one of them would shift it against the coastline.
 */
const EXTENT_ATTRIBUTES = `x="${MAP_EXTENT.x}" y="${MAP_EXTENT.y}" width="${MAP_EXTENT.width}" height="${MAP_EXTENT.height}"`;

/**
 * x, then y, in map units.
 */
type Point = readonly [number, number];

/**
 * Each airport in `UPCOMING_AIRPORTS` needs a position here, otherwise rendering throws. Available
 * airports are placed by latitude and longitude instead.
 */
const UPCOMING_DOTS: Record<string, Point> = {
  RCNN: [280.84, 532.44],
  RCYU: [478.52, 371.53],
  RCFN: [406.25, 561.77],
  RCQC: [199.92, 439.69],
  RCBS: [22.26, 310.81],
  RCFG: [246.17, 51.05],
  RCMT: [252.38, 41.38],
  RCKU: [306.68, 455.61],
  RCKW: [354.2, 668.84],
  RCLY: [466.9, 670.95],
  RCGI: [457.24, 573.91],
  RCCM: [170.46, 493.03],
  RCWA: [182.5, 469.63],
};

/** Boxes for the names of airports with a 3D page. labels.ts keeps their size on the screen constant. */
const LABEL_BOX = { width: 220, height: 114, radius: 16 };

/**
 * Positions of the labels of airports that have no 3D page yet. Airports that are missing here get no label, because
 * the map has no room for it. `text` is the position of the name, and `leader` the end of the line from the airport's
 * dot.
 */
const UPCOMING_LABELS: Record<string, { text: Point; leader: Point }> = {
  RCYU: { text: [495, 365], leader: [550, 385] },
  RCFN: { text: [480, 520], leader: [535, 540] },
  RCQC: { text: [45, 415], leader: [100, 435] },
  RCBS: { text: [18, 280], leader: [73, 300] },
  RCFG: { text: [85, 35], leader: [140, 55] },
};

/**
 * With `userSpaceOnUse` the two points are map units, not fractions of the painted shape. The warm
 * colour lies at the first point, so sunset glows in the west, from x = -250, and sunrise in the
 * east, from x = 800. Beyond the points the end colours continue.
 */
const twilightGradientMarkup = (id: string, [x1, y1]: Point, [x2, y2]: Point) =>
  `<linearGradient id="${id}" gradientUnits="userSpaceOnUse" x1="${x1}" y1="${y1}" x2="${x2}" y2="${y2}">
            <stop offset="0" stop-color="#e9a16b" stop-opacity="0.8" />
            <stop offset="0.5" stop-color="#9c718f" stop-opacity="0.25" />
            <stop offset="1" stop-color="#334166" stop-opacity="0.5" />
          </linearGradient>`;

const lineMarkup = (className: string, [x1, y1]: Point, [x2, y2]: Point) =>
  `<line class="${className}" x1="${x1}" y1="${y1}" x2="${x2}" y2="${y2}" />`;

/**
 * A link, so the airport opens without scripts. The line comes first, so that the dot and the
 * label box cover its ends.
 */
function availableAirportMarkup({
  icao,
  iata,
  name,
  lat,
  lon,
  islandLabel,
}: (typeof AVAILABLE_AIRPORTS)[number]): string {
  // The longitude comes first, unlike in the argument lists elsewhere.
  const position = projectToMap(lon, lat);
  // Two decimals keep the markup short and match the precision of `UPCOMING_DOTS`. `Number` drops
  // trailing zeros, so "412.50" becomes 412.5.
  const x = Number(position.x.toFixed(2));
  const y = Number(position.y.toFixed(2));
  // The top left corner of the label box. For a corner at (100, 200) the line ends at the centre
  // (210, 257), the name stands at (120, 248) and the code 36 units lower at y = 284, above the
  // lower edge at 314.
  const [labelLeft, labelTop] = islandLabel;
  const { width, height, radius } = LABEL_BOX;
  const textLeft = labelLeft + 20;
  return `<a class="map-airport" data-map-airport="${icao}" href="/?airport=${icao}" aria-label="進入${name} ${iata}立體場景">
            ${lineMarkup('airport-leader', [x, y], [labelLeft + width / 2, labelTop + height / 2])}
            <circle class="airport-halo" cx="${x}" cy="${y}" r="15" />
            <circle class="airport-dot" cx="${x}" cy="${y}" r="6" />
            <rect class="airport-label-bg" x="${labelLeft}" y="${labelTop}" width="${width}" height="${height}" rx="${radius}" />
            <text class="airport-label" x="${textLeft}" y="${labelTop + 48}">${name}<tspan class="airport-label-code" x="${textLeft}" dy="36">${iata}</tspan><tspan class="airport-label-enter" dx="16">進入機場 ↗</tspan></text>
          </a>`;
}

/**
 * Not a link, because there is no page to open. The dot is drawn last and covers the start of the
 * line.
 */
function upcomingAirportMarkup({ icao, iata, name }: (typeof UPCOMING_AIRPORTS)[number]): string {
  const [x, y] = UPCOMING_DOTS[icao]!;
  // Undefined for airports without room for a label, although the type does not say so. They get
  // only the dot and the title, which browsers show as a tooltip.
  const label = UPCOMING_LABELS[icao];
  // Repeating `x` in the inner element starts a new line at the left edge of the name. For RCYU
  // the name stands at y = 365 and the code at 382, while the line ends just below at (550, 385).
  const labelMarkup = label
    ? `
            ${lineMarkup('upcoming-leader', [x, y], label.leader)}
            <text class="upcoming-label" x="${label.text[0]}" y="${label.text[1]}">${name}<tspan class="upcoming-label-code" x="${label.text[0]}" dy="17">${iata} · ${SOON}</tspan></text>`
    : '';
  return `<g class="upcoming-airport" data-upcoming-airport="${icao}" aria-label="${name} · ${SOON}">
            <title>${name} ${iata} · ${SOON}</title>${labelMarkup}
            <circle class="upcoming-dot" cx="${x}" cy="${y}" r="4" />
          </g>`;
}

/** Taiwan and the surrounding sea as an SVG. drawLandOutline() adds the outline of the land later. */
export const renderIslandMap = (): string => `<svg
        id="island-picture"
        class="island-picture"
        viewBox="${INITIAL_VIEW_BOX}"
        role="group"
        aria-label="台灣機場地圖"
      >
        <defs>
          <path id="regional-land" fill-rule="evenodd" clip-rule="evenodd" />
          <clipPath id="map-land-clip"><use href="#regional-land" clip-rule="evenodd" /></clipPath>
          <mask id="map-sea-mask" maskUnits="userSpaceOnUse" ${EXTENT_ATTRIBUTES}>
            <rect ${EXTENT_ATTRIBUTES} fill="#fff" />
            <use href="#regional-land" fill="#000" />
          </mask>
          <clipPath id="map-aircraft-clip"><rect x="0" y="0" width="720" height="740" /></clipPath>
          <linearGradient id="map-land-fill" x1="0" y1="0" x2="1" y2="1">
            <stop class="land-start" offset="0" />
            <stop class="land-end" offset="1" />
          </linearGradient>
          ${twilightGradientMarkup('map-sunset-fill', [-250, 0], [800, 260])}
          ${twilightGradientMarkup('map-sunrise-fill', [800, 0], [-250, 260])}
        </defs>
        <image class="map-ocean" data-href="/static/data/regional-ocean.webp" ${EXTENT_ATTRIBUTES} preserveAspectRatio="none" mask="url(#map-sea-mask)" />
        <use class="coastline" href="#regional-land" />
        <image class="map-terrain" data-href="/static/data/regional-relief.webp" ${EXTENT_ATTRIBUTES} preserveAspectRatio="none" clip-path="url(#map-land-clip)" />
        <image class="map-night" data-href="/static/data/regional-night.webp" ${EXTENT_ATTRIBUTES} preserveAspectRatio="none" />
        <rect class="map-twilight" ${EXTENT_ATTRIBUTES} />
        <rect class="map-weather-shade" ${EXTENT_ATTRIBUTES} fill="#152b3d" />
        <g class="map-names" aria-hidden="true">
          <text x="150" y="328">台 灣 海 峽</text>
          <text class="is-vertical" x="660" y="450">太平洋</text>
        </g>
        <g class="map-north" transform="translate(750 160)" aria-hidden="true">
          <path d="M0 -22 8 4 0 -2 -8 4z" />
          <text y="24">N</text>
        </g>
        <g id="island-aircraft" class="island-aircraft" clip-path="url(#map-aircraft-clip)" pointer-events="none"></g>
        <g class="map-airports">
          ${AVAILABLE_AIRPORTS.map(availableAirportMarkup).join('\n          ')}
          ${UPCOMING_AIRPORTS.map(upcomingAirportMarkup).join('\n          ')}
        </g>
        <g class="map-scale" transform="translate(540 665)" aria-hidden="true">
          <path d="M0 -5V0H140V-5" />
          <text y="18">0</text>
          <text class="is-end" x="140" y="18">100 km</text>
        </g>
      </svg>`;
