import type { SourceLink } from '../../core/capabilities';
import type { MetroNetworkData, MetroStation, StationStructure, TrackPoint } from '../kit/network-data';
import { kaohsiungTransitCorrections, type StationCorrection } from './corrections';

export const KAOHSIUNG_LINES = ['R', 'O', 'C'] as const;
export type KaohsiungLine = (typeof KAOHSIUNG_LINES)[number];

export const kaohsiungLineNames: Record<KaohsiungLine, string> = { R: '紅線', O: '橘線', C: '環狀輕軌' };

/** The interchange of the red and orange lines. It is one station, but has the code O5 on the orange line. */
export const INTERCHANGE = { id: 'R10', orangeCode: 'O5' };

/** Distance between the centre of a line and each of its two tracks. */
export const TRACK_OFFSET_M: Record<KaohsiungLine, number> = { R: 2.1, O: 2.1, C: 1.6 };

export type KaohsiungStation = Omit<MetroStation, 'line' | 'structure'> & {
  line?: KaohsiungLine;
  lines?: KaohsiungLine[];
  depth_status?: string;
  structure?: StationStructure & { estimated_concourse_y_m?: number };
  coordinate_correction?: StationCorrection;
  /** Set if this entry is only a second code of a station. Holds the id under which the station itself is listed. */
  label_alias_for?: string;
};

/** Heights are relative to the local ground. */
export type KaohsiungRegionalRecord = {
  stations: { id: string; name: string; line: string; position: TrackPoint; underground: boolean }[];
  tracks: { line: string; points: TrackPoint[]; bridge: boolean; underground: boolean }[];
};

type KaohsiungTransitSource = {
  meta?: { airport?: string };
  transit: KaohsiungRegionalRecord;
  sources: SourceLink[];
};

/** Without `regional`, only the section near the airport is known. */
export type KaohsiungMetroData = Pick<MetroNetworkData, 'tracks' | 'sources' | 'entrances' | 'meta'> & {
  stations: KaohsiungStation[];
  regional?: KaohsiungRegionalRecord;
  /** The parsed timetable file, which `readKaohsiungTimetable` validates. */
  timetable?: unknown;
};

export const linesOf = ({ lines, line = 'R' }: KaohsiungStation): KaohsiungLine[] => lines ?? [line];

/** Combines the airport's three stations with those of the city. */
export function expandKaohsiungMetroData(network: MetroNetworkData, city: KaohsiungTransitSource): KaohsiungMetroData {
  if (network.meta?.airport !== 'RCKH' || city.meta?.airport !== 'RCKH') throw new Error('KHH regional transit scope');
  const stations = network.stations.map((station): KaohsiungStation => ({ ...station, line: 'R', lines: ['R'] }));
  const airportStationIds = new Set(stations.map(({ id }) => id));
  for (const mapped of city.transit.stations) {
    if (airportStationIds.has(mapped.id)) continue;
    const line = mapped.line as KaohsiungLine;
    const correction = kaohsiungTransitCorrections.stations[mapped.id];
    stations.push({
      ...mapped,
      line,
      lines: [line],
      ...(correction && { position: correction.position, coordinate_correction: correction }),
      ...(mapped.id === INTERCHANGE.id && { transfer: true }),
    });
  }
  const interchange = stations.find(({ id }) => id === INTERCHANGE.id);
  if (interchange && !stations.some(({ id }) => id === INTERCHANGE.orangeCode)) {
    stations.push({
      ...interchange,
      id: INTERCHANGE.orangeCode,
      line: 'O',
      lines: ['O'],
      transfer: true,
      label_alias_for: INTERCHANGE.id,
    });
  }
  return { ...network, stations, regional: city.transit, sources: [...network.sources, ...city.sources] };
}
