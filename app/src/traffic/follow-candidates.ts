// Not built yet: what the camera may follow among the traffic; the record that every layer offers is complete.

export type FollowState =
  'goaround' | 'holding' | 'taxi' | 'departure' | 'arrival' | 'pushback' | 'parked' | 'airborne' | 'stationary';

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
