import { asRecord, type Fields, isArrayWithLength, isRecord } from '../../../core/readers';
import { type GuidanceContext, type GuidanceState, guidancePhases } from '../../../journeys/guidance/state';
import { createSessionRecord } from '../session-record';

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
  /** Whether the user has allowed the guidance to track their position. Stays true while tracking is paused. */
  automaticIntent: boolean;
};

/** The saved guidance in session storage. `expires` is in epoch ms. Positions are never saved. */
export type SavedRailGuidance = Progress & { schema: 1; owner: string; expires: number };
export type GuidanceStore = ReturnType<typeof createGuidanceStore>;

const toIndex = (value: unknown): number => (Number.isInteger(value) ? Math.max(0, value as number) : 0);

function isLeg(leg: unknown): boolean {
  const { mode, stops = [], stations = [] } = asRecord(leg);
  return typeof mode === 'string' && Array.isArray(stations) && Array.isArray(stops) && stops.every(isRecord);
}

function parseRecord(record: Fields): SavedRailGuidance | null {
  const { legs } = asRecord(asRecord(record.context).itinerary);
  const isInProgress = guidancePhases.some((phase) => phase === record.phase && phase !== 'complete');
  if (!isInProgress || !isArrayWithLength(legs, 1, Infinity) || !legs.every(isLeg)) return null;
  return {
    ...(record as SavedRailGuidance),
    legIndex: Math.min(toIndex(record.legIndex), legs.length - 1),
    manualStopIndex: toIndex(record.manualStopIndex),
    progressBasis: record.progressBasis === 'gps' ? 'gps' : 'manual',
    automaticIntent: record.automaticIntent === true,
  };
}

export function createGuidanceStore(storage?: Storage) {
  const sessionRecord = createSessionRecord('rail', storage);
  return {
    save(progress: Progress, userId = 'guest'): void {
      const { phase, legIndex, manualStopIndex, progressBasis, automaticIntent } = progress;
      const context = Object.fromEntries(CONTEXT_KEYS.map((key) => [key, progress.context[key]]));
      sessionRecord.write({ context, phase, legIndex, manualStopIndex, progressBasis, automaticIntent }, userId);
    },
    read(userId = 'guest'): SavedRailGuidance | null {
      const record = sessionRecord.read(userId);
      return record && parseRecord(record);
    },
    clear: sessionRecord.clear,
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

const hasRoute = (context: GuidanceContext): boolean => context?.itinerary?.legs?.length > 0;

/** Whether both trips use the same trains between the same stations. They may have been planned at different times. */
export const isSameRoute = (context: GuidanceContext, other: GuidanceContext): boolean =>
  hasRoute(context) && hasRoute(other) && routeIdentity(context) === routeIdentity(other);
