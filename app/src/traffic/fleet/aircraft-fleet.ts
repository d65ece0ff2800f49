import type { Object3D } from 'three';
import { type AircraftModel, buildAircraftModelInSlices } from '../../aircraft/aircraft-model';
import { applyTailLivery } from '../../aircraft/livery/tail-livery';
import { createAircraftPose } from '../../aircraft/motion/aircraft-pose';
import { filteredTrack } from '../../aircraft/motion/track/filter';
import { clearLastPosition } from '../../aircraft/motion/track/last-position-ghost';
import { createObservationDeduper } from '../../aircraft/motion/track/observation-deduper';
import { appendObservation } from '../../aircraft/motion/track/observed-track';
import type { AircraftObservation, TrafficSnapshot } from '../../aircraft/motion/track/position-snapshot';
import { followReceiver } from '../../aircraft/motion/track/receiver-change';
import { disposeAircraftModel } from '../../aircraft/placement/model-placement';
import { aircraftFamilyOf, resolveAircraftType } from '../../aircraft/types/families';
import { AIRPORT_FACTS } from '../../airports/facts';
import type { AirportCode } from '../../core/capabilities';
import type { SlicedBuild } from '../../scene/blocks/geometry/sliced-build';
import type { TrafficCapabilities } from '../traffic-capabilities';
import { modelTypeFor, type TrafficAircraft } from './traffic-aircraft';
import { createTrafficVisibility, trafficVisibility } from './visibility';

const ADDRESS = /^[\da-f]{6}$/i;

type AircraftFleetOptions = {
  icao: AirportCode;
  /** Of the scene's frame, degrees. */
  bearing: number;
  capabilities: Pick<TrafficCapabilities, 'observedOnly' | 'retainLastSeen'>;
  /** A ground continuation knows its aircraft by lower-case addresses. */
  hasContinuation: boolean;
  group: Object3D;
  labels: HTMLElement | null;
  now(): number;
  isShown(aircraft: TrafficAircraft): boolean;
  onSelect(id: string): void;
  /** Called before the aircraft is gone. */
  onRemove(aircraft: TrafficAircraft): void;
  build?: (model: string) => SlicedBuild<AircraftModel>;
};
export type AircraftFleet = ReturnType<typeof createAircraftFleet>;

/** The reported aircraft with their models and labels, from the first report until the last one is forgotten. */
export function createAircraftFleet({
  icao,
  bearing,
  capabilities: { observedOnly, retainLastSeen },
  hasContinuation,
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
  const history = { observedOnly, resetOnDiscontinuity: AIRPORT_FACTS[icao].traffic.restartsTracks ?? false };

  function usableReports({ aircraft, last_seen }: TrafficSnapshot): AircraftObservation[] {
    const reports = retainLastSeen ? [...aircraft, ...last_seen] : aircraft;
    const time = now();
    const usable = reports.filter((report) => trafficVisibility(report, time, retainLastSeen).visible);
    if (hasContinuation) for (const report of usable) if (ADDRESS.test(report.id)) report.id = report.id.toLowerCase();
    return usable;
  }

  /** Takes a snapshot in, one aircraft after the other. `onHeard` completes each before it is seen. */
  function* mergeInSlices(
    snapshot: TrafficSnapshot,
    onHeard: (aircraft: TrafficAircraft) => SlicedBuild<void>,
  ): SlicedBuild<void> {
    const seen = new Set<string>();
    for (const report of usableReports(snapshot)) {
      seen.add(report.id); // also when it brings nothing new
      if (!deduper.accept(report, now())) continue;
      yield* onHeard(yield* take(report));
      yield;
    }
    for (const aircraft of flights.values()) if (!seen.has(aircraft.id) && !isShown(aircraft)) removeFlight(aircraft);
  }

  function* take(report: AircraftObservation): SlicedBuild<TrafficAircraft> {
    const aircraft = flights.get(report.id) ?? (yield* add(report));
    appendObservation(aircraft, followReceiver(aircraft, report, bearing), history);
    clearLastPosition(aircraft);
    aircraft.groundContinuation = undefined;
    aircraft.groundSamples = report.on_ground ? (aircraft.groundSamples ?? 0) + 1 : 0;
    if (!report.on_ground) aircraft.lastAirborne = report.observed_at;
    if (report.callsign && report.callsign !== aircraft.callsign) forgetFlight(aircraft);
    Object.assign(aircraft, report);
    aircraft.modelType = modelTypeFor(aircraft);
    filteredTrack(aircraft, bearing); // now, or the next picture would do so for all at once
    return aircraft;
  }

  function* add(report: AircraftObservation): SlicedBuild<TrafficAircraft> {
    const { id, position } = report;
    const modelType = resolveAircraftType(report.model, report);
    const object = yield* build(modelType);
    object.position.set(...position);
    object.visible = false; // until it is moved to where it was at the shown time
    object.rotation.order = 'YZX'; // yaw, then pitch, then roll
    tag(object, id);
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
    label.style.display = 'none'; // until the first frame has found its place
    label.addEventListener('click', () => onSelect(id));
    // Of two names of equal weight that collide, the earlier one stays: a flight's before a gate's.
    labels?.insertBefore(label, labels.querySelector('.map-label:not(.flight)'));
    return label;
  }

  /** Brings type, model and fin up to what reports and schedule now say. */
  function* refreshModel(aircraft: TrafficAircraft): SlicedBuild<void> {
    aircraft.modelType = modelTypeFor(aircraft);
    if (aircraftFamilyOf(aircraft.modelType) !== aircraft.object.userData.family) {
      const object = yield* build(aircraft.modelType);
      if (flights.get(aircraft.id) !== aircraft) return disposeAircraftModel(object); // it has left meanwhile
      const old = aircraft.object;
      object.position.copy(old.position);
      object.rotation.copy(old.rotation);
      object.visible = old.visible;
      tag(object, aircraft.id);
      group.add(object);
      old.removeFromParent();
      disposeAircraftModel(old);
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

/** The aircraft begins another flight: what the schedule said of the one before is over. */
function forgetFlight(aircraft: TrafficAircraft): void {
  aircraft.flight_code = undefined;
  aircraft.candidate_code = undefined;
  aircraft.code = undefined;
  aircraft.airline = undefined;
}

/** A tap on any part of a model selects its aircraft. */
function tag(model: AircraftModel, id: string): void {
  model.traverse((part) => {
    part.userData['flightId'] = id;
  });
}
