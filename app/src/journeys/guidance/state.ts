import type { GeoPoint } from '../../core/geo-frame';
import type { TransitItinerary, TransportMeta, TravelMode } from '../transit/responses';

export const guidancePhases = ['approach', 'waiting', 'riding', 'transfer', 'walking', 'complete'] as const;
export type GuidancePhase = (typeof guidancePhases)[number];

/** What a rail guidance is about: the plan's choice, and what the page knew when it was made. */
export type GuidanceContext = {
  airport: string;
  airportName?: string;
  terminal: string;
  terminalName?: string;
  mode: TravelMode;
  method?: string;
  /** Station ids. */
  origin: string;
  destination: string;
  originName?: string;
  destinationName?: string;
  itinerary: TransitItinerary;
  /** `server_time`, `transport_meta` and `snapshot_id` of the plan. */
  sourceTime?: number;
  transportMeta?: TransportMeta;
  snapshotId?: string;
  offline?: boolean;
  /** The plan begins at another station than the airport's. */
  currentLeg?: boolean;
  initialArrivalAt?: number | null;
  initialArrivalWindow?: readonly number[] | null;
};

export type LocationEvidenceStatus =
  'off' | 'locating' | 'available' | 'weak' | 'off-route' | 'route-unavailable' | 'paused' | 'denied' | 'approximate';

/** Distances are metres, stamps epoch milliseconds. */
export type GuidanceState<Context extends object = GuidanceContext> = {
  context: Context;
  phase: GuidancePhase;
  /** The position is being watched. */
  automatic: boolean;
  locationStatus: LocationEvidenceStatus;
  /** Somebody who waits is moving forward along the track: ask whether they have boarded. */
  candidate: boolean;
  /** Recent fixes that moved along the track in one direction. */
  evidence: { stamp: number; progress: number; sign: number }[];
  lastPosition: { distance: number; progress: number; stamp: number } | null;
  direction: 'unknown' | 'forward' | 'reverse';
  directionAt: number | null;
  /** The current stop among the current leg's stations. */
  manualStopIndex: number;
  progressBasis: 'manual' | 'gps';
  /** The last good fix on the way to the boarding station. */
  accessPosition?: { coords: GeoPoint & { accuracy: number }; timestamp: number } | null;
  lastKnownNextIndex?: number | null;
};

export const createGuidanceState = <Context extends object>(context: Context): GuidanceState<Context> => ({
  context: { ...context },
  phase: 'approach',
  automatic: false,
  locationStatus: 'off',
  candidate: false,
  evidence: [],
  lastPosition: null,
  direction: 'unknown',
  directionAt: null,
  manualStopIndex: 0,
  progressBasis: 'manual',
});

const ACTIONS: ReadonlyMap<string, { from: readonly GuidancePhase[]; to: GuidancePhase }> = new Map([
  ['wait', { from: ['approach', 'transfer'], to: 'waiting' }],
  ['board', { from: ['waiting'], to: 'riding' }],
  ['transfer', { from: ['riding'], to: 'transfer' }],
  ['alight', { from: ['riding'], to: 'walking' }],
  ['finish', { from: ['walking'], to: 'complete' }],
  ['notBoarded', { from: ['riding', 'waiting'], to: 'waiting' }],
  ['restart', { from: guidancePhases, to: 'approach' }],
]);

/** Whether the action was applied. Evidence never spans two phases. */
export function applyGuidanceAction(state: GuidanceState<object>, action: string): boolean {
  const move = ACTIONS.get(action);
  if (!move?.from.includes(state.phase)) return false;
  Object.assign(state, { phase: move.to, candidate: false, evidence: [], lastPosition: null });
  return true;
}
