export type FollowState =
  'goaround' | 'holding' | 'taxi' | 'departure' | 'arrival' | 'pushback' | 'parked' | 'airborne' | 'stationary';

/** An aircraft or a view of the airport that the camera's automatic tour can show. */
export type FollowCandidate = {
  kind: string;
  id: string;
  label: string;
  /** Whether the camera can follow it at the moment. */
  available: boolean;
  state?: FollowState;
  /**
   * Distance to the nearest runway end, metres. Of otherwise equal aircraft, the automatic tour shows the nearest
   * first.
   */
  order?: number;
  runwayPhase?: string;
  phase?: string;
  ground?: boolean;
  /** Speed over the ground, km/h. */
  speed?: number;
  /** Only for views of the whole airport: seen at an angle, or from above. */
  view?: 'perspective' | 'top';
};

/** The two views of the whole airport, which the tour can always show. */
export const AIRPORT_OVERVIEW_CANDIDATES: readonly Readonly<FollowCandidate>[] = [
  { kind: 'airport-overview', id: 'airport', label: '機場全景', view: 'perspective', available: true },
  { kind: 'airport-overview', id: 'airport-top', label: '機場俯視', view: 'top', available: true },
];
