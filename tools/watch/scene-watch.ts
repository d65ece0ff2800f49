import type { Object3D } from 'three';
import { footprintsOverlap } from '../../app/src/aircraft/placement/ground-obstacles';
import { aircraftFootprintOf } from '../../app/src/aircraft/placement/model-placement';
import { createMovementCounter } from './movements';

const MIN_FLYING_HEIGHT_M = 9; // on the ground, the centre of even the tallest aircraft is lower
const COMPARE_INTERVAL_S = 0.5; // time between two comparisons of all aircraft with each other
/**
 * An aircraft jumps if it moves farther from one frame to the next than `allowanceM` + `factor` × (speed +
 * `allowanceMps`) × time.
 */
const MAX_STEP = { factor: 1.5, allowanceMps: 5, allowanceM: 1.5 };
const MAX_PUSHBACK_MPS = 5;
const SPEED_SAMPLE_S = 0.5;
/** After a long frame, the scene catches up by running at most this much faster than the clock. */
const MAX_CATCH_UP = 1.25;
/**
 * A frame that takes longer than this counts as long. If new positions arrive during it, aircraft move too slowly at
 * first, and then faster until they have caught up.
 */
const LONG_FRAME_S = 0.15;
/** In a frame that takes longer than this, everything moves so far that no jump can be recognised. */
const FROZEN_FRAME_S = 0.5;

/** Position of a model. `time` is the scene's time when the model was there, in seconds. */
type TimedPosition = { x: number; y: number; z: number; time: number };
/** `checkedAt` and `previouslyCheckedAt` are the times of the last two checks, in seconds. */
type TrackedModel = {
  last: TimedPosition;
  checkedAt: number;
  previouslyCheckedAt: number;
  sampleStart: TimedPosition;
  /** Whether there was a long frame since `sampleStart`. The speed measured from there is then too low. */
  hadLongFrame: boolean;
  speedMps: number | null;
  isFaint: boolean;
};

/** Where a reported aircraft was drawn, in scene metres, and the moment that the scene showed, in Unix seconds. */
export type DrawnPosition = { address: string; renderTime: number; x: number; z: number };

type SceneWatchOptions = {
  /** Contains the models of all aircraft, both reported and scheduled ones. */
  group: Object3D;
  /** Returns the flight code of a model, if it has one. */
  flightCodeOf(model: Object3D): string | undefined;
  /** Positions of the stands as [x, z]. */
  stands: readonly (readonly number[])[];
};

/**
 * Watches an airport's aircraft frame by frame, as a user would see them, and reports what cannot happen in reality.
 */
export function createSceneWatch({ group, flightCodeOf, stands }: SceneWatchOptions) {
  const trackedModels = new Map<Object3D, TrackedModel>();
  /** The faults, each with the time in seconds at which it was first seen. */
  const faults = new Map<string, number>();
  /** Aircraft that faded out at a wrong position and in at the right one. */
  const relocations: string[] = [];
  const movedModels = new Set<Object3D>();
  const movements = createMovementCounter(stands);
  const drawnPositions: DrawnPosition[] = [];
  let comparedAt = -Infinity;
  let checkedAt = 0;
  let frozenS = 0;

  const nameOf = (model: Object3D): string => flightCodeOf(model) || model.userData['flightId'];
  /** Whether a parked aircraft has been removed. Its model then fades out, and may touch the reported aircraft. */
  function isFadingOut(model: Object3D): boolean {
    const { boardingKey, scheduledApron: isOnPreviewPage } = model.userData;
    return boardingKey !== undefined && !isOnPreviewPage && flightCodeOf(model) === undefined;
  }
  const isOnGround = ({ position }: Object3D) => position.y < MIN_FLYING_HEIGHT_M;

  /**
   * Returns the time to which the shown position of an aircraft belongs, Unix seconds. At Taichung this time differs
   * between aircraft.
   */
  const renderTimeOf = ({ userData }: Object3D): number | undefined =>
    userData['renderTime'] ?? group.userData['renderTime'];

  function trackModel(model: Object3D, now: number, addFault: (fault: string) => void): void {
    // After a long frame, the scene moves aircraft one or two frames late. So their speed is measured in the scene's
    // time, not in real time.
    const time = (model.userData['flightId'] && renderTimeOf(model)) || now;
    const position = { x: model.position.x, y: model.position.y, z: model.position.z, time };
    const isFaint = model.userData['visualLastPosition'] === true;
    const trackedModel = trackedModels.get(model);
    if (!trackedModel) {
      const unknown = { sampleStart: position, hadLongFrame: false, speedMps: null };
      trackedModels.set(model, { last: position, checkedAt: now, previouslyCheckedAt: now, ...unknown, isFaint });
      return;
    }
    const { last, previouslyCheckedAt, sampleStart, speedMps } = trackedModel;
    const step = distanceBetween(last, position);
    const isSameFrame = step === 0 && time === last.time; // drawn again in another resolution
    if (isSameFrame) return;
    trackedModel.hadLongFrame ||= time - last.time > LONG_FRAME_S;
    // The page may read its clock early in one frame and late in the next. Then the scene's time advances by more than
    // the real time since the last frame, but never by more than the real time since the last frame but one.
    const seconds = Math.min(time - last.time, MAX_CATCH_UP * (now - previouslyCheckedAt));
    const hasJumped =
      speedMps !== null && step > MAX_STEP.allowanceM + MAX_STEP.factor * (speedMps + MAX_STEP.allowanceMps) * seconds;
    if (hasJumped) {
      if (isFaint && trackedModel.isFaint) relocations.push(`${nameOf(model)} by ${Math.round(step)} m`);
      else addFault(`${nameOf(model)} jumps ${Math.round(step)} m from ${Math.round(speedMps)} m/s`);
      Object.assign(trackedModel, { sampleStart: position, hadLongFrame: false, speedMps: null });
    } else if (time - sampleStart.time >= SPEED_SAMPLE_S) evaluateSample(model, trackedModel, position, addFault);
    Object.assign(trackedModel, {
      last: position,
      checkedAt: now,
      previouslyCheckedAt: trackedModel.checkedAt,
      isFaint,
    });
  }

  /** Checks and records how a model has moved since `sampleStart`, and begins the next sample at `position`. */
  function evaluateSample(
    model: Object3D,
    trackedModel: TrackedModel,
    position: TimedPosition,
    addFault: (fault: string) => void,
  ): void {
    const { sampleStart } = trackedModel;
    const seconds = position.time - sampleStart.time;
    const { y: yaw } = model.rotation;
    const forwardM = (position.x - sampleStart.x) * Math.cos(yaw) - (position.z - sampleStart.z) * Math.sin(yaw);
    const forwardMps = forwardM / seconds;
    if (forwardMps < -MAX_PUSHBACK_MPS) addFault(`${nameOf(model)} moves backwards too fast`);
    if (forwardMps > 1) movedModels.add(model);
    movements.update(model, position, isOnGround(model), forwardMps, seconds);
    updateSpeed(trackedModel, distanceBetween(sampleStart, position) / seconds);
    Object.assign(trackedModel, { sampleStart: position, hadLongFrame: false });
  }

  /** Finds aircraft that stand in a building or touch each other, and flights that are in two places. */
  function checkForConflicts(models: readonly Object3D[], addFault: (fault: string) => void): void {
    for (const [index, model] of models.entries()) {
      const code = flightCodeOf(model);
      if (model.userData['modelOccluded']) addFault(`${nameOf(model)} stands in a building`);
      for (const other of models.slice(index + 1)) {
        if (code && code === flightCodeOf(other)) addFault(`${code} is in two places`);
        if (!isOnGround(model) || !isOnGround(other)) continue;
        if (footprintsOverlap(aircraftFootprintOf(model), aircraftFootprintOf(other))) {
          addFault(`${nameOf(model)} touches ${nameOf(other)}`);
        }
      }
    }
  }

  return {
    /** Must be called after each frame. `time` in seconds. */
    check(time: number): void {
      const addFault = (fault: string) => {
        if (!faults.has(fault)) faults.set(fault, time);
      };
      if (time - checkedAt > FROZEN_FRAME_S) {
        frozenS += time - checkedAt;
        trackedModels.clear();
      }
      checkedAt = time;
      const models = findVisibleAircraft(group).filter((model) => !isFadingOut(model));
      for (const model of trackedModels.keys()) if (!models.includes(model)) trackedModels.delete(model);
      for (const model of models) trackModel(model, time, addFault);
      if (time - comparedAt < COMPARE_INTERVAL_S) return;
      comparedAt = time;
      checkForConflicts(models, addFault);
      for (const model of models) {
        const { userData, position } = model;
        // Aircraft without new reports are drawn faintly where they were last seen, which is no error.
        if (!userData['flightId'] || userData['visualLastPosition']) continue;
        drawnPositions.push({
          address: userData['flightId'],
          renderTime: renderTimeOf(model)!,
          x: position.x,
          z: position.z,
        });
      }
    },
    visibleFlightCodes: (): string[] => findVisibleAircraft(group).flatMap((model) => flightCodeOf(model) || []),
    report: () => ({
      faults: [...faults].map(([fault, time]) => `${fault} after ${Math.round(time)} s`),
      relocations,
      moving: movedModels.size,
      frozenS,
      counts: movements.counts,
      drawnPositions,
    }),
  };
}

/** The speed that was measured over a long frame is too low, so then the previous one stays if it is higher. */
function updateSpeed(trackedModel: TrackedModel, measuredMps: number): void {
  const { hadLongFrame, speedMps: previousMps } = trackedModel;
  if (!hadLongFrame) trackedModel.speedMps = measuredMps;
  else if (previousMps !== null) trackedModel.speedMps = Math.max(previousMps, measuredMps);
}

const distanceBetween = (from: TimedPosition, to: TimedPosition): number =>
  Math.hypot(to.x - from.x, to.y - from.y, to.z - from.z);

function findVisibleAircraft(part: Object3D): Object3D[] {
  if (!part.visible) return [];
  const { family, flightId, boardingKey } = part.userData;
  const isAircraft = family && (flightId || boardingKey);
  return isAircraft ? [part] : part.children.flatMap(findVisibleAircraft);
}
