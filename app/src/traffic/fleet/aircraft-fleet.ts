import type { Object3D } from 'three';
import { type AircraftModel, buildAircraftModelInSlices } from '../../aircraft/aircraft-model';
import { applyTailLivery } from '../../aircraft/livery/tail-livery';
import { createAircraftPose } from '../../aircraft/motion/aircraft-pose';
import { filteredTrack } from '../../aircraft/motion/track/filter';
import { clearLastPosition } from '../../aircraft/motion/track/last-position-ghost';
import { createObservationDeduper } from '../../aircraft/motion/track/observation-deduper';
import { appendObservation } from '../../aircraft/motion/track/observed-track';
import type { AircraftObservation, TrafficSnapshot } from '../../aircraft/motion/track/position-snapshot';
import { relabelHistoryIfSameTrack } from '../../aircraft/motion/track/receiver-change';
import { disposeAircraftModel } from '../../aircraft/placement/model-placement';
import { aircraftFamilyOf, resolveAircraftType } from '../../aircraft/types/families';
import { AIRPORT_FACTS } from '../../airports/facts';
import type { AirportCode } from '../../core/capabilities';
import type { SlicedBuild } from '../../scene/blocks/geometry/sliced-build';
import type { TrafficCapabilities } from '../traffic-capabilities';
import { endSimulatedTaxiing, modelTypeFor, type TrafficAircraft } from './traffic-aircraft';
import { createTrafficVisibility, trafficVisibility } from './visibility';

const TRANSPONDER_ADDRESS = /^[\da-f]{6}$/i;

type AircraftFleetOptions = {
  icao: AirportCode;
  /** Heading of the scene's +x, degrees. */
  sceneBearing: number;
  capabilities: Pick<TrafficCapabilities, 'observedOnly' | 'retainLastSeen'>;
  /**
   * Whether aircraft ids that are transponder addresses are converted to lower case. The simulation that taxies
   * aircraft after their last report needs this.
   */
  usesLowerCaseAddresses: boolean;
  group: Object3D;
  labels: HTMLElement | null;
  now(): number;
  isShown(aircraft: TrafficAircraft): boolean;
  onSelect(id: string): void;
  /** Called before the aircraft is removed. */
  onRemove(aircraft: TrafficAircraft): void;
  build?: (model: string) => SlicedBuild<AircraftModel>;
};
export type AircraftFleet = ReturnType<typeof createAircraftFleet>;

/** Manages the models and labels of reported aircraft, from the first report until an aircraft is no longer shown. */
export function createAircraftFleet({
  icao,
  sceneBearing,
  capabilities: { observedOnly, retainLastSeen },
  usesLowerCaseAddresses,
  group,
  labels,
  now,
  isShown,
  onSelect,
  onRemove,
  build = buildAircraftModelInSlices,
}: AircraftFleetOptions) {
  const flights = new Map<string, TrafficAircraft>();
  const deduper = createObservationDeduper();
  const trackOptions = { observedOnly, resetOnDiscontinuity: AIRPORT_FACTS[icao].traffic.restartsTracks ?? false };

  /** Returns the reports that are recent enough for their aircraft to be shown. */
  function usableReports({ aircraft, last_seen }: TrafficSnapshot): AircraftObservation[] {
    const reports = retainLastSeen ? [...aircraft, ...last_seen] : aircraft;
    const time = now();
    return reports.filter((report) => trafficVisibility(report, time, retainLastSeen).visible);
  }

  /**
   * Merges a snapshot, one aircraft after the other. `completeAircraft` adds the schedule data and the right model to
   * each aircraft before it is drawn.
   */
  function* mergeInSlices(
    snapshot: TrafficSnapshot,
    completeAircraft: (aircraft: TrafficAircraft) => SlicedBuild<void>,
  ): SlicedBuild<void> {
    const reportedIds = new Set<string>();
    for (const report of usableReports(snapshot)) {
      if (usesLowerCaseAddresses && TRANSPONDER_ADDRESS.test(report.id)) report.id = report.id.toLowerCase();
      reportedIds.add(report.id); // also if the report contains nothing new
      if (!deduper.accept(report, now())) continue;
      const aircraft = yield* mergeReport(report);
      yield* completeAircraft(aircraft);
      yield;
    }
    for (const aircraft of flights.values())
      if (!reportedIds.has(aircraft.id) && !isShown(aircraft)) removeFlight(aircraft);
  }

  function* mergeReport(report: AircraftObservation): SlicedBuild<TrafficAircraft> {
    const aircraft = flights.get(report.id) ?? (yield* addAircraft(report));
    extendTrack(aircraft, report);
    clearLastPosition(aircraft); // where the aircraft was fading out, if its reports had ended
    endSimulatedTaxiing(aircraft);
    const { groundSamples: groundReportsInARow = 0 } = aircraft;
    aircraft.groundSamples = report.on_ground ? groundReportsInARow + 1 : 0;
    if (!report.on_ground) aircraft.lastAirborne = report.observed_at;
    if (report.callsign && report.callsign !== aircraft.callsign) clearFlightData(aircraft);
    Object.assign(aircraft, report);
    aircraft.modelType = modelTypeFor(aircraft);
    cacheFilteredTrack(aircraft);
    return aircraft;
  }

  /** Adds the report to the aircraft's track, also if it comes from another receiver than the previous one. */
  function extendTrack(aircraft: TrafficAircraft, report: AircraftObservation): void {
    const connectedReport = relabelHistoryIfSameTrack(aircraft, report, sceneBearing);
    appendObservation(aircraft, connectedReport, trackOptions);
  }

  /** Filters the track now. Otherwise the next frame would have to filter the tracks of all aircraft at once. */
  function cacheFilteredTrack(aircraft: TrafficAircraft): void {
    filteredTrack(aircraft, sceneBearing);
  }

  function* addAircraft(report: AircraftObservation): SlicedBuild<TrafficAircraft> {
    const { id, position } = report;
    const modelType = resolveAircraftType(report.model, report);
    const object = yield* build(modelType);
    object.position.set(...position);
    object.visible = false; // until the first frame sets its pose
    object.rotation.order = 'YZX'; // yaw, then pitch, then roll
    storeFlightId(object, id);
    group.add(object);
    const aircraft: TrafficAircraft = {
      ...report,
      object,
      label: addLabel(id),
      history: [],
      visibility: createTrafficVisibility(),
      drawnPose: createAircraftPose(),
      modelType,
    };
    flights.set(id, aircraft);
    return aircraft;
  }

  function addLabel(id: string): HTMLButtonElement {
    const label = document.createElement('button');
    label.type = 'button';
    label.className = 'map-label flight';
    label.tabIndex = -1;
    label.style.display = 'none'; // until the first frame has positioned it
    label.addEventListener('click', () => onSelect(id));
    // Inserted before the other labels: if two labels of equal priority overlap, the first one stays visible, and
    // flights are more important than gates.
    labels?.insertBefore(label, labels.querySelector('.map-label:not(.flight)'));
    return label;
  }

  /** Updates type, model and livery from the latest reports and the schedule. */
  function* refreshModel(aircraft: TrafficAircraft): SlicedBuild<void> {
    aircraft.modelType = modelTypeFor(aircraft);
    if (aircraftFamilyOf(aircraft.modelType) !== aircraft.object.userData.family) {
      const object = yield* build(aircraft.modelType);
      // the aircraft was removed while its new model was built
      if (flights.get(aircraft.id) !== aircraft) return disposeAircraftModel(object);
      const previousObject = aircraft.object;
      object.position.copy(previousObject.position);
      object.rotation.copy(previousObject.rotation);
      object.visible = previousObject.visible;
      storeFlightId(object, aircraft.id);
      group.add(object);
      previousObject.removeFromParent();
      disposeAircraftModel(previousObject);
      aircraft.object = object;
    }
    applyTailLivery(aircraft.object, aircraft);
  }

  function removeFlight(aircraft: TrafficAircraft): void {
    onRemove(aircraft);
    aircraft.object.removeFromParent();
    disposeAircraftModel(aircraft.object);
    aircraft.label.remove();
    flights.delete(aircraft.id);
  }

  return { flights, mergeInSlices, refreshModel, removeFlight };
}

/** Deletes the schedule data of the previous flight, because the aircraft has begun a new one. */
function clearFlightData(aircraft: TrafficAircraft): void {
  aircraft.flight_code = undefined;
  aircraft.candidate_code = undefined;
  aircraft.code = undefined;
  aircraft.airline = undefined;
}

/** Stores the id in all parts of a model, so that a tap on any of them selects the aircraft. */
function storeFlightId(model: AircraftModel, id: string): void {
  model.traverse((part) => {
    part.userData['flightId'] = id;
  });
}
