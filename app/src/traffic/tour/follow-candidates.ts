import type { Vector3 } from 'three';
import { runwaysOf } from '../../aircraft/motion/runway/runways';
import { type PositionStatus, positionStatusOf } from '../../aircraft/motion/track/position-status';
import { flightLabel } from '../../flights/flight-identity';
import { isVisibleWithParents } from '../../scene/contracts/drawing';
import type { FollowCandidate } from '../../scene/contracts/follow-candidate';
import type { AirportSceneData } from '../../scene/contracts/scene-data';
import { drawnSpeed } from '../fleet/traffic-aircraft';
import type { ParkedAircraft } from '../stands/boarding-stands';
import type { TrafficView } from '../traffic-view';
import { type FollowRecord, followStateOf, isFollowable, isParked } from './follow-state';

/**
 * The tour only shows aircraft within this distance. Farther away the scene has no land, and many aircraft fly to other
 * airports.
 */
const MAX_DISTANCE_M = 15_000;

const SIMULATED = { model: true };

/** Returns the position of the followed aircraft, or null while that is not visible. Called in every frame. */
export function followPosition({ flights, isShown }: TrafficView, id: string): Vector3 | null {
  const aircraft = flights.get(id);
  return aircraft && isShown(aircraft) && isVisibleWithParents(aircraft.object) ? aircraft.object.position : null;
}

export type TrafficFollowing = {
  followCandidates(): FollowCandidate[];
  presentationForTarget(target: { kind: string; id: string }): Pick<PositionStatus, 'kind' | 'phase'> | null;
};

export function createTrafficFollowing(traffic: TrafficView): TrafficFollowing {
  const { data, flights, parking, now } = traffic;

  function presentationForTarget({ kind, id }: { kind: string; id: string }): PositionStatus | null {
    const aircraft = kind === 'flight' ? flights.get(id) : undefined;
    if (aircraft) return traffic.statusOf(aircraft);
    const parked = kind === 'parked' ? parking.parked.get(id) : undefined;
    return parked ? parkedStatusOf(parked) : null;
  }

  return {
    followCandidates: () => [
      ...[...flights].map(([id, aircraft]) => ({
        kind: 'flight',
        id,
        label: flightLabel(aircraft),
        ...followDetailsOf(aircraft, data, now()),
      })),
      ...[...parking.parked].map(([id, parked]) => ({
        kind: 'parked',
        id,
        label: `${parked.flight.code} · 推估模型`,
        ...followDetailsOf(parked, data, now()),
      })),
    ],
    presentationForTarget,
  };
}

function followDetailsOf(record: FollowRecord, data: AirportSceneData, now: number) {
  const pose = isParked(record) ? undefined : record.renderState;
  return {
    state: followStateOf(record, data, now),
    available: !isShownAsMarker(record) && isFollowable(record, now) && isNearAirport(record.object.position),
    order: metresToNearestRunwayEnd(record.object.position, data),
    runwayPhase: pose?.runwayPhase,
    phase: pose?.phase,
    ground: isParked(record) || (pose?.ground ?? record.on_ground === true),
    speed: isParked(record) ? (record.groundPlan?.speed ?? 0) : drawnSpeed(record),
  };
}

const parkedStatusOf = ({ groundPlan }: ParkedAircraft): PositionStatus =>
  positionStatusOf({ renderState: { phase: groundPlan?.phase } }, SIMULATED);

/** Whether a marker is shown instead of the aircraft's model. */
const isShownAsMarker = ({ object }: FollowRecord): boolean => object.userData['modelOccluded'] === true;

const isNearAirport = ({ x, z }: Vector3): boolean => Math.hypot(x, z) < MAX_DISTANCE_M;

const metresToNearestRunwayEnd = ({ x, z }: Vector3, data: AirportSceneData): number =>
  Math.min(...runwaysOf(data).flatMap(({ points }) => points.map((point) => Math.hypot(x - point[0], z - point[1]))));
