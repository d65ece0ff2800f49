import type { OfficialDisplayRow, ScheduleKind, ScheduleRow } from './schedule-payload';

// What identifies a flight: its codes and its direction.

/** Whether the flight departs or arrives. Some boards use the field `direction` for it. */
export const flightKind = (row: Pick<ScheduleRow, 'kind' | 'direction'>): ScheduleKind | undefined =>
  row.kind || row.direction;

export const compactCode = (code: string): string => code.replace(/\s+/g, '').toUpperCase();

/**
 * Returns a code for comparisons: without blanks and leading zeros. CI 0012 and ci12 become equal, and CAL0012 and
 * CAL12.
 */
export const flightCodeKey = (code: string): string =>
  compactCode(code).replace(/^([A-Z]{3}|[A-Z\d]{2})0+(?=\d)/, '$1');

// ── Codes in a display text ──

const MAX_DISPLAY_LENGTH = 200;
const CODE_PATTERN = '[A-Z\\d]{2}\\s*\\d{1,4}[A-Z]?';
const ONLY_CODES = new RegExp(`^${CODE_PATTERN}(?:\\s+${CODE_PATTERN})*$`);
const EACH_CODE = new RegExp(CODE_PATTERN, 'g');

/**
 * Boards print the two codes of this codeshare in either order, so its operating airline is fixed here. For all other
 * flights, the first code is taken for that of the operating airline.
 */
export const UO192_CODESHARE = { codes: ['UO192', 'CX5192'], operatingCode: 'UO192', airline: '香港快運' };

/**
 * Splits a text that consists of flight codes only, such as "UO192 CX5192", and chooses the main code. Any other text
 * has no codes.
 */
export function parseDisplayedCodes(
  text: unknown,
  preferredCode?: string,
): { codes: string[]; code?: string; isUo192Codeshare: boolean } {
  const isList = typeof text === 'string' && text.length <= MAX_DISPLAY_LENGTH && ONLY_CODES.test(text);
  const codes = isList ? [...new Set(text.match(EACH_CODE)?.map((code) => code.replace(/\s+/g, '')))] : [];
  const isUo192Codeshare = codes.length === 2 && UO192_CODESHARE.codes.every((code) => codes.includes(code));
  const operatingCode = isUo192Codeshare ? UO192_CODESHARE.operatingCode : codes[0];
  const code = preferredCode && codes.includes(preferredCode) ? preferredCode : operatingCode;
  return { codes, isUo192Codeshare, ...(code && { code }) };
}

type PublishedRow = ScheduleRow & Partial<Omit<OfficialDisplayRow, keyof ScheduleRow>>;

/**
 * Copies a row of Taichung's official board and fills in the fields that other boards have. That board prints all codes
 * of a flight as one text, and has fields of its own for direction, gate, date, expected time and status. Returns rows
 * of other boards unchanged.
 */
export function fillInFromDisplayFields<Row extends PublishedRow>(row: Row): Row {
  if (row.operating_code || row.code || !row.flight_display) return row;
  const { code, codes } = parseDisplayedCodes(row.flight_display);
  const kind = flightKind(row);
  const gate = row.gate || row.boarding_gate_display;
  const date = row.date || row.service_date;
  const estimatedClock = row.estimated_clock || row.expected_or_actual_clock;
  const remark = row.remark || row.status_display;
  return {
    ...row,
    code: code ?? row.flight_display,
    aliases: codes,
    ...(kind && { kind }),
    ...(gate && { gate }),
    ...(date && { date }),
    ...(estimatedClock && { estimated_clock: estimatedClock }),
    ...(remark && { remark }),
  };
}
