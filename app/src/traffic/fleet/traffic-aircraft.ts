import type { AircraftModel } from '../../aircraft/aircraft-model';
import type { AircraftPose } from '../../aircraft/motion/aircraft-pose';
import type { ObservedAircraft } from '../../aircraft/motion/track/observed-aircraft';
import type { AircraftObservation } from '../../aircraft/motion/track/position-snapshot';
import type { Relocated } from '../../aircraft/motion/track/relocation';
import { aircraftFamilyOf, resolveAircraftType } from '../../aircraft/types/families';
import { flightCodeKey } from '../../flights/flight-codes';
import type { SceneFeature } from '../../scene/contracts/scene-data';
import type { TrafficVisibility } from './visibility';

/** A reported aircraft in the scene: its last report, its track, and what the traffic layer draws of it. */
export type TrafficAircraft = ObservedAircraft &
  AircraftObservation &
  Relocated & {
    object: AircraftModel;
    label: HTMLButtonElement;
    labelText?: string;
    /** Filled anew with every question for it. */
    visibility: TrafficVisibility;
    /** The record behind `renderState`: no one else's pose is ever written into. */
    drawnPose: AircraftPose;
    /** Type designator to draw and to measure, worked out with every new report and schedule. */
    modelType: string;
    /** A marker stands in its place: the model would reach into something. */
    modelOccluded?: boolean;
    /** Its modelled motion met a reported aircraft; until a report is newer than this, a marker shows. */
    apronConflictStamp?: number;
    /** Time of the last report, when its position is known to be over: it is not shown until a newer one comes. */
    outdatedStamp?: number;
    serviceGate?: SceneFeature;
  };

/** Drawn on the ground, else as reported. */
export const isOnGround = ({ renderState, on_ground }: Pick<TrafficAircraft, 'renderState' | 'on_ground'>): boolean =>
  renderState?.ground ?? on_ground === true;

/** Every flight code under which it may be known, ready to be compared. */
export const reportedCodes = ({ flight_code, candidate_code, callsign, matchedRows = [] }: TrafficAircraft): string[] =>
  [flight_code, candidate_code, callsign, ...matchedRows.map(({ code }) => code)].flatMap((code) =>
    code ? [flightCodeKey(code)] : [],
  );

/** km/h */
export const drawnSpeed = ({ renderState, speed_kmh }: Pick<TrafficAircraft, 'renderState' | 'speed_kmh'>): number =>
  renderState?.speed ?? speed_kmh ?? 0;

/** The reported type; where it says nothing, that of the scheduled flight, if all its rows agree on a family. */
export function modelTypeFor(aircraft: Pick<TrafficAircraft, 'model' | 'matchedRows' | 'matchedService'>): string {
  const { model, matchedRows = [] } = aircraft;
  if (model && aircraftFamilyOf(model) !== 'Unknown') return model;
  const scheduled = matchedRows
    .flatMap((row) => [row.model, ...(row.models ?? [])])
    .filter((type): type is string => aircraftFamilyOf(type) !== 'Unknown');
  const families = new Set(scheduled.map(aircraftFamilyOf));
  return families.size === 1 ? scheduled[0] : resolveAircraftType(model, aircraft);
}
