/** Airports with rail guidance. */
export const metroGuidanceAirports: readonly string[] = ['RCTP', 'RCSS', 'RCKH'];

export const airportMetroStations: Readonly<Record<string, readonly string[]>> = {
  RCTP: ['TYMC:A12', 'TYMC:A13'],
  RCSS: ['TRTC:BR13'],
  RCKH: ['KRTC:R4'],
};

const TERMINAL_STATIONS: Readonly<Record<string, string>> = {
  'RCTP:T1': 'TYMC:A12',
  'RCTP:T2': 'TYMC:A13',
  'RCSS:T1': 'TRTC:BR13',
  'RCSS:T2': 'TRTC:BR13',
  'RCKH:INT': 'KRTC:R4',
  'RCKH:DOM': 'KRTC:R4',
};

/** The id of the station at a terminal, or empty. */
export const airportStationForTerminal = (airport: string, terminal: string): string =>
  TERMINAL_STATIONS[`${airport}:${terminal}`] ?? '';

/** For example TYMC:A12, station A12 of the Airport MRT. */
const STATION_ID = /^(?:TYMC|TRTC|KRTC):[\w-]{1,30}$/;

export const isStationId = (value: unknown): value is string => typeof value === 'string' && STATION_ID.test(value);

export const stripStationSystem = (id: unknown): string => String(id ?? '').replace(/^(?:TYMC|TRTC|KRTC):/, '');

export const isMetroSystem = (system: string | undefined): boolean => ['TRTC', 'TYMC', 'KRTC'].includes(system ?? '');

/** Whether a station belongs to a metro that stops at the airport, or to one that passengers can change to. */
export function isAirportSystemStation(airport: string, stationId: string): boolean {
  const airportMetroIdPattern = airport === 'RCKH' ? /^KRTC:/ : /^(?:TYMC|TRTC):/;
  return airportMetroIdPattern.test(stationId);
}

export type BoardedPattern<Pattern> = Pattern & { station: string; alighting: string };

/**
 * Returns the patterns (the stops of a line in one direction) that lead from a station to the station `alighting`. It
 * defaults to the last station of each pattern.
 */
export function patternsFromStation<Pattern extends { stations: readonly string[] }>(
  catalog: { patterns?: readonly Pattern[] } | null | undefined,
  station: string,
  alighting?: string | null,
): BoardedPattern<Pattern>[] {
  const boarded: BoardedPattern<Pattern>[] = [];
  for (const pattern of catalog?.patterns ?? []) {
    const { stations } = pattern;
    const boardingIndex = stations.indexOf(station);
    const alightingStation = alighting || stations.at(-1)!;
    const leadsThere = boardingIndex >= 0 && stations.includes(alightingStation, boardingIndex + 1);
    if (leadsThere) boarded.push({ ...pattern, station, alighting: alightingStation });
  }
  return boarded;
}
