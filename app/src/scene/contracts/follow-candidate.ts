export type FollowState =
  'goaround' | 'holding' | 'taxi' | 'departure' | 'arrival' | 'pushback' | 'parked' | 'airborne' | 'stationary';

/** Something that the camera's tour can visit. */
export type FollowCandidate = {
  kind: string;
  id: string;
  label: string;
  /** It may be followed now. */
  available: boolean;
  state?: FollowState;
  /** Metres to the nearest runway end; the smaller comes first among equals. */
  order?: number;
  runwayPhase?: string;
  phase?: string;
  ground?: boolean;
  /** km/h */
  speed?: number;
  /** Overviews of the airport only. */
  view?: 'perspective' | 'top';
};

/** The two views of the whole airport: they are always there. */
export const AIRPORT_OVERVIEW_CANDIDATES: readonly Readonly<FollowCandidate>[] = [
  { kind: 'airport-overview', id: 'airport', label: '機場全景', view: 'perspective', available: true },
  { kind: 'airport-overview', id: 'airport-top', label: '機場俯視', view: 'top', available: true },
];
