import type { OfficialDisplayRow, ScheduleKind, ScheduleRow } from './schedule-payload';

// What names a flight: its codes and its direction. Every other module asks here.

/** Arrival or departure; some boards name it in another field. */
export const flightKind = (row: Pick<ScheduleRow, 'kind' | 'direction'>): ScheduleKind | undefined =>
  row.kind || row.direction;

export const compactCode = (code: string): string => code.replace(/\s+/g, '').toUpperCase();

/** CI 0012 and ci12 are one flight, and so are CAL0012 and CAL12; BR108 and BR18 are two. */
export const flightCodeKey = (code: string): string =>
  compactCode(code).replace(/^([A-Z]{3}|[A-Z\d]{2})0+(?=\d)/, '$1');

// ── Codes out of a display text ──

const MAX_DISPLAY_LENGTH = 200;
const CODE = '[A-Z\\d]{2}\\s*\\d{1,4}[A-Z]?';
const ONLY_CODES = new RegExp(`^${CODE}(?:\\s+${CODE})*$`);
const EACH_CODE = new RegExp(CODE, 'g');

/** A pair that is always flown by the first and only sold by the second. */
export const OPERATED_PAIR = { codes: ['UO192', 'CX5192'], code: 'UO192', airline: '香港快運' };

/** All codes of a text that holds nothing else, and the one that counts first. */
export function displayedCodes(text: unknown, preferred?: string): { codes: string[]; code?: string; isPair: boolean } {
  const isList = typeof text === 'string' && text.length <= MAX_DISPLAY_LENGTH && ONLY_CODES.test(text);
  const codes = isList ? [...new Set(text.match(EACH_CODE)?.map((code) => code.replace(/\s+/g, '')))] : [];
  const isPair = codes.length === 2 && OPERATED_PAIR.codes.every((code) => codes.includes(code));
  const code = preferred && codes.includes(preferred) ? preferred : isPair ? OPERATED_PAIR.code : codes[0];
  return { codes, isPair, ...(code && { code }) };
}

type PublishedRow = ScheduleRow & Partial<Omit<OfficialDisplayRow, keyof ScheduleRow>>;

/**
 * A row as every reader expects it. An official display board prints all codes of a flight as one text, and names its
 * direction, gate, day, expected time and status in fields of its own.
 */
export function withCodes<Row extends PublishedRow>(row: Row): Row {
  if (row.operating_code || row.code || !row.flight_display) return row;
  const { code, codes } = displayedCodes(row.flight_display);
  const [kind, gate, date] = [flightKind(row), row.gate || row.boarding_gate_display, row.date || row.service_date];
  const [expected, remark] = [row.estimated_clock || row.expected_or_actual_clock, row.remark || row.status_display];
  return {
    ...row,
    code: code ?? row.flight_display,
    aliases: codes,
    ...(kind && { kind }),
    ...(gate && { gate }),
    ...(date && { date }),
    ...(expected && { estimated_clock: expected }),
    ...(remark && { remark }),
  };
}
