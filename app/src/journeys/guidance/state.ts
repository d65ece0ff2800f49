import type { GeoPoint } from '../../core/geo-frame';
import type { TransitItinerary, TransportMeta, TravelDirection } from '../transit/responses';

export const guidancePhases = ['approach', 'waiting', 'riding', 'transfer', 'walking', 'complete'] as const;
export type GuidancePhase = (typeof guidancePhases)[number];

/** The rail trip that the guidance is for: what the user has chosen, and the plan. */
export type GuidanceContext = {
  airport: string;
  airportName?: string;
  terminal: string;
  terminalName?: string;
  mode: TravelDirection;
  method?: string;
  /** Station ids. */
  origin: string;
  destination: string;
  originName?: string;
  destinationName?: string;
  itinerary: TransitItinerary;
  /** `server_time` of the response with the plan. */
  sourceTime?: number;
  /** `transport_meta` of the response with the plan. */
  transportMeta?: TransportMeta;
  /** `snapshot_id` of the response with the plan. */
  snapshotId?: string;
  offline?: boolean;
  /**
   * Whether the plan continues a trip that is under way, from the traveller's current station instead of the airport's.
   */
  currentLeg?: boolean;
  initialArrivalAt?: number | null;
  initialArrivalWindow?: readonly number[] | null;
};

export type LocationEvidenceStatus =
  'off' | 'locating' | 'available' | 'weak' | 'off-route' | 'route-unavailable' | 'paused' | 'denied' | 'approximate';

/** Distances in metres, timestamps in Unix milliseconds. */
export type GuidanceState<Context extends object = GuidanceContext> = {
  context: Context;
  phase: GuidancePhase;
  /** Whether the guidance follows the traveller's position. */
  automatic: boolean;
  locationStatus: LocationEvidenceStatus;
  /** Whether a waiting traveller moves forward along the track, so that the page should ask if they have boarded. */
  candidate: boolean;
  /** Recent fixes that moved along the track in the same direction. */
  evidence: { stamp: number; progress: number; sign: number }[];
  lastPosition: { distance: number; progress: number; stamp: number } | null;
  direction: 'unknown' | 'forward' | 'reverse';
  directionAt: number | null;
  /**
   * Index of the current stop in the stations of the current leg. GPS or the user has set it, see `progressBasis`.
   */
  manualStopIndex: number;
  progressBasis: 'manual' | 'gps';
  /** The last accurate fix on the way to the boarding station. */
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

/**
 * Changes the phase if the action is valid in the current one, and returns whether it did. Clears the evidence, which
 * is valid for one phase only.
 */
export function applyGuidanceAction(state: GuidanceState<object>, action: string): boolean {
  const transition = ACTIONS.get(action);
  if (!transition?.from.includes(state.phase)) return false;
  Object.assign(state, { phase: transition.to, candidate: false, evidence: [], lastPosition: null });
  return true;
}
