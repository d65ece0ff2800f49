/*
 * Turns map and terrain records into the flat surfaces and height grids of the city and of the
 * wider land and sea around it. The city's surfaces come from polygon arithmetic: land is read
 * first, the sea is what remains of the frame, and lakes and streams are then added to the water.
 * The horizon leaves out the city's rectangle, so the two do not cover the same ground. It also
 * takes the airport height and source from the city's elevation record, which therefore has to be
 * planned first.
 */
import type {
  KaohsiungCityData,
  KaohsiungCityElevation,
  KaohsiungHorizonData,
} from '../../app/src/airports/kaohsiung/city/records';
import { type PlanBounds, type PolygonSet, type Polyline, signedArea } from '../../app/src/core/plan';
import { readGrounds } from '../airports/grounds';
import { readAirportWater, readStreams } from '../airports/kaohsiung/water';
import { readCityLand, readCityWaterAreas } from '../lib/city-map';
import { sourceLinks } from '../lib/credits';
import { bufferLines, intersectPolygons, subtractPolygons, unionPolygons } from '../lib/offset';
import { ringsOf, type Shape } from '../lib/packing';
import { simplifyLine, simplifyPolygons } from '../lib/plan';
import { createHeightLookup } from '../lib/terrain';
import { sampleGrid } from '../surroundings/elevation';
import { readLandAreas, rectangle } from '../surroundings/land-and-water';
import { CITY_BOUNDS, distanceFromRunway, ICAO, isInCity, roundToDecimetres } from './extent';

export const TERRAIN_RECORDS = ['terrain/rckh-60m.pack', 'terrain/rckh-300m.pack'];

/**
 * Each side is 190,800 m long, which is exactly 318 of the horizon's 600 m steps.
 */
const HORIZON: PlanBounds = [-95_400, 95_400, -95_400, 95_400];
const STEP_M = { city: 120, horizon: 600 };
const TOLERANCE_M = { coast: 3, areas: 3, yards: 15, horizon: 150 };
/** Minimum area of drawn ponds and parks: `near` at the airport, plus `perMetre` for each metre of distance from it. */
const MIN_AREA_M2 = { near: 1500, perMetre: 0.7 };
const GREEN_USES = new Set(['grass', 'wood']);
const YARD_USES = new Set(['industrial', 'railway', 'pier']);

export type CityGround = Pick<KaohsiungCityData, 'landSurface' | 'waterSurface' | 'greenSurface' | 'yardSurface'>;

/**
 * Returns land, water, green areas and yards. The sea is everything outside the mapped coastline. Heights cannot show
 * where it is, because some land is as low as the sea.
 */
export function planCityGround(): CityGround {
  const frame = rectangle(CITY_BOUNDS);
  const land = readLandAreas(CITY_BOUNDS, TOLERANCE_M.coast, ICAO);
  const streams = readStreams().map(({ points, width }) => ({
    points: simplifyLine(points, TOLERANCE_M.areas),
    width,
  }));
  const lakes = selectVisibleAreas(readCityWaterAreas(ICAO).filter(({ kind }) => kind !== 'sea'));
  // A lake is selected if a single point of it lies in the city, so it can reach past the frame
  // and has to be clipped here.
  const inland = simplifyPolygons(intersectPolygons(unionPolygons(lakes, bufferLines(streams)), frame), 1);
  // Inland water is not cut out of `land`, so a lake is part of both the land and the water
  // surface. Only the green areas have the water removed.
  const water = unionPolygons(subtractPolygons(frame, land), inland);
  const green = selectVisibleAreas(readCityLand(ICAO).filter(({ use }) => GREEN_USES.has(use)));
  const yards = readCityLand(ICAO).filter(({ use, points }) => YARD_USES.has(use) && isInCity(points));
  return {
    landSurface: compactPolygons(land),
    // The airport's own data contains the water at the airport.
    waterSurface: compactPolygons(subtractPolygons(water, readAirportWater())),
    greenSurface: compactPolygons(
      subtractPolygons(intersectPolygons(unionPolygons(green), land), water, [[readGrounds(ICAO)]]),
    ),
    yardSurface: compactPolygons(simplifyPolygons(unionPolygons(yards.map(ringsOf)), TOLERANCE_M.yards)),
  };
}

export function planCityElevation(): KaohsiungCityElevation {
  const heightAt = createHeightLookup(ICAO);
  const [{ title, url, date }] = sourceLinks(TERRAIN_RECORDS[0]);
  const description = { airport_elevation: Math.round(heightAt([0, 0])), source: url };
  return { ...sampleGrid(CITY_BOUNDS, STEP_M.city, heightAt, description), credit: title, sampled_at: date! };
}

export function planHorizon({ airport_elevation, source }: KaohsiungCityElevation): KaohsiungHorizonData {
  const heightAt = createHeightLookup(ICAO, ['rckh-300m']);
  const land = readLandAreas(HORIZON, TOLERANCE_M.horizon, ICAO);
  const city = rectangle(CITY_BOUNDS);
  return {
    landSurface: compactPolygons(subtractPolygons(land, city)),
    waterSurface: compactPolygons(subtractPolygons(rectangle(HORIZON), land, city)),
    elevation: sampleGrid(HORIZON, STEP_M.horizon, (point) => Math.round(heightAt(point)), {
      airport_elevation,
      source,
    }),
  };
}

function selectVisibleAreas(shapes: readonly Shape[]): PolygonSet {
  // The area limit grows with distance: 1000 m from the runway a shape needs more than 1500 + 0.7
  // × 1000 = 2200 m². The distance is that of the first point only. The sign of the area depends
  // on the direction of the ring, hence `Math.abs`.
  const isVisible = ({ points }: Shape) =>
    points.some((point) => isInCity([point])) &&
    Math.abs(signedArea(points)) > MIN_AREA_M2.near + MIN_AREA_M2.perMetre * distanceFromRunway(points[0]);
  return simplifyPolygons(shapes.filter(isVisible).map(ringsOf), TOLERANCE_M.areas);
}

/**
 * A polygon whose outline is not above this limit disappears with its holes. In a larger one,
 * holes up to this size are filled.
 */
const MIN_RING_M2 = 40;

/** Removes the tiny rings that clipping leaves, and rounds to decimetres. */
const compactPolygons = (polygons: PolygonSet): PolygonSet =>
  polygons
    .filter(([outline]) => isLargeEnough(outline))
    .map((rings) => rings.filter(isLargeEnough).map((ring) => ring.map(roundToDecimetres)));

const isLargeEnough = (ring: Polyline) => Math.abs(signedArea(ring)) > MIN_RING_M2;
