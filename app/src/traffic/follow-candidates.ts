// Not built yet: what the camera may follow among the traffic. It follows none; the record that every layer offers is complete.
import type { Vector3 } from 'three';
import type { PositionStatus } from '../aircraft/motion/position-status';
import type { FlightPanel } from './flight-panel';
import type { TrafficView } from './traffic-view';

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

/** Where an aircraft is; null while it is not to be seen. */
export function followPosition(_traffic: TrafficView, _id: string): Vector3 | null {
  return null;
}

export type TrafficFollowing = {
  followCandidates(): FollowCandidate[];
  followPosition(id: string): Vector3 | null;
  presentationForTarget(target: { kind: string; id: string }): Pick<PositionStatus, 'kind' | 'phase'> | null;
  /** Selects it where it is, without moving the camera. */
  selectFollowCandidate(candidate: FollowCandidate): boolean;
  /** The button of the open card; with the id of the aircraft that the camera follows. */
  syncFollow(flightId: string | null): void;
};

export function createTrafficFollowing({ traffic }: { traffic: TrafficView; panel: FlightPanel }): TrafficFollowing {
  return {
    followCandidates: () => [],
    followPosition: (id) => followPosition(traffic, id),
    presentationForTarget: () => null,
    selectFollowCandidate: () => false,
    syncFollow() {},
  };
}
