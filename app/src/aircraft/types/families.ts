export type B737MaxFamily = 'B37M' | 'B38M' | 'B38M200' | 'B39M' | 'B3XM';

/** The families of aircraft models. In objects, the six keys that consist of digits always come before all others. */
export type AircraftFamily =
  | B737MaxFamily
  | 'B738BCF'
  | 'B752F'
  | 'B763F'
  | 'B77F'
  | 'B744F'
  | 'B748F'
  | 'B748'
  | 'DHC6'
  | 'BelugaST'
  | 'BelugaXL'
  | 'B744LCF'
  | 'C130'
  | 'A320neo'
  | 'A330neo'
  | 'A320'
  | 'A330'
  | 'A346'
  | 'A340'
  | 'A350'
  | 'A380'
  | 'A300'
  | '737'
  | '747'
  | '767'
  | '777'
  | '787'
  | '757'
  | 'EJet'
  | 'Global'
  | 'ATR72'
  | 'Unknown';

// The first match wins. So variants and freighters, which must match the whole text, stand before the prefixes of their
// base types.
// Schedules write an A321neo as A321-271, for example. The second of the three digits tells the type of engine: 5 and 7
// mean a neo.
const FAMILY_RULES: readonly (readonly [AircraftFamily, RegExp])[] = [
  ['B38M200', /^B?(38M200|738200|7378200|737820|737MAX8200|7378200MAX)$/],
  ['B37M', /^B?(37M|737MAX7|7377MAX|7377)$/],
  ['B38M', /^B?(38M|737MAX8|7378MAX|7378)$/],
  ['B39M', /^B?(39M|737MAX9|7379MAX|7379)$/],
  ['B3XM', /^B?(3XM|737MAX10|73710MAX|73710)$/],
  ['B738BCF', /^B?(738BCF|738F|737800BCF|737800F)$/],
  ['B752F', /^B?(752F|757F|757200F|757200PF)$/],
  ['B763F', /^B?(763F|767F|767300F)$/],
  ['B77F', /^B?(77F|777F|777200F)$/],
  ['B744F', /^B?(744F|747400F|747400ERF)$/],
  ['B748F', /^B?(748F|7478F)$/],
  ['B748', /^B?(748|748I|7478|7478I)$/],
  ['DHC6', /^(DHC6|DHC6400|D6|TWINOTTER)$/],
  ['BelugaST', /^(A3ST|A300600ST|BELUGA|BELUGAST)$/],
  ['BelugaXL', /^(A337|A330743L|A330700L|BELUGAXL)$/],
  ['B744LCF', /^(B?744LCF|B?747400LCF|BLCF|DREAMLIFTER)$/],
  ['A320neo', /^(A20N|A21N|A319NEO|A320NEO|A321NEO|A320N|A321N|A3191[57]\d|A32[01]2[57]\d)/],
  ['A330neo', /^(A338|A339|A330NEO|A330800|A330900)/],
  ['A320', /^A3(18|19|20|21)/],
  ['A330', /^A33[023]/],
  ['A346', /^(A345|A346|A3405|A3406)/],
  ['A340', /^A34[023]/],
  ['A350', /^(A350|A359|A35K)/],
  ['A380', /^A38[08]/],
  ['737', /^(B?737|B73[2-9]|B3[789]M)/],
  ['747', /^(B?747|B74[12348RS])/],
  ['767', /^(B?767|B76[234])/],
  ['777', /^(B?777|B77[23WLF])/],
  ['787', /^(B?787|B78[89X])/],
  ['757', /^(B?757|B75[23])/],
  ['A300', /^A30[06]/],
  ['EJet', /^(E190|E195|E290|E295|EJET)/],
  ['Global', /^(GL[5678]T|GLOBAL)/],
  ['ATR72', /^(AT7|ATR72)/],
  ['C130', /^(C130|C30J|L100|HERCULES)/],
];

/** Returns the family whose 3D model and sizes are used for a type. "Unknown" if the designator is not recognised. */
export function aircraftFamilyOf(designator: unknown): AircraftFamily {
  if (typeof designator !== 'string' && typeof designator !== 'number') return 'Unknown';
  const text = String(designator)
    .toUpperCase()
    .replace(/[\s_-]/g, '');
  return FAMILY_RULES.find(([, pattern]) => pattern.test(text))?.[0] ?? 'Unknown';
}

type RouteEvidence = { route_type?: unknown; terminal?: unknown; domestic?: unknown };
/** A schedule row, or an observed aircraft with the schedule rows that match it. */
export type FlightRecord = RouteEvidence & {
  matchedService?: RouteEvidence | null;
  board_match?: RouteEvidence | null;
  matchedRows?: readonly (RouteEvidence | null | undefined)[] | null;
};

/** Returns whether a flight is domestic. Evidence of an international flight has priority. */
export function isDomesticFlight(flight: FlightRecord | null | undefined): boolean {
  if (!flight) return false;
  const evidence = [flight, flight.matchedService, flight.board_match, ...(flight.matchedRows ?? [])];
  if (evidence.some((row) => row?.route_type === 'international' || row?.terminal === 'INT')) return false;
  return evidence.some((row) => row?.route_type === 'domestic' || row?.terminal === 'DOM' || row?.domestic === true);
}

/**
 * Returns the designator to build a model for. An unrecognised type on a domestic flight is most likely an ATR 72-600.
 */
export function resolveAircraftType(
  designator: string | null | undefined,
  flight: FlightRecord | null | undefined,
): string {
  if (designator && aircraftFamilyOf(designator) !== 'Unknown') return designator;
  if (isDomesticFlight(flight)) return 'AT76';
  return designator || 'Unknown';
}
