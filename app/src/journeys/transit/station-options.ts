/*
 * Builds the grouped options of a station picker. `suggestedStations` first collects the ids worth
 * listing before a search, then `stationOptionsMarkup` puts every station of the catalog into
 * exactly one group and sorts the groups. Suggested ids merely mark stations, so an id that is
 * absent from `catalog.stations` gets no option.
 */
import { escapeHtml } from '../../core/text';
import type { TransitCatalog, TransitStation } from './responses';
import { stripStationSystem } from './stations';

const HUBS = ['TYMC:A1', 'TYMC:A8', 'TYMC:A12', 'TYMC:A13', 'TRTC:BR13', 'KRTC:R4'];
const SUGGESTED_NEIGHBOURS = { before: 4, after: 6 };
const NEARBY = '附近車站';
const ON_THE_LINE = '同線與機場車站';
const FIRST_GROUPS = [NEARBY, ON_THE_LINE];

export type StationChoices = Pick<TransitCatalog, 'stations' | 'airport_stations' | 'patterns'> & {
  nearbyStationIds?: readonly string[];
};

/** Returns the stations that a picker lists before the user searches. */
function suggestedStations(catalog: StationChoices, boardingId = '', selectedId = ''): Set<string> {
  // Of the patterns that stop at the boarding station, the longest supplies the neighbours; on a
  // tie the first one stays. If none matches, the list is empty and so is the slice below.
  let longestPattern: readonly string[] = [];
  for (const { stations } of catalog.patterns ?? [])
    if (stations.includes(boardingId) && stations.length > longestPattern.length) longestPattern = stations;
  const boardingIndex = longestPattern.indexOf(boardingId);
  // The end of a slice is exclusive, hence the `+ 1`. Boarding at index 1 of 12 stations gives
  // `slice(0, 8)`: one station before, the station itself and six after. Without `Math.max`, the
  // start of -3 would count from the end of the list.
  const neighbours = longestPattern.slice(
    Math.max(0, boardingIndex - SUGGESTED_NEIGHBOURS.before),
    boardingIndex + SUGGESTED_NEIGHBOURS.after + 1,
  );
  const hubs = HUBS.filter((hub) => catalog.stations.some(({ id }) => id === hub));
  const airportStations = catalog.airport_stations.map(({ id }) => id);
  // Drops the empty ids that stand for no boarding station or no selection.
  return new Set([boardingId, selectedId, ...airportStations, ...neighbours, ...hubs].filter(Boolean));
}

function systemGroup(id: string): string {
  if (id.startsWith('TYMC:')) return '桃園機場捷運';
  return id.startsWith('TRTC:') ? '台北捷運' : '高雄捷運';
}

const groupRank = (group: string): number =>
  FIRST_GROUPS.includes(group) ? FIRST_GROUPS.indexOf(group) : FIRST_GROUPS.length;

export function stationOptionsMarkup(catalog: StationChoices, boardingId = '', selectedId = ''): string {
  const suggested = suggestedStations(catalog, boardingId, selectedId);
  function groupOf(id: string): string {
    // Nearby is tested first, so a nearby station that is also suggested appears under the nearby
    // heading.
    if (catalog.nearbyStationIds?.includes(id)) return NEARBY;
    return suggested.has(id) ? ON_THE_LINE : systemGroup(id);
  }

  const optionsByGroup = new Map<string, string>();
  for (const station of catalog.stations) {
    const group = groupOf(station.id);
    const option = optionMarkup(station, FIRST_GROUPS.includes(group), station.id === selectedId);
    optionsByGroup.set(group, (optionsByGroup.get(group) ?? '') + option);
  }
  // The two leading groups have ranks 0 and 1. The system groups share rank 2 and are ordered by
  // name. Labels need no escaping because they are constants of this module.
  return [...optionsByGroup]
    .sort(([a], [b]) => groupRank(a) - groupRank(b) || a.localeCompare(b))
    .map(([label, options]) => `<optgroup label="${label}">${options}</optgroup>`)
    .join('');
}

function optionMarkup({ id, name, english }: TransitStation, suggested: boolean, selected: boolean): string {
  const code = stripStationSystem(id);
  // Lets a search match the Chinese name, the English name or the code without its system. The
  // option's value keeps the full id.
  const searchText = [name, english, code].filter(Boolean).join(' ');
  return `<option value="${escapeHtml(id)}" data-station-suggested="${suggested}" data-search-text="${escapeHtml(searchText)}"${selected ? ' selected' : ''}>${escapeHtml(`${name} · ${code}`)}</option>`;
}
