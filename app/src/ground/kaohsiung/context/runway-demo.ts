import { type Object3D, Vector3 } from 'three';
import { updateAircraftLights } from '../../../aircraft/aircraft-lights';
import type { AircraftModel } from '../../../aircraft/aircraft-model';
import { updateAircraftEngines } from '../../../aircraft/engines/fans';
import type { MovementKind } from '../../../aircraft/motion/aircraft-pose';
import { clampTimeStep } from '../../../aircraft/motion/motion-units';
import {
  demoRunwayMovement,
  pickLiveDemoService,
  type RunwayDemoPose,
} from '../../../aircraft/motion/runway/demonstration';
import { runwaysOf } from '../../../aircraft/motion/runway/runways';
import { resolveAircraftType } from '../../../aircraft/types/families';
import { flightSeenInObservations } from '../../../flights/boards';
import type { ScheduleRow } from '../../../flights/schedule-payload';
import { setText } from '../../../runtime/page/page-utilities';
import type { SceneEntity } from '../../../scene/contracts/entity';
import {
  buildEstimatedAircraft,
  createEstimateLabel,
  estimatedAircraftUserData,
  placeAircraft,
  removeEstimatedAircraft,
} from '../estimate-aircraft';
import { createFootprintPlacer } from '../layout/turboprop-envelope';
import { demoCard, flightCardWithFollowButton } from './context-cards';
import type { ApronScene, ObservedFlight } from './context-options';
import type { SimulationPanel } from './context-section';

export const RUNWAY_DEMO = 'RUNWAY-DEMO';

export type RunwayDemo = {
  object: AircraftModel;
  label: HTMLElement;
  kind: MovementKind;
  model: string;
  /** The scheduled flight that the model represents. Null if it represents none. */
  row: ScheduleRow | null;
  /** Seconds since the start, without the time in which the model was hidden. */
  elapsed: number;
  pose: RunwayDemoPose;
};

export const runwayDemoName = ({ row, model }: RunwayDemo): string => row?.code || model;

/** The word for "illustration", which the name of each phase contains. Some texts leave it out or replace it. */
export const ILLUSTRATION_WORD = '示意';

/** Places a model on the runway, or above it. */
function placeAtRunwayPose(object: AircraftModel, { position: [x, , z], yaw, height }: RunwayDemoPose): void {
  placeAircraft(object, [x, z], yaw);
  object.position.y += height;
}

/** The aircraft type of a model that shows no scheduled flight. */
const NEUTRAL_MODEL = 'A320';
/** The model is hidden while an observed aircraft is nearer than this. */
const MIN_DISTANCE_TO_OBSERVED_M = 180;
const PAUSE_BETWEEN_DEMOS_S = 3;
const CAMERA_DISTANCE_M = 350;

/**
 * Shows simulated aircraft on the runway, one at a time: a take-off, a landing, and so on. The model is hidden while an
 * observed aircraft is near.
 */
export function createRunwayDemo(
  scene: ApronScene,
  { root, panel, enableSimulation }: { root: Object3D; panel: SimulationPanel; enableSimulation(): void },
) {
  const { data, layout, getSchedule, getObserved, getOccupied, selectEntity, now } = scene;
  const [runway] = runwaysOf(data);
  const { checkbox: automaticCheckbox, showButton, landButton, takeOffButton, stopButton, status } = panel.runway;
  const footprintAt = createFootprintPlacer();
  const demoPosition = new Vector3();
  /** The running demonstration. Null while none is running. */
  let runningDemo: RunwayDemo | null = null;
  /** The running demonstration or, while none is running, the previous one. */
  let latestDemo: RunwayDemo | null = null;
  let nextKind: MovementKind = 'departure';
  let remainingPauseS = 0;
  stopButton.hidden = true;

  const selectDemo = () => selectEntity('runway-demo', RUNWAY_DEMO);

  /**
   * Builds the model for a scheduled flight that is due now. If there is none, builds an A320 without a flight code.
   */
  function buildDemo(kind: MovementKind): RunwayDemo {
    const row = pickLiveDemoService(getSchedule(), kind, now(), getObserved());
    const model = row ? resolveAircraftType(row.model, row) : NEUTRAL_MODEL;
    const object = buildEstimatedAircraft(model, estimatedAircraftUserData(RUNWAY_DEMO));
    root.add(object);
    const label = createEstimateLabel(
      `${row?.code || model} · ${kind === 'arrival' ? '降落' : '起飛'}模擬`,
      selectDemo,
    );
    return { object, label, kind, model, row, elapsed: 0, pose: demoRunwayMovement(runway, kind, 0) };
  }

  function startDemo(kind: MovementKind, { focus = true } = {}): void {
    stopDemo();
    if (!runway) return;
    runningDemo = buildDemo(kind);
    latestDemo = runningDemo;
    nextKind = kind === 'arrival' ? 'departure' : 'arrival';
    stopButton.hidden = false;
    enableSimulation();
    advanceDemo(0);
    if (focus) selectDemo();
  }

  function stopDemo(): void {
    if (!runningDemo) return;
    removeEstimatedAircraft(runningDemo);
    runningDemo = null;
    stopButton.hidden = true;
  }

  /** Whether an observed aircraft is near, or something stands in the way of a model on the ground. */
  function isBlocked(model: string, { position, yaw, ground }: RunwayDemoPose): boolean {
    demoPosition.set(...position);
    const isNear = ({ object }: ObservedFlight) =>
      object.visible && object.position.distanceTo(demoPosition) <= MIN_DISTANCE_TO_OBSERVED_M;
    if (getObserved().some(isNear)) return true;
    if (!ground) return false;
    const footprint = footprintAt(model, demoPosition.x, demoPosition.z, Math.cos(yaw), -Math.sin(yaw));
    return !layout.clear(footprint, getOccupied());
  }

  function advanceDemo(dt: number): void {
    if (!runningDemo) return;
    const { object, kind, model, row } = runningDemo;
    const isFlightObserved = row !== null && flightSeenInObservations(row, getObserved());
    if (isFlightObserved) {
      // The scene now has the real aircraft of this flight, so another one is shown on the runway.
      startDemo(kind, { focus: false });
      return;
    }
    moveModel(runningDemo);
    if (!object.visible) {
      setText(status, '觀測航機或地面占用優先 · 起降模擬暫停');
      return;
    }
    animateModel(runningDemo, dt);
    const phase = runningDemo.pose.phase.replace(ILLUSTRATION_WORD, '模擬');
    setText(status, `${row?.code || `中性 ${model}`} · ${phase}（非即時位置）`);
    runningDemo.elapsed += clampTimeStep(dt);
    if (runningDemo.pose.finished) {
      stopDemo();
      remainingPauseS = PAUSE_BETWEEN_DEMOS_S;
    }
  }

  /** Moves the model to its pose at this moment of the demonstration. Hides it while that place is blocked. */
  function moveModel(demo: RunwayDemo): void {
    const { object, kind, model, elapsed } = demo;
    demo.pose = demoRunwayMovement(runway, kind, elapsed);
    placeAtRunwayPose(object, demo.pose);
    object.visible = !isBlocked(model, demo.pose);
  }

  /** Turns the engines and switches the lights. */
  function animateModel({ object, pose: { ground, speed, height } }: RunwayDemo, dt: number): void {
    updateAircraftEngines(object, { ground, speed, dt });
    const lighting = { enabled: scene.isLightingEnabled(), night: scene.isNight() };
    updateAircraftLights(object, { ...lighting, ground, speed, height, time: now() });
  }

  function currentState(): 'running' | 'waiting for the next' | 'ended' {
    if (runningDemo) return 'running';
    return automaticCheckbox.checked && root.visible ? 'waiting for the next' : 'ended';
  }

  /**
   * Returns the aircraft of the running demonstration as an object that the user can select. Undefined between two
   * demonstrations. The selection is kept in between, and the info card goes on showing the previous aircraft.
   */
  function runwayDemoEntity(): SceneEntity | undefined {
    if (!runningDemo) return undefined;
    return {
      kind: 'runway-demo',
      id: RUNWAY_DEMO,
      viewDistanceM: CAMERA_DISTANCE_M,
      followName: () => `${runwayDemoName(latestDemo!)} · 起降模擬`,
      position: () => (runningDemo?.object.visible && scene.group.visible ? runningDemo.object.position : null),
      isGone: () => currentState() === 'ended',
      aircraft: () => runningDemo?.object ?? null,
      card() {
        const state = currentState();
        if (state === 'ended') return null;
        return flightCardWithFollowButton(demoCard(latestDemo!), {
          isWaitingForNextAircraft: state === 'waiting for the next',
        });
      },
    };
  }

  function startNextDemo(): void {
    if (!runningDemo) startDemo(nextKind, { focus: false });
  }

  function stopAutomaticDemos(): void {
    automaticCheckbox.checked = false;
    stopDemo();
    setText(status, '自動起降模擬已暫停');
  }

  automaticCheckbox.addEventListener('change', () => {
    if (!automaticCheckbox.checked) stopAutomaticDemos();
    else if (root.visible) startNextDemo();
  });
  showButton.addEventListener('click', () => {
    startNextDemo();
    selectDemo();
  });
  landButton.addEventListener('click', () => startDemo('arrival'));
  takeOffButton.addEventListener('click', () => startDemo('departure'));
  stopButton.addEventListener('click', stopAutomaticDemos);

  return {
    start: startDemo,
    stop: stopDemo,
    find: runwayDemoEntity,
    get demo() {
      return runningDemo;
    },
    get isPaused() {
      return !automaticCheckbox.checked && !runningDemo;
    },
    update(dt: number): void {
      remainingPauseS = Math.max(0, remainingPauseS - clampTimeStep(dt));
      if (automaticCheckbox.checked && remainingPauseS === 0) startNextDemo();
      advanceDemo(dt);
    },
  };
}
