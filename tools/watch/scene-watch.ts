import type { Object3D } from 'three';
import { footprintsTouch } from '../../app/src/aircraft/placement/ground-obstacles';
import { aircraftFootprintOf } from '../../app/src/aircraft/placement/model-placement';
import { createMovementCount } from './movements';

const ON_GROUND_BELOW_M = 9; // height of the tallest aircraft's centre
const NEIGHBOURS_S = 0.5; // time between two comparisons of all aircraft with each other
/** A step is a jump if it is longer than the previous speed explains, by this factor and these allowances. */
const STEP = { times: 1.5, spareMs: 5, spareM: 1.5 };
const FASTEST_PUSHBACK_MPS = 5;
const SPEED_OVER_S = 0.5;
/** After a long frame, the scene catches up by running at most this much faster than the clock. */
const CATCH_UP = 1.25;
/**
 * If new reports arrive during a longer frame than this, aircraft fall a little behind, and catch up within some
 * seconds.
 */
const HALTED_S = 0.15;
/** After a longer frame than this, everything has moved so far that no jump can be recognised. */
const FROZEN_S = 0.5;

/** Position of a model. `time` is the moment that the scene showed, in seconds. */
type Place = { x: number; y: number; z: number; time: number };
/** `lookedAt` and `before` are the times of the last two checks, in seconds. */
type Seen = {
  last: Place;
  lookedAt: number;
  before: number;
  mark: Place;
  /** Whether there was a long frame since `mark`. The speed measured from there is then too low. */
  hasHalted: boolean;
  speed: number | null;
  isFaint: boolean;
};

/** Where a reported aircraft was drawn, in scene metres, and the moment that the scene showed, in Unix seconds. */
export type DrawnPlace = { address: string; shownTime: number; x: number; z: number };

type SceneWatchOptions = {
  /** Contains the models of all aircraft, both reported and scheduled ones. */
  group: Object3D;
  /** Returns the flight code of a model, if it has one. */
  codeOf(model: Object3D): string | undefined;
  /** Positions of the stands as [x, z]. */
  stands: readonly (readonly number[])[];
};

/**
 * Watches an airport's aircraft frame by frame, as a user would see them, and reports what cannot happen in reality.
 */
export function createSceneWatch({ group, codeOf, stands }: SceneWatchOptions) {
  const seen = new Map<Object3D, Seen>();
  /** The faults, each with the time in seconds at which it was first seen. */
  const faults = new Map<string, number>();
  /** Aircraft that faded out at a wrong position and in at the right one. */
  const relocations: string[] = [];
  const moved = new Set<Object3D>();
  const movements = createMovementCount(stands);
  const drawn: DrawnPlace[] = [];
  let comparedAt = -Infinity;
  let lookedAt = 0;
  let frozenS = 0;

  const nameOf = (model: Object3D): string => codeOf(model) || model.userData['flightId'];
  const isOnGround = ({ position }: Object3D) => position.y < ON_GROUND_BELOW_M;

  /** Returns the moment for which the scene shows a model, Unix seconds. At Taichung each aircraft has its own. */
  const shownTimeOf = ({ userData }: Object3D): number | undefined =>
    userData['shownTime'] ?? group.userData['shownTime'];

  function follow(model: Object3D, now: number, note: (fault: string) => void): void {
    // After a long frame, aircraft move one or two frames later. So their steps are compared with the scene's time, not
    // with the real one.
    const time = (model.userData['flightId'] && shownTimeOf(model)) || now;
    const place = { x: model.position.x, y: model.position.y, z: model.position.z, time };
    const isFaint = model.userData['visualLastPosition'] === true;
    const known = seen.get(model);
    if (!known) {
      const unknown = { mark: place, hasHalted: false, speed: null };
      seen.set(model, { last: place, lookedAt: now, before: now, ...unknown, isFaint });
      return;
    }
    const { last, before, mark, speed } = known;
    const step = apart(last, place);
    if (step === 0 && time === last.time) return; // the same frame again, drawn in another resolution
    known.hasHalted ||= time - last.time > HALTED_S;
    // The real time of two frames counts, because the page may have read its clock earlier in one than in the other.
    const seconds = Math.min(time - last.time, CATCH_UP * (now - before));
    if (speed !== null && step > STEP.spareM + STEP.times * (speed + STEP.spareMs) * seconds) {
      if (isFaint && known.isFaint) relocations.push(`${nameOf(model)} by ${Math.round(step)} m`);
      else note(`${nameOf(model)} jumps ${Math.round(step)} m from ${Math.round(speed)} m/s`);
      Object.assign(known, { mark: place, hasHalted: false, speed: null });
    } else if (time - mark.time >= SPEED_OVER_S) {
      const { y: yaw } = model.rotation;
      const forward = ((place.x - mark.x) * Math.cos(yaw) - (place.z - mark.z) * Math.sin(yaw)) / (time - mark.time);
      if (forward < -FASTEST_PUSHBACK_MPS) note(`${nameOf(model)} goes tail first`);
      if (forward > 1) moved.add(model);
      movements.note(model, place, isOnGround(model), forward, time - mark.time);
      const measured = apart(mark, place) / (time - mark.time);
      if (!known.hasHalted) known.speed = measured;
      else if (speed !== null) known.speed = Math.max(speed, measured);
      Object.assign(known, { mark: place, hasHalted: false });
    }
    Object.assign(known, { last: place, lookedAt: now, before: known.lookedAt, isFaint });
  }

  function compare(models: readonly Object3D[], note: (fault: string) => void): void {
    for (const [index, model] of models.entries()) {
      const code = codeOf(model);
      if (model.userData['modelOccluded']) note(`${nameOf(model)} stands in a building`);
      for (const other of models.slice(index + 1)) {
        if (code && code === codeOf(other)) note(`${code} is in two places`);
        if (!isOnGround(model) || !isOnGround(other)) continue;
        if (footprintsTouch(aircraftFootprintOf(model), aircraftFootprintOf(other))) {
          note(`${nameOf(model)} touches ${nameOf(other)}`);
        }
      }
    }
  }

  return {
    /** Must be called after each frame. `time` in seconds. */
    look(time: number): void {
      const note = (fault: string) => faults.has(fault) || faults.set(fault, time);
      if (time - lookedAt > FROZEN_S) {
        frozenS += time - lookedAt;
        seen.clear();
      }
      lookedAt = time;
      const models = visibleModels(group);
      for (const model of seen.keys()) if (!models.includes(model)) seen.delete(model);
      for (const model of models) follow(model, time, note);
      if (time - comparedAt < NEIGHBOURS_S) return;
      comparedAt = time;
      compare(models, note);
      for (const model of models) {
        const { userData, position } = model;
        // Aircraft are drawn faintly at their last known positions when they are no longer there.
        if (!userData['flightId'] || userData['visualLastPosition']) continue;
        drawn.push({ address: userData['flightId'], shownTime: shownTimeOf(model)!, x: position.x, z: position.z });
      }
    },
    codes: (): string[] => visibleModels(group).flatMap((model) => codeOf(model) || []),
    report: () => ({
      faults: [...faults].map(([fault, time]) => `${fault} after ${Math.round(time)} s`),
      relocations,
      moving: moved.size,
      frozenS,
      counts: movements.counts,
      drawn,
    }),
  };
}

const apart = (from: Place, to: Place): number => Math.hypot(to.x - from.x, to.y - from.y, to.z - from.z);

function visibleModels(part: Object3D): Object3D[] {
  if (!part.visible) return [];
  const { family, flightId, boardingKey } = part.userData;
  return family && (flightId || boardingKey) ? [part] : part.children.flatMap(visibleModels);
}
