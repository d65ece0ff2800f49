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
import { simplifyLine, simplifyRing } from '../lib/plan';
import { createHeightLookup } from '../lib/terrain';
import { sampleGrid } from '../surroundings/elevation';
import { readCoast, rectangle } from '../surroundings/land-and-water';
import { CITY_BOUNDS, coarse, fromAirport, ICAO, isInCity } from './extent';

export const TERRAIN_RECORDS = ['terrain/rckh-60m.pack', 'terrain/rckh-300m.pack'];

const HORIZON: PlanBounds = [-95_400, 95_400, -95_400, 95_400];
const STEP_M = { city: 120, horizon: 600 };
const EXACT_M = { coast: 3, areas: 3, yards: 15, horizon: 150 };
/** Minimum area of drawn ponds and parks: `near` at the airport, plus `perMetre` for each metre of distance from it. */
const MIN_AREA_M2 = { near: 1500, perMetre: 0.7 };
const GREEN_USES = new Set(['grass', 'wood']);
const YARD_USES = new Set(['industrial', 'railway', 'pier']);

export type CityGround = Pick<KaohsiungCityData, 'landSurface' | 'waterSurface' | 'greenSurface' | 'yardSurface'>;

/**
 * Returns land, water, green areas and yards. Everything outside the coastline is sea, because heights do not tell:
 * some land is as low as the sea.
 */
export function planCityGround(): CityGround {
  const frame = rectangle(CITY_BOUNDS);
  const land = readCoast(CITY_BOUNDS, EXACT_M.coast, ICAO);
  const streams = readStreams().map(({ points, width }) => ({ points: simplifyLine(points, EXACT_M.areas), width }));
  const lakes = visibleAreas(readCityWaterAreas(ICAO).filter(({ kind }) => kind !== 'sea'));
  const inland = thin(intersectPolygons(unionPolygons(lakes, bufferLines(streams)), frame), 1);
  const water = unionPolygons(subtractPolygons(frame, land), inland);
  const green = visibleAreas(readCityLand(ICAO).filter(({ use }) => GREEN_USES.has(use)));
  const yards = readCityLand(ICAO).filter(({ use, points }) => YARD_USES.has(use) && isInCity(points));
  return {
    landSurface: shorten(land),
    waterSurface: shorten(subtractPolygons(water, readAirportWater())), // the airport's own data has its water
    greenSurface: shorten(
      subtractPolygons(intersectPolygons(unionPolygons(green), land), water, [[readGrounds(ICAO)]]),
    ),
    yardSurface: shorten(thin(unionPolygons(yards.map(ringsOf)), EXACT_M.yards)),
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
  const land = readCoast(HORIZON, EXACT_M.horizon, ICAO);
  const city = rectangle(CITY_BOUNDS);
  return {
    landSurface: shorten(subtractPolygons(land, city)),
    waterSurface: shorten(subtractPolygons(rectangle(HORIZON), land, city)),
    elevation: sampleGrid(HORIZON, STEP_M.horizon, (point) => Math.round(heightAt(point)), {
      airport_elevation,
      source,
    }),
  };
}

function visibleAreas(shapes: readonly Shape[]): PolygonSet {
  const isSeen = ({ points }: Shape) =>
    points.some((point) => isInCity([point])) &&
    Math.abs(signedArea(points)) > MIN_AREA_M2.near + MIN_AREA_M2.perMetre * fromAirport(points[0]);
  return thin(shapes.filter(isSeen).map(ringsOf), EXACT_M.areas);
}

function thin(polygons: PolygonSet, toleranceM: number): PolygonSet {
  return polygons.flatMap((rings) => {
    const [outline, ...holes] = rings.map((ring) => simplifyRing(ring, toleranceM));
    return outline ? [[outline, ...holes.filter((hole) => hole !== null)]] : [];
  });
}

const CRUMB_M2 = 40;

/** Removes the tiny rings that clipping leaves, and rounds to decimetres. */
const shorten = (polygons: PolygonSet): PolygonSet =>
  polygons
    .filter(([outline]) => isMoreThanCrumb(outline))
    .map((rings) => rings.filter(isMoreThanCrumb).map((ring) => ring.map(coarse)));

const isMoreThanCrumb = (ring: Polyline) => Math.abs(signedArea(ring)) > CRUMB_M2;
