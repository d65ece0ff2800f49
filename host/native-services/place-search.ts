import { readFileSync } from 'node:fs';
import { resolve } from 'node:path';
import { gunzipSync } from 'node:zlib';
import stationList from './stations.json';

export type Place = { id: string; name: string; address: string; latitude: number; longitude: number };
type Entry = Place & { words: string; rank: number };
type Feature = { properties: { name?: string }; geometry: { type: string; coordinates: unknown } };

const SOURCES = resolve(import.meta.dirname, '../../data/sources');
const LANDMARK_FILES = ['rctp', 'rcss', 'rckh', 'rcmq'].map((icao) => `osm/${icao}-buildings.geojson.gz`);
const MAX_RESULTS = 6;
const METRES_PER_DEGREE = 111_320;
/** Parts of one station or building share a name and lie next to each other. */
const SAME_PLACE_M = 400;

const OPERATORS: Readonly<Record<string, string>> = {
  TRA: '臺鐵',
  THSR: '高鐵',
  TYMC: '桃園捷運',
  TRTC: '臺北捷運',
  NTMC: '新北捷運',
  SANYING: '三鶯線',
  TMRT: '臺中捷運',
  KRTC: '高雄捷運',
  KLRT: '高雄輕軌',
  NTDLRT: '淡海輕軌',
  NTALRT: '安坑輕軌',
};

/** Stations, towns and named buildings round the airports, found by any part of their name. */
export function createPlaceSearch(readFeatures: (file: string) => Feature[] = readSource) {
  let entries: Entry[] | undefined;

  return (query: string): Place[] => {
    const wanted = normalise(query);
    if (!wanted) return [];
    entries ??= load(readFeatures); // some 5,000 names: only when somebody searches
    const found = entries
      .filter((entry) => entry.words.includes(wanted))
      .map((entry) => ({ entry, score: scoreOf(entry, wanted) }))
      .sort((a, b) => a.score - b.score);
    const results: Place[] = [];
    for (const { entry } of found) {
      const { words, rank, ...place } = entry;
      if (!results.some((other) => other.name === place.name && distanceM(other, place) < SAME_PLACE_M))
        results.push(place);
      if (results.length === MAX_RESULTS) break;
    }
    return results;
  };
}

/** The whole name first, then names that begin with the words; among equals stations, towns, buildings. */
function scoreOf({ name, rank }: Entry, wanted: string): number {
  const own = normalise(name);
  const match = own === wanted ? 0 : own.startsWith(wanted) ? 1 : 2;
  return match * 1000 + rank * 100 + Math.min(own.length, 99);
}

const normalise = (text: string): string => text.toLowerCase().replaceAll('臺', '台').replace(/\s+/g, '');

function load(readFeatures: (file: string) => Feature[]): Entry[] {
  const towns = readFeatures('island/places.geojson.gz').flatMap(({ properties: { name }, geometry }) =>
    name ? [{ name, ...centreOf(geometry) }] : [],
  );
  const townOf = (place: Position) =>
    towns.reduce((best, town) => (distanceM(town, place) < distanceM(best, place) ? town : best), towns[0]!)?.name ??
    '';

  const stations = stationList.stations.map((row): Entry => {
    const [operator, code, name, english, longitude, latitude] = row as [
      string,
      string,
      string,
      string,
      number,
      number,
    ];
    const full = name.endsWith('站') ? name : `${name}站`;
    const place = { latitude, longitude };
    return {
      id: `station:${operator}:${code || name}`,
      name: full,
      address: [OPERATORS[operator] ?? operator, code, townOf(place)].filter(Boolean).join(' · '),
      ...place,
      words: normalise(`${full} ${english} ${code}`),
      rank: 0,
    };
  });
  const districts = towns.map(
    (town): Entry => ({ id: `town:${town.name}`, address: '行政區', words: normalise(town.name), rank: 1, ...town }),
  );
  const landmarks = LANDMARK_FILES.flatMap(readFeatures).flatMap(({ properties: { name }, geometry }): Entry[] => {
    if (!name || name.length < 2) return [];
    const place = centreOf(geometry);
    const id = `building:${place.latitude.toFixed(5)},${place.longitude.toFixed(5)}`;
    return [{ id, name, address: townOf(place), ...place, words: normalise(name), rank: 2 }];
  });
  return [...stations, ...districts, ...landmarks];
}

type Position = { latitude: number; longitude: number };

function centreOf({ coordinates }: Feature['geometry']): Position {
  const numbers = [coordinates].flat(9) as number[];
  const mean = (offset: number) => {
    let sum = 0;
    for (let at = offset; at < numbers.length; at += 2) sum += numbers[at]!;
    return (sum * 2) / numbers.length;
  };
  return { longitude: mean(0), latitude: mean(1) };
}

function distanceM(a: Position, b: Position): number {
  const east = (a.longitude - b.longitude) * Math.cos((a.latitude * Math.PI) / 180);
  return Math.hypot(east, a.latitude - b.latitude) * METRES_PER_DEGREE;
}

const readSource = (file: string): Feature[] =>
  JSON.parse(gunzipSync(readFileSync(resolve(SOURCES, file))).toString('utf8')).features;
