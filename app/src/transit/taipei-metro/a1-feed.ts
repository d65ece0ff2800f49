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
  entries: TrainEntries;
  /** Returns the server's time, Unix seconds. */
  now(): number;
};

const MAX_OUTSIDE_M = 120;

/** Returns how far a distance lies outside the drawn part of its track, metres. Negative inside. */
const distanceOutside = ({ visible_range: range, length }: TrackPath, distance: number) =>
  Math.max((range?.[0] ?? 0) - distance, distance - (range?.[1] ?? length));

function buildModel({ vehicle_type }: MetroTrainReport): CityTrainModel {
  const model = createAirportMrtTrain(vehicle_type);
  setTrainCabinLights(model, false);
  return { ...model, night: (on) => setTrainCabinLights(model, on) };
}

/** Manages the trains of the airport line near A1. Uses the same report as the scene of Taoyuan. */
export function createA1Feed({ network, entries, now }: A1FeedOptions) {
  let feed: MetroReport | undefined;
  let feedReceivedAt = Number.NaN;
  let timings = new Map<string, SegmentTiming>();
  let trains: AirportLineTrain[] = [];

  function pathOf({ vehicle_type, direction }: MetroTrainReport): TrackPath | undefined {
    const commuterPath = vehicle_type === 'commuter' ? network.paths.get(`A-C-${direction}`) : undefined;
    return commuterPath ?? network.paths.get(`A-${direction}`);
  }

  const isValid = (report: MetroTrainReport, time: number): boolean =>
    feed !== undefined && isTrainReportValid(report, feed, time, feedReceivedAt);
  /**
   * Whether the stations' cards list a train. If the last response is old, only trains that are still valid are listed.
   */
  const shouldListTrain = (report: MetroTrainReport): boolean =>
    isResponseFresh(now(), feedReceivedAt) || isValid(report, now());

  function estimatePosition(
    report: MetroTrainReport,
    time = now(),
    path = pathOf(report),
    into?: TrainEstimate,
  ): TrainEstimate | null {
    if (!path || !isValid(report, time)) return null;
    return estimateOnPath(report, path, timings.get(report.id), time, into);
  }

  /** Returns the train of a report. Undefined if the train is not near the scene, and so must not be drawn. */
  function updateOrCreateTrain(report: MetroTrainReport): AirportLineTrain | undefined {
    const { id, direction, vehicle_type } = report;
    const previous = trains.find((train) => train.id === id);
    if (previous && previous.report.observed_at > report.observed_at) return previous;
    timings.set(id, refreshSegmentTiming(report, timings.get(id)));
    const path = pathOf(report);
    const position = estimatePosition(report);
    const isNearScene = path && position && distanceOutside(path, position.distance) <= MAX_OUTSIDE_M;
    if (!isNearScene) return undefined;
    const canKeepModel = previous?.report.vehicle_type === vehicle_type;
    const entry = canKeepModel ? previous : entries.createEntry(id, AIRPORT_LINE, direction, () => buildModel(report));
    const motionKey = `${direction}/${report.trip_id}`;
    const train = Object.assign(entry, { kind: 'taoyuan-a1', report, path, direction, motionKey } as const);
    train.label.textContent = trainLabelText({ ...report, service_type: vehicle_type }, now());
    return train;
  }

  /** Applies the last valid report. Trains that are no longer valid in it are removed. */
  function ingest(report: MetroReport | undefined, receivedAt: number): void {
    feed = report;
    feedReceivedAt = receivedAt;
    const reports = new Map(report?.trains.map((train) => [train.id, train]));
    const updatedTrains: AirportLineTrain[] = [];
    for (const trainReport of reports.values()) {
      const train = updateOrCreateTrain(trainReport);
      if (train) updatedTrains.push(train);
    }
    for (const train of trains) if (!updatedTrains.includes(train)) entries.remove(train);
    for (const train of updatedTrains) entries.trains.set(train.id, train);
    trains = updatedTrains;
    timings = new Map([...timings].filter(([id]) => reports.has(id)));
  }

  const reusedEstimate = { distance: 0, state: '', next: '', speed: 0 };
  const target = { distance: 0, speed: 0, sign: 1, key: '', now: 0, end: 0 };
  const estimateAt = ({ report, path }: AirportLineTrain, time: number) =>
    estimatePosition(report, time, path, reusedEstimate);

  /** Moves a train. Returns whether it is on the drawn part of its track. */
  function moveTrain(train: AirportLineTrain, dt: number): boolean {
    target.sign = distanceSign(train.direction);
    const position = sampleWithSpeed(estimateAt, train, target.now, target.sign);
    if (!position) return false;
    target.distance = position.distance;
    target.speed = position.speed;
    target.key = train.motionKey;
    target.end = target.sign > 0 ? train.path.length : 0;
    train.motion = stepWithRunningStart(train.motion, target, dt, guidedMotionProfiles.airportRail);
    return distanceOutside(train.path, train.motion.distance) < 0;
  }

  function update(dt: number): void {
    target.now = now();
    for (let i = 0; i < trains.length; i++) {
      const train = trains[i];
      const isOnDrawnTrack = moveTrain(train, dt);
      if (isOnDrawnTrack && network.visible) entries.show(train, train.path, train.motion!.distance);
      else entries.hide(train);
    }
  }

  return {
    ingest,
    update,
    now,
    shouldListTrain,
    estimate: estimatePosition,
    get feed() {
      return feed;
    },
    get active() {
      return trains.filter(({ report }) => estimatePosition(report));
    },
  };
}

export type A1Feed = ReturnType<typeof createA1Feed>;
