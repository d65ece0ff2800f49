import type { ScheduleRow } from './schedule-payload';

type Code = string | null | undefined;

/** What names the flight of an observed aircraft, or of a row of observations. */
export type ObservedCodes = {
  callsign?: Code;
  flight_code?: Code;
  candidate_code?: Code;
  matchedRows?: readonly { code?: Code }[] | null | undefined;
};

export const compactCode = (code: string): string => code.replace(/\s+/g, '').toUpperCase();

const compactCodes = (codes: readonly Code[]): string[] => codes.map((code) => compactCode(code ?? '')).filter(Boolean);

/** Whether an observed aircraft carries one of the row's flight codes, or its call sign. */
export function flightSeenInObservations(
  { code, aliases = [], airline_icao }: Pick<ScheduleRow, 'code' | 'aliases' | 'airline_icao'>,
  observations: readonly ObservedCodes[] = [],
): boolean {
  const codes = compactCodes([code, ...aliases, airline_icao && code && airline_icao + code.slice(2)]);
  return observations.some(({ callsign, flight_code, candidate_code, matchedRows }) =>
    compactCodes([callsign, flight_code, candidate_code, ...(matchedRows ?? []).map((row) => row.code)]).some((seen) =>
      codes.includes(seen),
    ),
  );
}
