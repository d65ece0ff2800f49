import type { AircraftModel } from '../../aircraft/aircraft-model';
import type { AircraftPose } from '../../aircraft/motion/aircraft-pose';
import type { ObservedAircraft } from '../../aircraft/motion/track/observed-aircraft';
import type { AircraftObservation } from '../../aircraft/motion/track/position-snapshot';
import type { Relocated } from '../../aircraft/motion/track/relocation';
import { aircraftFamilyOf, resolveAircraftType } from '../../aircraft/types/families';
import { flightCodeKey } from '../../flights/flight-codes';
import type { SceneFeature } from '../../scene/contracts/scene-data';
import type { TrafficVisibility } from './visibility';

/** A reported aircraft in the scene: its last report, its track, and how it is drawn. */
export type TrafficAircraft = ObservedAircraft &
  AircraftObservation &
  Relocated & {
    object: AircraftModel;
    label: HTMLButtonElement;
    labelText?: string;
    /** Updated in place whenever it is read. */
    visibility: TrafficVisibility;
    /** The record that `renderState` refers to. Each aircraft has one of its own, because it is updated in place. */
    drawnPose: AircraftPose;
    /** Type designator of the model. Updated with every new report and schedule. */
    modelType: string;
    /** Whether a marker is shown instead of the model, which would overlap something. */
    modelOccluded?: boolean;
    /**
     * Time of the last report when the simulated aircraft met a reported one. A marker is shown until a newer report
     * arrives.
     */
    apronConflictStamp?: number;
    /**
     * Time of the last report when its position was found to be outdated. The aircraft is hidden until a newer report
     * arrives.
     */
    outdatedStamp?: number;
    serviceGate?: SceneFeature;
  };

/** Whether the aircraft is drawn on the ground. Before its first frame, whether it was reported there. */
export const isOnGround = ({ renderState, on_ground }: Pick<TrafficAircraft, 'renderState' | 'on_ground'>): boolean =>
  renderState?.ground ?? on_ground === true;

/** Returns every flight code by which the aircraft may be known, in a form that can be compared. */
export const reportedCodes = ({ flight_code, candidate_code, callsign, matchedRows = [] }: TrafficAircraft): string[] =>
  [flight_code, candidate_code, callsign, ...matchedRows.map(({ code }) => code)].flatMap((code) =>
    code ? [flightCodeKey(code)] : [],
  );

/** Returns the speed at which the aircraft is drawn, or else the reported one. km/h */
export const drawnSpeed = ({ renderState, speed_kmh }: Pick<TrafficAircraft, 'renderState' | 'speed_kmh'>): number =>
  renderState?.speed ?? speed_kmh ?? 0;

/**
 * Returns the reported type. If there is none, the type of the scheduled flight, provided that all its rows agree on a
 * family.
 */
export function modelTypeFor(aircraft: Pick<TrafficAircraft, 'model' | 'matchedRows' | 'matchedService'>): string {
  const { model, matchedRows = [] } = aircraft;
  if (model && aircraftFamilyOf(model) !== 'Unknown') return model;
  const scheduled = matchedRows
    .flatMap((row) => [row.model, ...(row.models ?? [])])
    .filter((type): type is string => aircraftFamilyOf(type) !== 'Unknown');
  const families = new Set(scheduled.map(aircraftFamilyOf));
  return families.size === 1 ? scheduled[0] : resolveAircraftType(model, aircraft);
}
