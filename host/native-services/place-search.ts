import placeList from './places.json';

type Place = { id: string; name: string; address: string; latitude: number; longitude: number };
/** `searchText` has all normalized names of the place. */
type Entry = Place & { searchText: string; rank: number };

const MAX_RESULTS = 6;
/** Of equally good matches, those with a lower rank come first. */
const RANKS = { airport: 0, station: 1, town: 2, building: 3 };
// Results are sorted by the sum of their penalties, the lowest first. The penalties are so far apart that the kind of
// match decides first, then the rank, and the length of the name last.
const RANK_PENALTY = 100;
const MATCH_PENALTIES = { wholeName: 0, start: 1000, other: 2000 };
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
  function findFirstTownIn(address: string): Entry | undefined {
    const towns = entries.filter(({ rank, searchText }) => rank === RANKS.town && address.includes(searchText));
    towns.sort((a, b) => address.indexOf(a.searchText) - address.indexOf(b.searchText));
    return towns[0];
  }

  return function searchPlaces(query: string): Place[] {
    const normalizedQuery = normalizeName(query);
    if (!normalizedQuery) return [];
    const matches = entries.filter(({ searchText }) => searchText.includes(normalizedQuery));
    if (matches.length) {
      const penalties = new Map(matches.map((entry) => [entry, penaltyOf(entry, normalizedQuery)]));
      matches.sort((a, b) => penalties.get(a)! - penalties.get(b)!);
      return selectResults(matches);
    }
    const town = findFirstTownIn(normalizedQuery);
    return town ? selectResults([town]) : [];
  };
}

/** Returns the first matches as places. Leaves out entries for places that are already listed. */
function selectResults(matches: readonly Entry[]): Place[] {
  const results: Place[] = [];
  for (const { searchText, rank, ...place } of matches) {
    const isListed = results.some((other) => other.name === place.name && distance(other, place) < SAME_PLACE_DEG);
    if (!isListed) results.push(place);
    if (results.length === MAX_RESULTS) break;
  }
  return results;
}

/** Returns the value by which results are sorted. Airports come first, however well their names match. */
function penaltyOf({ name, rank }: Entry, normalizedQuery: string): number {
  if (rank === RANKS.airport) return 0;
  const normalizedName = normalizeName(name);
  const matchPenalty = MATCH_PENALTIES[matchKindOf(normalizedName, normalizedQuery)];
  const lengthPenalty = Math.min(normalizedName.length, RANK_PENALTY - 1);
  return matchPenalty + rank * RANK_PENALTY + lengthPenalty;
}

function matchKindOf(name: string, query: string): keyof typeof MATCH_PENALTIES {
  if (name === query) return 'wholeName';
  return name.startsWith(query) ? 'start' : 'other';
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
  const nearestTownName = (place: Position) =>
    towns.reduce((nearest, town) => (distance(town, place) < distance(nearest, place) ? town : nearest)).name;

  const stations = (placeList.stations as Station[]).map(
    ([operator, code, name, english, longitude, latitude]): Entry => {
      const fullName = name.endsWith('站') ? name : `${name}站`;
      const place = { latitude, longitude };
      return {
        id: `station:${operator}:${code || name}`,
        name: fullName,
        address: [OPERATORS[operator] ?? operator, code, nearestTownName(place)].filter(Boolean).join(' · '),
        ...place,
        searchText: normalizeName(`${OPERATORS[operator] ?? ''}${fullName} ${english} ${code}`),
        rank: RANKS.station,
      };
    },
  );
  const districts = towns.map(
    (town): Entry => ({
      id: `town:${town.name}`,
      address: '行政區',
      searchText: normalizeName(town.name),
      rank: RANKS.town,
      ...town,
    }),
  );
  const buildings = (placeList.buildings as Named[]).map(([name, longitude, latitude]): Entry => {
    const place = { latitude, longitude };
    return {
      id: `building:${latitude},${longitude}`,
      name,
      address: nearestTownName(place),
      ...place,
      searchText: normalizeName(name),
      rank: RANKS.building,
    };
  });
  const airports = (placeList.airports as Airport[]).map(([name, longitude, latitude, otherNames]): Entry => {
    const place = { latitude, longitude };
    return {
      id: `airport:${name}`,
      name,
      address: nearestTownName(place),
      ...place,
      searchText: normalizeName(name + otherNames),
      rank: RANKS.airport,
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
