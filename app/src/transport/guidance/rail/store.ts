import { fields, isFiniteNumber, isListOf, isRecord } from '../../../core/shape';
import { type GuidanceContext, type GuidanceState, guidancePhases } from '../../../journeys/guidance/state';

const KEY = 'airport-active-rail-guidance-v1';
const KEPT_MS = 12 * 3_600_000;
const LONGEST = 2_000_000;

const CONTEXT_KEYS = [
  'airport',
  'airportName',
  'terminal',
  'terminalName',
  'mode',
  'method',
  'origin',
  'destination',
  'originName',
  'destinationName',
  'itinerary',
  'sourceTime',
  'transportMeta',
  'snapshotId',
  'offline',
  'initialArrivalAt',
  'initialArrivalWindow',
  'currentLeg',
] as const satisfies readonly (keyof GuidanceContext)[];

type Progress = Pick<GuidanceState, 'context' | 'phase' | 'manualStopIndex' | 'progressBasis'> & {
  legIndex: number;
  /** Automatic recognition was on, or wanted, with consent. */
  automaticIntent: boolean;
};

/** `expires` is epoch ms. No position is ever part of it. */
export type SavedRailGuidance = Progress & { schema: 1; owner: string; expires: number };
export type GuidanceStore = ReturnType<typeof createGuidanceStore>;

const wholeNumber = (value: unknown): number => (Number.isInteger(value) ? Math.max(0, value as number) : 0);

function isLeg(leg: unknown): boolean {
  const { mode, stops = [], stations = [] } = fields(leg);
  return typeof mode === 'string' && Array.isArray(stations) && Array.isArray(stops) && stops.every(isRecord);
}

function parseRecord(value: unknown, owner: string): SavedRailGuidance | null {
  const record = fields(value);
  const { legs } = fields(fields(record.context).itinerary);
  const isOwn = record.schema === 1 && record.owner === owner;
  const isUnderWay = guidancePhases.some((phase) => phase === record.phase && phase !== 'complete');
  const isCurrent = isFiniteNumber(record.expires) && record.expires > Date.now();
  if (!isOwn || !isUnderWay || !isCurrent || !isListOf(legs, 1, Infinity) || !legs.every(isLeg)) return null;
  return {
    ...(record as SavedRailGuidance),
    legIndex: Math.min(wholeNumber(record.legIndex), legs.length - 1),
    manualStopIndex: wholeNumber(record.manualStopIndex),
    progressBasis: record.progressBasis === 'gps' ? 'gps' : 'manual',
    automaticIntent: record.automaticIntent === true,
  };
}

/** Whether a guidance may go on after a reload; `read` tells whose it is and whether it still holds. */
export function hasSavedGuidance(): boolean {
  try {
    return sessionStorage.getItem(KEY) !== null;
  } catch {
    return false; // a forbidden storage, of which the store warns
  }
}

/** Lets a guidance outlive a reload. A storage that is full, broken or forbidden only means that it does not. */
export function createGuidanceStore(storage?: Storage) {
  let hasWarned = false; // it is written every few seconds

  function attempt<Result>(work: (storage: Storage) => Result): Result | null {
    try {
      return work(storage ?? sessionStorage);
    } catch (cause) {
      if (!hasWarned) console.warn('The guidance will not survive a reload', cause);
      hasWarned = true;
      return null;
    }
  }

  return {
    save(
      { context, phase, legIndex, manualStopIndex, progressBasis, automaticIntent }: Progress,
      owner = 'guest',
    ): void {
      const text = JSON.stringify({
        schema: 1,
        owner,
        expires: Date.now() + KEPT_MS,
        context: Object.fromEntries(CONTEXT_KEYS.map((key) => [key, context[key]])),
        phase,
        legIndex,
        manualStopIndex,
        progressBasis,
        automaticIntent,
      });
      if (text.length < LONGEST) attempt((own) => own.setItem(KEY, text));
    },
    read: (owner = 'guest') => attempt((own) => parseRecord(JSON.parse(own.getItem(KEY) ?? 'null'), owner)),
    clear: (): void => void attempt((own) => own.removeItem(KEY)),
  };
}

function routeIdentity({ airport, terminal, mode, origin, destination, itinerary }: GuidanceContext): string {
  const legs = itinerary.legs.map((leg) => [
    leg.mode,
    ...[leg.system, leg.route_id, leg.pattern_id, leg.service_type].map((text) => text || ''),
    leg.train_type ?? null,
    leg.boarding_station || '',
    leg.alighting_station || '',
    leg.stations ?? leg.stops?.map(({ id }) => id),
  ]);
  return JSON.stringify([airport, terminal || '', mode, origin, destination, legs]);
}

/** The same trains between the same stations, whenever they were planned. */
export const isSameRoute = (context: GuidanceContext, other: GuidanceContext): boolean =>
  [context, other].every((one) => one?.itinerary?.legs?.length > 0) && routeIdentity(context) === routeIdentity(other);
