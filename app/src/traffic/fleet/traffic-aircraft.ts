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
    /** Result of the last `visibilityOf` call for this aircraft. May be outdated. */
    visibility: TrafficVisibility;
    /** The record to which `renderState` refers. Each aircraft has its own, which is overwritten in every frame. */
    drawnPose: AircraftPose;
    /** Type designator of the drawn model. Updated with every new report and schedule. */
    modelType: string;
    /** Whether a marker is shown instead of the model, for example because the model would overlap a building. */
    modelOccluded?: boolean;
    /**
     * Set if a simulation has moved this aircraft into a reported one: the time of this aircraft's last report. Until a
     * newer report arrives, a marker is shown instead of the model.
     */
    apronConflictStamp?: number;
    /**
     * Time of this aircraft's last report, if its position in that report has turned out to be outdated. The aircraft
     * is hidden until a newer report arrives.
     */
    outdatedReportAt?: number;
    /** The gate that the schedule names for the aircraft's flight, as a feature of the airport's map. */
    serviceGate?: SceneFeature;
  };

/** Whether the aircraft is drawn on the ground. Before its first frame, whether it was reported on the ground. */
export const isOnGround = ({ renderState, on_ground }: Pick<TrafficAircraft, 'renderState' | 'on_ground'>): boolean =>
  renderState?.ground ?? on_ground === true;

/** Ends the simulation that taxies the aircraft after its reports have ended. */
export function endSimulatedTaxiing(aircraft: TrafficAircraft): void {
  aircraft.groundContinuation = undefined;
}

/** Returns all codes by which the flight may be known, in a form that can be compared. */
export function knownFlightCodes({
  flight_code,
  candidate_code,
  callsign,
  matchedRows = [],
}: TrafficAircraft): string[] {
  const codes = [flight_code, candidate_code, callsign, ...matchedRows.map(({ code }) => code)];
  return codes.filter((code): code is string => Boolean(code)).map((code) => flightCodeKey(code));
}

/** Returns the speed at which the aircraft is drawn, km/h. Before its first frame, returns the reported speed. */
export const drawnSpeed = ({ renderState, speed_kmh }: Pick<TrafficAircraft, 'renderState' | 'speed_kmh'>): number =>
  renderState?.speed ?? speed_kmh ?? 0;

/**
 * Returns the reported aircraft type. If there is none, returns the type from the schedule, unless its rows name
 * different families.
 */
export function modelTypeFor(aircraft: Pick<TrafficAircraft, 'model' | 'matchedRows' | 'matchedService'>): string {
  const { model, matchedRows = [] } = aircraft;
  if (model && aircraftFamilyOf(model) !== 'Unknown') return model;
  const scheduledTypes = matchedRows
    .flatMap((row) => [row.model, ...(row.models ?? [])])
    .filter((type): type is string => aircraftFamilyOf(type) !== 'Unknown');
  const families = new Set(scheduledTypes.map(aircraftFamilyOf));
  return families.size === 1 ? scheduledTypes[0] : resolveAircraftType(model, aircraft);
}
