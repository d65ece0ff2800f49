import type { Object3D } from 'three';
import type { ScheduleRow } from '../../flights/schedule-payload';

/** A reported aircraft, or one that the schedule puts at its stand: that one has a `flight`. */
export type ServicedAircraft = {
  object: Object3D;
  modelOccluded?: boolean;
  flight?: ScheduleRow;
  matchedService?: ScheduleRow;
  arrivalCandidate?: { row?: ScheduleRow } | null;
};

/** CI 0005 and CI5 are one flight. */
export const comparableCode = (code: string): string =>
  code
    .replace(/\s+/g, '')
    .toUpperCase()
    .replace(/^([A-Z\d]{2})0+(?=\d)/, '$1');

const codesOf = ({ code, aliases = [] }: ScheduleRow): string[] =>
  [code, ...aliases].flatMap((text) => (text ? [comparableCode(text)] : []));

export function isSameServiceFlight(a: ScheduleRow | null | undefined, b: ScheduleRow | null | undefined): boolean {
  if (!a || !b || !a.date || a.date !== b.date || a.kind !== b.kind) return false;
  if ((a.airport ?? 'RCTP') !== (b.airport ?? 'RCTP')) return false;
  const codes = codesOf(b);
  return codesOf(a).some((code) => codes.includes(code));
}

const rowOf = ({ flight, matchedService, arrivalCandidate }: ServicedAircraft): ScheduleRow | undefined =>
  flight ?? matchedService ?? arrivalCandidate?.row;

/** Everyone in sight, once for each flight; a reported aircraft counts before an estimated one. */
export function distinctServicedAircraft<Aircraft extends ServicedAircraft>(everyone: readonly Aircraft[]): Aircraft[] {
  const kept: Aircraft[] = [];
  const keep = (aircraft: Aircraft) => {
    if (!aircraft.object.visible || aircraft.modelOccluded) return;
    const row = rowOf(aircraft);
    if (!kept.some((other) => isSameServiceFlight(rowOf(other), row))) kept.push(aircraft);
  };
  for (const aircraft of everyone) if (!aircraft.flight) keep(aircraft);
  for (const aircraft of everyone) if (aircraft.flight) keep(aircraft);
  return kept;
}
