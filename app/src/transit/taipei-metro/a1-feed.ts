/*
 * Turns the airport line's reports into train entries near the terminus and moves them between
 * reports. A report enters through `ingest`, which rebuilds the list of trains and the timing of
 * their segments. `update` then estimates a position for each listed train, eases its motion
 * towards it, and shows or hides the entry. The latest report, its time of receipt, the timings
 * and the list are shared through one closure, so positions stay null until a first report has
 * been ingested. The same estimate also answers the questions of other modules, without moving
 * anything.
 */
import {
  isResponseFresh,
  isTrainReportValid,
  type MetroReport,
  type MetroTrainReport,
} from '../kit/airport-line/report';
import { trainLabelText } from '../kit/airport-line/report-texts';
import type { TrainEstimate } from '../kit/airport-line/train-estimate';
import { createAirportMrtTrain } from '../kit/airport-line/train-models';
import { guidedMotionProfiles, sampleWithSpeed, stepWithRunningStart } from '../kit/guided-motion';
import { distanceSign } from '../kit/network-data';
import type { TrackPath } from '../kit/track-path';
import type { CityTrainModel } from '../kit/trains/city-train';
import { setTrainCabinLights } from '../kit/trains/train-model';
import { estimateOnPath, refreshSegmentTiming, type SegmentTiming } from './a1-estimate';
import type { TaipeiNetwork } from './network';
import { AIRPORT_LINE } from './rail-data';
import type { AirportLineTrain, TrainEntries } from './train-entries';

type A1FeedOptions = {
  network: Pick<TaipeiNetwork, 'paths' | 'visible'>;
  trainEntries: TrainEntries;
  /** Returns the server's time, Unix seconds. */
  now(): number;
};

/**
 * This limit is wider than the test in `update`, which shows a train only inside the visible
 * range. An entry thus already exists and moves before the train comes into view.
 */
const MAX_OUTSIDE_M = 120;

/** Returns how far a distance lies outside the drawn part of its track, metres. Negative inside. */
const distanceOutsideVisibleRange = ({ visible_range: range, length }: TrackPath, distance: number) =>
  Math.max((range?.[0] ?? 0) - distance, distance - (range?.[1] ?? length));

/**
 * The spread makes a new object whose `night` replaces one the model may have had. The callback
 * still acts on the model built here.
 */
function buildModel({ vehicle_type }: MetroTrainReport): CityTrainModel {
  const model = createAirportMrtTrain(vehicle_type);
  setTrainCabinLights(model, false);
  return { ...model, night: (on) => setTrainCabinLights(model, on) };
}

/**
 * Manages the airport line's trains near its terminus A1. They come from the same report as those on the page of
 * Taoyuan airport.
 */
export function createA1Feed({ network, trainEntries, now }: A1FeedOptions) {
  let latestReport: MetroReport | undefined;
  // Until a first report arrives, comparisons with NaN are false.
  let reportReceivedAt = Number.NaN;
  // Kept by train id across reports, because a new timing is derived from the previous one.
  let segmentTimings = new Map<string, SegmentTiming>();
  let trains: AirportLineTrain[] = [];

  function pathOf({ vehicle_type, direction }: MetroTrainReport): TrackPath | undefined {
    // A commuter train prefers a track of its own and falls back to the common one if the network
    // lacks it.
    const commuterPath = vehicle_type === 'commuter' ? network.paths.get(`A-C-${direction}`) : undefined;
    return commuterPath ?? network.paths.get(`A-${direction}`);
  }

  const isReportCurrent = (report: MetroTrainReport, time: number): boolean =>
    latestReport !== undefined && isTrainReportValid(report, latestReport, time, reportReceivedAt);
  /**
   * Whether the stations' cards list a train. If the last response is old, the train's report must still be current.
   */
  const shouldListTrain = (report: MetroTrainReport): boolean =>
    isResponseFresh(now(), reportReceivedAt) || isReportCurrent(report, now());

  // `moveTrain` passes a stored path and a shared result object. Callers that give just a report
  // get the current time and a path looked up anew.
  function estimatePosition(
    report: MetroTrainReport,
    time = now(),
    path = pathOf(report),
    into?: TrainEstimate,
  ): TrainEstimate | null {
    if (!path || !isReportCurrent(report, time)) return null;
    return estimateOnPath(report, path, segmentTimings.get(report.id), time, into);
  }

  /** Returns the train of a report. Undefined if the train is not near the scene, and so must not be drawn. */
  function updateOrCreateTrain(report: MetroTrainReport): AirportLineTrain | undefined {
    const { id, direction, vehicle_type } = report;
    const previous = trains.find((train) => train.id === id);
    // An older observation must not overwrite a newer one: with 100 stored, 90 is ignored, but
    // another 100 is applied again. The train is still returned, since `ingest` removes those it
    // does not get back.
    if (previous && previous.report.observed_at > report.observed_at) return previous;
    // This must come before `estimatePosition`, which reads the timing from the map.
    segmentTimings.set(id, refreshSegmentTiming(report, segmentTimings.get(id)));
    const path = pathOf(report);
    const position = estimatePosition(report);
    // For a visible range of 500 to 2000, a train at 400 is 100 m outside and stays, while one at
    // 350 is 150 m outside and is dropped.
    const isNearScene = path && position && distanceOutsideVisibleRange(path, position.distance) <= MAX_OUTSIDE_M;
    if (!isNearScene) return undefined;
    // The model depends on the vehicle type, so a changed type needs a new entry under the same
    // id.
    const canKeepModel = previous?.report.vehicle_type === vehicle_type;
    const entry = canKeepModel
      ? previous
      : trainEntries.createEntry(id, AIRPORT_LINE, direction, () => buildModel(report));
    const motionKey = `${direction}/${report.trip_id}`;
    // Assigning in place keeps the object's identity, by which `ingest` recognises a kept train,
    // and also its current motion.
    const train = Object.assign(entry, { kind: 'taoyuan-a1', report, path, direction, motionKey } as const);
    train.label.textContent = trainLabelText({ ...report, service_type: vehicle_type }, now());
    return train;
  }

  /** Updates the trains from a report. Removes trains that are not in the report, or whose data have expired. */
  function ingest(report: MetroReport | undefined, receivedAt: number): void {
    // Both values must be set before the loop, because the validity check of each train reads
    // them.
    latestReport = report;
    reportReceivedAt = receivedAt;
    // Duplicate ids collapse, and the last one wins. Without a report the map is empty, so all
    // trains are removed below.
    const trainReports = new Map(report?.trains.map((train) => [train.id, train]));
    const updatedTrains: AirportLineTrain[] = [];
    for (const trainReport of trainReports.values()) {
      const train = updateOrCreateTrain(trainReport);
      if (train) updatedTrains.push(train);
    }
    // Removal comes first: a train whose vehicle type changed has an old and a new entry with one
    // id, and the new one must be in the map afterwards.
    for (const train of trains) if (!updatedTrains.includes(train)) trainEntries.remove(train);
    for (const train of updatedTrains) trainEntries.trains.set(train.id, train);
    trains = updatedTrains;
    // Timings go by the report, not by the drawn trains, so a train that is still too far away
    // keeps its timing.
    segmentTimings = new Map([...segmentTimings].filter(([id]) => trainReports.has(id)));
  }

  // This object and `motionTarget` are overwritten for every train, so their values hold only
  // within one call of `moveTrain`.
  const reusedEstimate = { distance: 0, state: '', next: '', speed: 0 };
  const motionTarget = { distance: 0, speed: 0, sign: 1, key: '', now: 0, end: 0 };
  const estimateAt = ({ report, path }: AirportLineTrain, time: number) =>
    estimatePosition(report, time, path, reusedEstimate);

  /** Moves a train. Returns its distance along its track, or undefined if its position is unknown. */
  function moveTrain(train: AirportLineTrain, time: number, dt: number): number | undefined {
    const sign = distanceSign(train.direction);
    const position = sampleWithSpeed(estimateAt, train, time, sign);
    if (!position) return undefined;
    motionTarget.now = time;
    motionTarget.sign = sign;
    motionTarget.distance = position.distance;
    motionTarget.speed = position.speed;
    motionTarget.key = train.motionKey;
    // The motion ends at the end of the track that lies ahead: its full length for a positive
    // sign, otherwise 0.
    motionTarget.end = sign > 0 ? train.path.length : 0;
    train.motion = stepWithRunningStart(train.motion, motionTarget, dt, guidedMotionProfiles.airportRail);
    return train.motion.distance;
  }

  function update(dt: number): void {
    const time = now();
    for (let i = 0; i < trains.length; i++) {
      const train = trains[i];
      const distance = moveTrain(train, time, dt);
      // Exactly on the border the result is 0, which counts as outside.
      const isInScene = distance !== undefined && distanceOutsideVisibleRange(train.path, distance) < 0;
      if (isInScene && network.visible) trainEntries.show(train, train.path, distance);
      else trainEntries.hide(train);
    }
  }

  return {
    ingest,
    update,
    now,
    shouldListTrain,
    estimate: estimatePosition,
    get feed() {
      return latestReport;
    },
    // Evaluated at each reading, so trains whose data expired since the last report are left out
    // although the list still holds them.
    get active() {
      return trains.filter(({ report }) => estimatePosition(report));
    },
  };
}

export type AirportLineTrains = ReturnType<typeof createA1Feed>;
