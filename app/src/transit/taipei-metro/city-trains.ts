/*
 * Draws trains from arrival estimates and moves them along their tracks. `applyEstimates` adds or
 * refreshes trains, `removeExpired` drops outdated ones, and `update` moves the remaining ones and
 * the demonstration trains, which follow a clock of their own. The map of trains belongs to the
 * train entries, while a local list holds just the estimated ones for quick iteration; both must
 * refer to the same objects.
 */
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

/**
 * The offsets are added to a common clock, so the two trains start at different points of their
 * loops.
 */
const DEMONSTRATIONS = [
  { direction: 'S', destination: '南港展覽館', startOffsetS: 45 },
  { direction: 'N', destination: '動物園', startOffsetS: 100 },
];
/**
 * Converts between the centre of a train, which the motion tracks, and its front.
 */
const HALF_TRAIN_M = WENHU_TRAIN_M / 2;
/** The fields of a train that change with each estimate. */
type ChangingFields = Pick<EstimatedTrain, 'entry' | 'path' | 'direction' | 'report' | 'motionKey'>;

/**
 * The prefix is the same for all lines, and differs from that of the demonstration trains in the
 * same map.
 */
export const estimatedTrainId = ({ id }: TaipeiArrivalEstimate): string => `WENHU-ARRIVAL-${id}`;

/**
 * Manages the trains of Taipei's own metro: one for each arrival estimate, and two demonstration trains of the Wenhu
 * line.
 */
export function createCityTrains(network: TaipeiNetwork, trainEntries: TrainEntries) {
  const { trains } = trainEntries;
  let estimated: EstimatedTrain[] = [];
  let demonstrationClock = 0;
  let listedIds = new Set<string>();

  const demonstrations = createDemonstrations(network, trainEntries);

  function addOrUpdateTrain(estimate: TaipeiArrivalEstimate): void {
    const { line = WENHU, direction, destination } = estimate;
    const id = estimatedTrainId(estimate);
    const previous = trains.get(id) as EstimatedTrain | undefined;
    // A late, older estimate is ignored, while one with an equal time is applied again.
    if (previous && previous.entry.observed_at > estimate.observed_at) return;
    const changingFields: ChangingFields = {
      entry: estimate,
      path: findPath(line, direction),
      direction,
      report: { line, vehicle_no: destination }, // the real number is unknown
      motionKey: `${line}/${direction}/${estimate.id}`,
    };
    // Updating in place keeps the object that the map and the list share, along with the motion
    // reached so far.
    const train = previous ? Object.assign(previous, changingFields) : addTrain(id, line, changingFields);
    train.label.textContent = serviceHeadline(destination);
  }

  /**
   * Returns the track of a line in one direction. Its id contains both, but on the Wenhu line it may be the direction
   * alone.
   */
  function findPath(line: string, direction: string): EstimatedTrain['path'] {
    const path = network.paths.get(`${line}-${direction}`);
    if (!path && line === WENHU) return network.paths.get(direction);
    // Without a track the train stays registered but hidden, and `canDraw` returns false for it.
    return path;
  }

  function addTrain(id: string, line: string, changingFields: ChangingFields): EstimatedTrain {
    const buildModel = line === WENHU ? buildWenhuTrain : buildHighCapacityTrain;
    const entry = trainEntries.createEntry(id, line, changingFields.direction, buildModel);
    // The spread makes a new object, so this one and not `entry` must go into the map and the
    // list.
    const train: EstimatedTrain = { ...entry, kind: 'estimate', ...changingFields };
    trains.set(id, train);
    estimated.push(train);
    return train;
  }

  // Both objects are reused for every train to avoid allocations at each step. Nothing may keep a
  // reference to them beyond the handling of one train.
  const reusedPosition = { distance: 0, phase: '', speed: 0 };
  const motionTarget = { distance: 0, speed: 0, sign: 1, key: '', now: 0, end: 0 };
  const estimateAt = ({ entry: estimate, path }: EstimatedTrain, time: number) =>
    path ? interpolateArrivalEstimate(estimate, path, time, reusedPosition) : null;

  function advanceTaipeiTrain(train: EstimatedTrain, now: number, dt: number): void {
    const { entry: estimate, path, direction } = train;
    // The sign is set first, since both the sampling and the position of the front below use it.
    motionTarget.sign = distanceSign(direction);
    const position = path && sampleWithSpeed(estimateAt, train, now, motionTarget.sign);
    if (!position) {
      trainEntries.hide(train);
      return;
    }
    motionTarget.distance = position.distance;
    motionTarget.speed = position.speed;
    motionTarget.key = train.motionKey;
    motionTarget.now = now;
    // The run ends at the next station, not at the end of the track.
    motionTarget.end = stationDistance(path, estimate.next_station);
    // Distances fall along the track when the sign is −1, hence the absolute value: from 1950 to
    // 1200 is a run of 750 m.
    const runLengthM = Math.abs(motionTarget.end - stationDistance(path, estimate.station));
    train.motion = stepTimedRun(
      train.motion,
      motionTarget,
      dt,
      guidedMotionProfiles.metro,
      runLengthM,
      estimate.run_seconds,
    );
    const centre = train.motion.distance;
    // The front lies half a train ahead of the centre in the direction of travel.
    if (network.visible) trainEntries.show(train, path, centre, centre + motionTarget.sign * HALF_TRAIN_M);
    else trainEntries.hide(train);
  }

  // The object has a name so that `update` can read `isDemonstrating`, which a caller switches by
  // assigning to it.
  const cityTrains = {
    /** Whether a train can be drawn. Some runs at the edge of the scene have no track. */
    canDraw(estimate: TaipeiArrivalEstimate, now: number): boolean {
      // The track comes from the registered train, so an estimate must have been applied before it
      // can count as drawable.
      const train = trains.get(estimatedTrainId(estimate)) as EstimatedTrain | undefined;
      return train?.path !== undefined && interpolateArrivalEstimate(estimate, train.path, now) !== null;
    },
    demonstrations: demonstrations.map(({ train }) => train),
    isDemonstrating: false,
    applyEstimates(estimates: readonly TaipeiArrivalEstimate[]): void {
      // Trains missing from the new list are not removed here. They go at the next call of
      // `removeExpired`.
      listedIds = new Set(estimates.map(({ id }) => id));
      estimates.forEach(addOrUpdateTrain);
    },
    /** Removes trains whose estimate has expired or is no longer in the feed. Returns their ids. */
    removeExpired(now: number): string[] {
      // The condition is negated as a whole because `expires_at` may be NaN: `now < NaN` is false,
      // so such a train counts as expired, whereas `now >= expires_at` would keep it forever.
      const expired = estimated.filter(({ entry }) => !(now < entry.expires_at && listedIds.has(entry.id)));
      expired.forEach(trainEntries.remove);
      // Relies on the removal above having taken the ids out of the shared map.
      estimated = estimated.filter(({ id }) => trains.has(id));
      return expired.map(({ id }) => id);
    },
    update(now: number, dt: number): void {
      for (let i = 0; i < estimated.length; i++) advanceTaipeiTrain(estimated[i], now, dt);
      // The clock stands still while the demonstration is off, so the trains later continue where
      // they stopped.
      if (cityTrains.isDemonstrating) demonstrationClock += dt;
      for (let i = 0; i < demonstrations.length; i++) {
        const { train, path, startOffsetS, frontDistanceAt } = demonstrations[i];
        const front = frontDistanceAt(demonstrationClock + startOffsetS);
        const centre = front - distanceSign(train.direction) * HALF_TRAIN_M;
        // The range is half a train longer at both ends, so a train is hidden only once its whole
        // length has left the track.
        const isOnLine = centre > -HALF_TRAIN_M && centre < path.length + HALF_TRAIN_M;
        if (cityTrains.isDemonstrating && network.visible && isOnLine) trainEntries.show(train, path, centre, front);
        else trainEntries.hide(train);
      }
    },
  };
  return cityTrains;
}

export type CityTrains = ReturnType<typeof createCityTrains>;

function createDemonstrations(network: TaipeiNetwork, trainEntries: TrainEntries) {
  return DEMONSTRATIONS.flatMap(({ direction, destination, startOffsetS }) => {
    // Only the direction serves as key here. If the network has no such track, this demonstration
    // train is left out.
    const path = network.paths.get(direction);
    if (!path) return [];
    const { title } = identityOf(WENHU, destination);
    const report = { line: WENHU, vehicle_no: title }; // a demonstration train has no number
    const train: DemonstrationTrain = {
      ...trainEntries.createEntry(`WENHU-DEMO-${direction}`, WENHU, direction, buildWenhuTrain),
      kind: 'demonstration',
      report,
      destination,
    };
    train.label.textContent = serviceHeadline(destination);
    // Registered in the map but not in the list of estimated trains, so `removeExpired` never
    // touches it.
    trainEntries.trains.set(train.id, train);
    return [{ train, path, startOffsetS, frontDistanceAt: createWenhuDemoLoop(path, direction) }];
  });
}
