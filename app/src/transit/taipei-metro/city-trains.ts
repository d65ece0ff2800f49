import { serviceHeadline } from '../kit/cards/identity';
import { guidedMotionProfiles, sampleWithSpeed, stepTimedRun } from '../kit/guided-motion';
import { distanceSign } from '../kit/network-data';
import type { TaipeiArrivalEstimate } from '../kit/next-trains';
import { buildHighCapacityTrain } from './high-capacity-model';
import type { TaipeiNetwork } from './network';
import { identityOf, WENHU } from './rail-data';
import type { DemonstrationTrain, EstimatedTrain, TrainEntries } from './train-entries';
import { createWenhuDemoLoop, interpolateArrivalEstimate, stationDistance } from './train-motion';
import { buildWenhuTrain, WENHU_TRAIN_M } from './wenhu-model';

const DEMONSTRATIONS = [
  { direction: 'S', destination: '南港展覽館', aheadS: 45 },
  { direction: 'N', destination: '動物園', aheadS: 100 },
];
const HEAD_M = WENHU_TRAIN_M / 2;
/** The fields of a train that change with each estimate. */
type EstimateFacts = Pick<EstimatedTrain, 'entry' | 'path' | 'direction' | 'report' | 'motionKey'>;

export const estimatedTrainId = ({ id }: TaipeiArrivalEstimate): string => `WENHU-ARRIVAL-${id}`;

/**
 * Manages the trains of Taipei's own metro: one for each arrival estimate, and two demonstration trains of the Wenhu
 * line.
 */
export function createCityTrains(network: TaipeiNetwork, entries: TrainEntries) {
  const { trains } = entries;
  let estimated: EstimatedTrain[] = [];
  let demonstrationClock = 0;
  let listedIds = new Set<string>();

  const demonstrations = createDemonstrations(network, entries);

  function updateTrain(estimate: TaipeiArrivalEstimate): void {
    const { line = WENHU, direction, destination } = estimate;
    const id = estimatedTrainId(estimate);
    const previous = trains.get(id) as EstimatedTrain | undefined;
    if (previous && previous.entry.observed_at > estimate.observed_at) return;
    const facts: EstimateFacts = {
      entry: estimate,
      path: findPath(line, direction),
      direction,
      report: { line, vehicle_no: destination },
      motionKey: `${line}/${direction}/${estimate.id}`,
    };
    const train = previous ? Object.assign(previous, facts) : addTrain(id, line, facts);
    train.label.textContent = serviceHeadline(destination);
  }

  /** Returns the track of a line in one direction. Those of the Wenhu line may be listed without the line. */
  function findPath(line: string, direction: string): EstimatedTrain['path'] {
    const path = network.paths.get(`${line}-${direction}`);
    if (!path && line === WENHU) return network.paths.get(direction);
    return path;
  }

  function addTrain(id: string, line: string, facts: EstimateFacts): EstimatedTrain {
    const buildModel = line === WENHU ? buildWenhuTrain : buildHighCapacityTrain;
    const entry = entries.createEntry(id, line, facts.direction, buildModel);
    const train: EstimatedTrain = { ...entry, kind: 'estimate', ...facts };
    trains.set(id, train);
    estimated.push(train);
    return train;
  }

  const sample = { distance: 0, phase: '', speed: 0 };
  const target = { distance: 0, speed: 0, sign: 1, key: '', now: 0, end: 0 };
  const estimateAt = ({ entry: estimate, path }: EstimatedTrain, time: number) =>
    path ? interpolateArrivalEstimate(estimate, path, time, sample) : null;

  function advanceTaipeiTrain(train: EstimatedTrain, now: number, dt: number): void {
    const { entry: estimate, path, direction } = train;
    target.sign = distanceSign(direction);
    const position = path && sampleWithSpeed(estimateAt, train, now, target.sign);
    if (!position) {
      entries.hide(train);
      return;
    }
    target.distance = position.distance;
    target.speed = position.speed;
    target.key = train.motionKey;
    target.now = now;
    target.end = stationDistance(path, estimate.next_station);
    const distanceM = Math.abs(target.end - stationDistance(path, estimate.station));
    train.motion = stepTimedRun(train.motion, target, dt, guidedMotionProfiles.metro, distanceM, estimate.run_seconds);
    const centre = train.motion.distance;
    if (network.visible) entries.show(train, path, centre, centre + target.sign * HEAD_M);
    else entries.hide(train);
  }

  const cityTrains = {
    /** Whether a train can be drawn. Some runs at the edge of the scene have no track. */
    canDraw(estimate: TaipeiArrivalEstimate, now: number): boolean {
      const train = trains.get(estimatedTrainId(estimate)) as EstimatedTrain | undefined;
      return train?.path !== undefined && interpolateArrivalEstimate(estimate, train.path, now) !== null;
    },
    demonstrations: demonstrations.map(({ train }) => train),
    isDemonstrating: false,
    accept(estimates: readonly TaipeiArrivalEstimate[]): void {
      listedIds = new Set(estimates.map(({ id }) => id));
      estimates.forEach(updateTrain);
    },
    /** Removes trains whose estimate has expired or is no longer in the feed. Returns their ids. */
    removeExpired(now: number): string[] {
      const expired = estimated.filter(({ entry }) => !(now < entry.expires_at && listedIds.has(entry.id)));
      expired.forEach(entries.remove);
      estimated = estimated.filter(({ id }) => trains.has(id));
      return expired.map(({ id }) => id);
    },
    update(now: number, dt: number): void {
      for (let i = 0; i < estimated.length; i++) advanceTaipeiTrain(estimated[i], now, dt);
      if (cityTrains.isDemonstrating) demonstrationClock += dt;
      for (let i = 0; i < demonstrations.length; i++) {
        const { train, path, aheadS, headAt } = demonstrations[i];
        const head = headAt(demonstrationClock + aheadS);
        const centre = head - distanceSign(train.direction) * HEAD_M;
        const isOnLine = centre > -HEAD_M && centre < path.length + HEAD_M;
        if (cityTrains.isDemonstrating && network.visible && isOnLine) entries.show(train, path, centre, head);
        else entries.hide(train);
      }
    },
  };
  return cityTrains;
}

export type CityTrains = ReturnType<typeof createCityTrains>;

function createDemonstrations(network: TaipeiNetwork, entries: TrainEntries) {
  return DEMONSTRATIONS.flatMap(({ direction, destination, aheadS }) => {
    const path = network.paths.get(direction);
    if (!path) return [];
    const report = { line: WENHU, vehicle_no: identityOf(WENHU, destination).title };
    const train: DemonstrationTrain = {
      ...entries.createEntry(`WENHU-DEMO-${direction}`, WENHU, direction, buildWenhuTrain),
      kind: 'demonstration',
      report,
      destination,
    };
    train.label.textContent = serviceHeadline(destination);
    entries.trains.set(train.id, train);
    return [{ train, path, aheadS, headAt: createWenhuDemoLoop(path, direction) }];
  });
}
