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

/** Returns the codes in a text that consists of flight codes only, such as "CI100 DL7890". Any other text has none. */
export function parseDisplayedCodes(text: unknown): string[] {
  const hasOnlyCodes = typeof text === 'string' && text.length <= MAX_DISPLAY_LENGTH && ONLY_CODES.test(text);
  if (!hasOnlyCodes) return [];
  const codes = text.match(EACH_CODE) ?? [];
  return [...new Set(codes.map((code) => code.replace(/\s+/g, '')))];
}

/** Codeshares whose codes the boards print in either order. The operating airline's code is not always the first. */
const CODESHARES_IN_ANY_ORDER = [{ operatingCode: 'UO192', airline: '香港快運', partnerCode: 'CX5192' }];

/** Returns the codeshare of the list above that has these two codes. */
export const findKnownCodeshare = (codes: readonly string[]) =>
  CODESHARES_IN_ANY_ORDER.find(
    ({ operatingCode, partnerCode }) =>
      codes.length === 2 && codes.includes(operatingCode) && codes.includes(partnerCode),
  );

/** Returns the operating airline's flight code. Boards print it first, except for a few known codeshares. */
export const operatingCodeAmong = (codes: readonly string[]): string | undefined =>
  findKnownCodeshare(codes)?.operatingCode ?? codes[0];

type PublishedRow = ScheduleRow & Partial<Omit<OfficialDisplayRow, keyof ScheduleRow>>;

/**
 * Copies a row of Taichung's official board and fills in the fields that other boards have. That board prints all codes
 * of a flight as one text, and has fields of its own for direction, gate, date, expected time and status. Returns rows
 * of other boards unchanged.
 */
export function fillInFromDisplayFields<Row extends PublishedRow>(row: Row): Row {
  if (row.operating_code || row.code || !row.flight_display) return row;
  const codes = parseDisplayedCodes(row.flight_display);
  const kind = flightKind(row);
  const gate = row.gate || row.boarding_gate_display;
  const date = row.date || row.service_date;
  const estimatedClock = row.estimated_clock || row.expected_or_actual_clock;
  const remark = row.remark || row.status_display;
  return {
    ...row,
    code: operatingCodeAmong(codes) ?? row.flight_display,
    aliases: codes,
    ...(kind && { kind }),
    ...(gate && { gate }),
    ...(date && { date }),
    ...(estimatedClock && { estimated_clock: estimatedClock }),
    ...(remark && { remark }),
  };
}
