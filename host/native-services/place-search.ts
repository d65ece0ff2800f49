import placeList from './places.json';

type Place = { id: string; name: string; address: string; latitude: number; longitude: number };
type Entry = Place & { searchText: string; rank: number };

const MAX_RESULTS = 6;
const TOWN_RANK = 2;
/**
 * Two entries with the same name are one place if they are at most this far apart. Stations have an entry for each
 * line, and buildings one for each part.
 */
const SAME_PLACE_DEG = 0.004;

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

/**
 * Creates the search for stations, towns and named buildings near the airports. It matches any part of a name. For an
 * address, it finds the town.
 */
export function createPlaceSearch() {
  const entries = createEntries();

  /**
   * Returns the town that an address names first. Later matches may be street names that contain another town's name.
   */
  const townOf = (address: string) =>
    entries
      .filter(({ rank, searchText }) => rank === TOWN_RANK && address.includes(searchText))
      .sort((a, b) => address.indexOf(a.searchText) - address.indexOf(b.searchText))
      .slice(0, 1);

  return (query: string): Place[] => {
    const searchWords = normalizeName(query);
    if (!searchWords) return [];
    const named = entries.filter(({ searchText }) => searchText.includes(searchWords));
    const found = (named.length ? named : townOf(searchWords))
      .map((entry) => ({ entry, score: scoreOf(entry, searchWords) }))
      .sort((a, b) => a.score - b.score);
    const results: Place[] = [];
    for (const { entry } of found) {
      const { searchText, rank, ...place } = entry;
      const isListed = results.some((other) => other.name === place.name && distance(other, place) < SAME_PLACE_DEG);
      if (!isListed) results.push(place);
      if (results.length === MAX_RESULTS) break;
    }
    return results;
  };
}

/**
 * Returns a score by which results are sorted, the best ones first: airports, then exact names, then names that begin
 * with the query, then all others. Of equally good names, stations come before towns and buildings.
 */
function scoreOf({ name, rank }: Entry, wanted: string): number {
  const normalizedName = normalizeName(name);
  if (rank === 0) return 0;
  const match = normalizedName === wanted ? 0 : normalizedName.startsWith(wanted) ? 1 : 2;
  return match * 1000 + rank * 100 + Math.min(normalizedName.length, 99);
}

/** Makes different spellings of a name equal, such as 台中車站, 臺中火車站 and 臺中站. */
const normalizeName = (text: string): string =>
  text
    .toLowerCase()
    .replaceAll('臺', '台')
    .replace(/\s+/g, '')
    .replace(/(火車|高鐵|捷運|車)站/g, '站');

function createEntries(): Entry[] {
  const towns = (placeList.towns as Named[]).map(([name, longitude, latitude]) => ({ name, longitude, latitude }));
  const townOf = (place: Position) =>
    towns.reduce((best, town) => (distance(town, place) < distance(best, place) ? town : best)).name;

  const stations = (placeList.stations as Station[]).map(
    ([operator, code, name, english, longitude, latitude]): Entry => {
      const full = name.endsWith('站') ? name : `${name}站`;
      const place = { latitude, longitude };
      return {
        id: `station:${operator}:${code || name}`,
        name: full,
        address: [OPERATORS[operator] ?? operator, code, townOf(place)].filter(Boolean).join(' · '),
        ...place,
        searchText: normalizeName(`${OPERATORS[operator] ?? ''}${full} ${english} ${code}`),
        rank: 1,
      };
    },
  );
  const districts = towns.map(
    (town): Entry => ({
      id: `town:${town.name}`,
      address: '行政區',
      searchText: normalizeName(town.name),
      rank: TOWN_RANK,
      ...town,
    }),
  );
  const buildings = (placeList.buildings as Named[]).map(([name, longitude, latitude]): Entry => {
    const place = { latitude, longitude };
    const id = `building:${latitude},${longitude}`;
    return { id, name, address: townOf(place), ...place, searchText: normalizeName(name), rank: 3 };
  });
  const airports = (placeList.airports as Airport[]).map(([name, longitude, latitude, otherNames]): Entry => {
    const place = { latitude, longitude };
    return {
      id: `airport:${name}`,
      name,
      address: townOf(place),
      ...place,
      searchText: normalizeName(name + otherNames),
      rank: 0,
    };
  });
  return [...airports, ...stations, ...districts, ...buildings];
}

type Named = [name: string, longitude: number, latitude: number];
type Airport = [...Named, otherNames: string];
type Station = [operator: string, code: string, name: string, english: string, longitude: number, latitude: number];
type Position = { latitude: number; longitude: number };

/** Returns the distance between two positions, in degrees of latitude. */
const distance = (a: Position, b: Position): number =>
  Math.hypot((a.longitude - b.longitude) * Math.cos((a.latitude * Math.PI) / 180), a.latitude - b.latitude);
