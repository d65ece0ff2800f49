/*
 * Builds the simulated aircraft with its label and crew, and connects the turnaround to the page
 * and to the rest of the airport. The owner calls `update` once a frame; it takes a snapshot of
 * the obstacles, runs the simulation steps, and then animates the models and refreshes the text
 * once. The returned object reads the running state through getters and reports two kinds of area:
 * the fixed reservations and the footprints that are occupied now. Switching off pauses nothing:
 * the next switching on starts a new lap. `destroy` is final.
 */
import { Group, type Object3D } from 'three';
import { updateAircraftLights } from '../../../aircraft/aircraft-lights';
import { updateAircraftEngines } from '../../../aircraft/engines/fans';
import { clampTimeStep, KMH_PER_MPS } from '../../../aircraft/motion/motion-units';
import type { Footprint } from '../../../aircraft/placement/footprints';
import { aircraftFootprintOf } from '../../../aircraft/placement/model-placement';
import { setText } from '../../../runtime/page/page-utilities';
import type { AirportSceneData } from '../../../scene/contracts/scene-data';
import type { Clock } from '../../routing/search';
import { flashServiceBeacons } from '../../vehicles/beacons';
import { animateCrewFigure } from '../../vehicles/crew-figure';
import { placeTowBar } from '../../vehicles/service-models';
import {
  buildEstimatedAircraft,
  createEstimateLabel,
  estimatedAircraftUserData,
  removeEstimatedAircraft,
} from '../estimate-aircraft';
import { NO_FOOTPRINTS } from '../layout/stand-layout';
import { groundCycleReservations, readTurnaroundFile } from './cycle-file';
import { ENGINE_STAGES, MOVING_STAGES, stageName } from './stages';
import { createTurnaround, type TurnaroundRoutes } from './turnaround';
import { createTurnaroundActors } from './turnaround-actors';

/** Key of the simulated turnaround and its aircraft. */
export const TURNAROUND_DEMO = 'GROUND-CYCLE';
/**
 * Whole numbers, because `update` uses the speed as its number of steps per frame.
 */
export const TURNAROUND_SPEEDS = [1, 3, 6];
export const FIRST_TURNAROUND_SPEED = 3;
const HITCH_M = 2.2; // distance from the tug's middle to its front, where the tow bar is attached

type KaohsiungGroundWorkflowOptions = {
  layout: TurnaroundRoutes['layout'] | null;
  approaches: TurnaroundRoutes['approaches'] | null;
  departures: TurnaroundRoutes['departures'] | null;
  data: Pick<AirportSceneData, 'meta' | 'aprons' | 'taxiways'>;
  /** Content of kaohsiung-ground-cycle.json, not checked yet. */
  cycle: unknown;
  group: Object3D;
  getOccupied?(): readonly Footprint[];
  onSelect(): void;
  onPhase(text: string): void;
  isNight(): boolean;
  isLightingEnabled(): boolean;
  clock?: Clock;
};
export type KaohsiungGroundWorkflow = NonNullable<ReturnType<typeof createKaohsiungGroundWorkflow>>;

/**
 * Shows a simulated turnaround that repeats: an aircraft taxies in, is served, is pushed back and taxies out. Returns
 * null if the file with its paths, or one of the route planners, is missing.
 */
export function createKaohsiungGroundWorkflow(options: KaohsiungGroundWorkflowOptions) {
  const {
    data,
    layout,
    approaches,
    departures,
    group,
    getOccupied = () => NO_FOOTPRINTS,
    onSelect,
    onPhase,
    clock,
  } = options;
  const cycle = readTurnaroundFile(options.cycle);
  // All conditions are checked before anything is added to `group`, so a null result leaves the
  // scene unchanged.
  if (!cycle || data.meta.icao !== 'RCKH' || !layout || !approaches || !departures) return null;

  const root = new Group();
  root.name = 'KHH continuous apron workflow · simulated';
  root.userData['runtimeOverlay'] = true;
  const tags = estimatedAircraftUserData(TURNAROUND_DEMO);
  const object = buildEstimatedAircraft(cycle.model, tags);
  root.add(object);
  group.add(root);
  const label = createEstimateLabel('', onSelect);
  // Computed once, since the routes in the file stay the same in every round.
  const reservations = [groundCycleReservations(cycle)];

  /** Footprints of all aircraft and vehicles that are not part of the turnaround. Updated once a frame. */
  let obstacles = NO_FOOTPRINTS;
  // Obstacles are passed as a function because `update` replaces the list in each frame; a plain
  // value would stay at the empty list.
  const shared = { root, aircraft: object, getObstacles: () => obstacles };
  const layoutForActors = { clear: layout.clear, servicePaved: approaches.paved };
  const actors = createTurnaroundActors({ ...shared, data, layout: layoutForActors, tags, clock });
  const turnaround = createTurnaround({ ...shared, cycle, actors, layout, approaches, departures });
  let speed = FIRST_TURNAROUND_SPEED;
  let enabled = true;
  let destroyed = false;
  // The last text reported, kept so that the page is touched only when the text changes.
  let shownText = '';

  function animateTugAndMarshal(time: number, isLightingEnabled: boolean): void {
    const { towBar } = actors;
    const { tug, marshal } = actors.models;
    // Runs after the simulation steps, so that the bar joins the nose gear and the tug at their
    // final poses of the frame.
    if (towBar.visible) placeTowBar(towBar, turnaround.noseGear(), tug, HITCH_M);
    if (!actors.isLeaving('marshal')) animateCrewFigure(marshal, turnaround.marshalGesture(), time);
    flashServiceBeacons(tug, time, { enabled: isLightingEnabled });
  }

  function animateAircraft(dt: number, time: number, isLightingEnabled: boolean): void {
    // The last sample remains after the aircraft has stopped, so its speed counts only in stages
    // with movement. Otherwise a standing aircraft could keep an old speed. A sample of 10 m/s
    // becomes 36 km/h.
    const isMoving = MOVING_STAGES.includes(turnaround.state.stage);
    const state = {
      ground: true,
      speed: isMoving ? (turnaround.state.sample?.speed ?? 0) * KMH_PER_MPS : 0,
      engineRunning: ENGINE_STAGES.includes(turnaround.state.stage),
    };
    updateAircraftEngines(object, { ...state, onApron: true, inferredParked: !isMoving, dt });
    updateAircraftLights(object, { ...state, enabled: isLightingEnabled, night: options.isNight(), time });
  }

  function updateText(): void {
    // The reason for a wait takes precedence over the name of the stage. In round 2 at triple
    // speed, fuelling reads "第 2 輪 · 加油作業 · 3× 模擬".
    const activity = turnaround.state.status ?? stageName(turnaround.state.stage);
    const text = `第 ${turnaround.state.round} 輪 · ${activity} · ${speed}× 模擬`;
    if (text === shownText) return;
    shownText = text;
    // The label leaves out round and speed, which only the text for `onPhase` contains.
    setText(label, `A320 · ${activity}模擬`);
    onPhase(text);
  }

  turnaround.start();
  return {
    root,
    object,
    label,
    cycle,
    vehicles: actors.models,
    retirement: actors.withdrawals,
    paths: turnaround.paths,
    // This and the following members are getters because the values change after the object is
    // returned; plain properties would keep their first values.
    get stage() {
      return turnaround.state.stage;
    },
    get state() {
      return turnaround.state.sample;
    },
    /** The text that is shown for the current stage. */
    get phase() {
      return shownText;
    },
    get blocked() {
      return turnaround.state.blocked;
    },
    get round() {
      return turnaround.state.round;
    },
    get speed() {
      return speed;
    },
    get enabled() {
      return enabled;
    },
    // Reservations hold during the whole turnaround, even while the aircraft is covered and
    // hidden. Only switching off releases them.
    get reservations(): readonly Footprint[] {
      return enabled ? reservations : NO_FOOTPRINTS;
    },
    get occupied(): readonly Footprint[] {
      // A hidden turnaround must not stand in the way of others, so it occupies nothing.
      if (!enabled || !root.visible) return NO_FOOTPRINTS;
      const vehicles = actors.visibleFootprints();
      // The aircraft disappears after the hold, while vehicles that are still visible continue to
      // count.
      return object.visible ? [aircraftFootprintOf(object), ...vehicles] : vehicles;
    },
    setSpeed(value: number | string): void {
      // Accepts text as well, such as "6" from a form control. A value that is not in the list,
      // such as 2 or "abc", leaves the speed as it is.
      if (TURNAROUND_SPEEDS.includes(Number(value))) speed = Number(value);
    },
    setEnabled(on: boolean): void {
      if (destroyed || on === enabled) return;
      enabled = on;
      root.visible = on;
      // Emptied so that the next `update` reports the text even if it is the same as before.
      shownText = '';
      if (on) turnaround.start();
    },
    /**
     * Advances the turnaround by one frame. At a higher playback speed, it runs more steps per frame, not longer ones.
     */
    update(dt: number): void {
      if (destroyed || !enabled) return;
      const stepS = clampTimeStep(dt);
      // Gestures and beacons follow the wall clock, so they do not speed up with the playback.
      const time = Date.now() / 1000;
      const isLightingEnabled = options.isLightingEnabled();
      // Read once, so all steps of this frame test against the same obstacles.
      obstacles = getOccupied();
      // At speed 6, a frame of 1/60 s runs six steps of 1/60 s, or 0.1 s of the turnaround. Short
      // steps keep the distance between two clearance checks small.
      for (let step = 0; step < speed; step++) {
        // Withdrawals go first, so a stage that waits for a vehicle to leave can continue in the
        // same step in which it is gone.
        actors.withdrawals.update(stepS, { enabled: isLightingEnabled });
        turnaround.step(stepS);
      }
      animateTugAndMarshal(time, isLightingEnabled);
      animateAircraft(stepS, time, isLightingEnabled);
      updateText();
    },
    destroy(): void {
      if (destroyed) return;
      // Set before the cleanup; from then on `update`, `setEnabled` and a second `destroy` return
      // at once.
      destroyed = true;
      actors.dispose();
      removeEstimatedAircraft({ object, label });
      root.removeFromParent();
    },
  };
}
