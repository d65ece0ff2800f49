import { clamp } from '../../core/clamp';
import type { ViewBox } from '../../runtime/page/navigation-memory';

// A box is a rectangle of the island map, in map units: 140 per degree of longitude, 150 per degree of latitude.

export type MapSize = { width: number; height: number };
export type Point = { x: number; y: number };

/** Converts degrees to map units. */
export const projectToMap = (longitude: number, latitude: number): Point => ({
  x: (longitude - 118.2) * 140,
  y: (26.5 - latitude) * 150,
});

/**
 * The overview shows at least `width` × `height` map units. The point (`centreX`, `centreY`) appears in the part of
 * the map that nothing covers: horizontally in the middle, vertically at `centreHeightShare` of the height.
 */
const OVERVIEW = { width: 720, height: 840, centreX: 360, centreY: 400, centreHeightShare: 0.52 };
/** Minimum width for the desktop layout, where a column of notes covers one side of the map. */
export const MIN_WIDE_LAYOUT_PX = 1200;
const SIDE_COLUMN_PX = 398;
const NORTH_MARGIN_PX = 12;

const moveInside = (box: ViewBox, bounds: ViewBox): ViewBox => ({
  ...box,
  x: clamp(box.x, bounds.x, bounds.x + bounds.width - box.width),
  y: clamp(box.y, bounds.y, bounds.y + bounds.height - box.height),
});

export type OverviewOptions = {
  /** Height of the cards that cover the lower edge of the map, px. */
  carouselHeight?: number;
  /** Maximum distance by which the island is moved up from the cards, px. */
  focusLift?: number;
  /** y of the northernmost airport, in map units. It stays visible when the island is moved up. */
  northY?: number;
};

/** Returns the box that fits the whole island into the uncovered part of the map, or null if the map has no size. */
export function overviewBox(
  map: MapSize,
  extent: ViewBox,
  { carouselHeight = 0, focusLift: wantedShiftUpPx = 0, northY: northernmostAirportY = 0 }: OverviewOptions = {},
): ViewBox | null {
  if (!(map.width > 0 && map.height > 0)) return null;
  const uncoveredPx = {
    width: map.width >= MIN_WIDE_LAYOUT_PX ? map.width - SIDE_COLUMN_PX : map.width,
    height: Math.max(1, map.height - Math.max(0, carouselHeight)),
  };
  const unitsPerPx = overviewScale(map, uncoveredPx, extent);
  const box = {
    x: OVERVIEW.centreX - uncoveredPx.width * unitsPerPx * 0.5,
    y: OVERVIEW.centreY - uncoveredPx.height * unitsPerPx * OVERVIEW.centreHeightShare,
    width: map.width * unitsPerPx,
    height: map.height * unitsPerPx,
  };
  const airportBelowTopPx = (northernmostAirportY - box.y) / unitsPerPx;
  const maxShiftUpPx = Math.max(0, airportBelowTopPx - NORTH_MARGIN_PX);
  const shiftUpPx = clamp(wantedShiftUpPx, 0, maxShiftUpPx);
  const shiftedBox = { ...box, y: box.y + shiftUpPx * unitsPerPx }; // a box further down shows the island further up
  return moveInside(shiftedBox, extent);
}

/**
 * Returns the map units per pixel with which the whole island fits into the uncovered part of the map. They are
 * limited, so that the map shows nothing beyond its extent.
 */
function overviewScale(map: MapSize, uncoveredPx: MapSize, extent: ViewBox): number {
  const neededUnitsPerPx = Math.max(OVERVIEW.width / uncoveredPx.width, OVERVIEW.height / uncoveredPx.height);
  return Math.min(neededUnitsPerPx, extent.width / map.width, extent.height / map.height);
}

const centreOf = ({ x, y, width, height }: ViewBox): Point => ({ x: x + width / 2, y: y + height / 2 });

/**
 * Returns a box whose size is multiplied by `factor`: below 1, the map zooms in. Its centre is `newCentre`, by default
 * that of the old box. If there are bounds, the result is moved inside them.
 */
export function zoomBox(box: ViewBox, factor: number, newCentre: Point = centreOf(box), bounds?: ViewBox): ViewBox {
  const width = box.width * factor;
  const height = box.height * factor;
  const zoomed = { x: newCentre.x - width / 2, y: newCentre.y - height / 2, width, height };
  return bounds ? moveInside(zoomed, bounds) : zoomed;
}

/** Enlarges a box around its centre, at most to the size of the bounds. */
export function enlargeBox(box: ViewBox, factor: number, bounds: ViewBox): ViewBox {
  const allowedFactor = Math.min(factor, bounds.width / box.width, bounds.height / box.height);
  return zoomBox(box, allowedFactor, undefined, bounds);
}

const ROUNDING = 0.01;

export const containsBox = (outer: ViewBox, inner: ViewBox): boolean =>
  inner.x >= outer.x - ROUNDING &&
  inner.y >= outer.y - ROUNDING &&
  inner.x + inner.width <= outer.x + outer.width + ROUNDING &&
  inner.y + inner.height <= outer.y + outer.height + ROUNDING;

export function readViewBox(picture: Element): ViewBox {
  const [x = 0, y = 0, width = 0, height = 0] = (picture.getAttribute('viewBox') ?? '').split(/[\s,]+/).map(Number);
  return { x, y, width, height };
}
