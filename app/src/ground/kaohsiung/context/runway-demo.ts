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
  removeEstimate,
} from '../estimate-aircraft';
import { createFootprintPlacer } from '../layout/turboprop-envelope';
import { contextCard, demoCard } from './context-cards';
import type { ApronScene, ObservedFlight } from './context-options';
import type { ContextSection } from './context-section';

export const RUNWAY_DEMO = 'RUNWAY-DEMO';

export type RunwayDemo = {
  object: AircraftModel;
  label: HTMLElement;
  kind: MovementKind;
  model: string;
  /** The scheduled flight whose code the model shows. */
  row: ScheduleRow | null;
  elapsed: number;
  pose: RunwayDemoPose;
};

export const runwayDemoName = ({ row, model }: RunwayDemo): string => row?.code || model;

const NEUTRAL_MODEL = 'A320';
const GIVES_WAY_M = 180;
const PAUSE_S = 3;
const CAMERA_M = 350;

/**
 * Shows model aircraft on the runway, one at a time: a take-off, a landing, and so on. The model is hidden while an
 * observed aircraft is near.
 */
export function createRunwayDemo(
  scene: ApronScene,
  { root, section, switchOn }: { root: Object3D; section: ContextSection; switchOn(): void },
) {
  const { data, layout, getSchedule, getObserved, getOccupied, selectEntity, now } = scene;
  const [runway] = runwaysOf(data);
  const status = section.part('demo-status');
  const stopButton = section.part('demo-stop');
  const automatic = section.part('auto-flights');
  const placeFootprint = createFootprintPlacer();
  const place = new Vector3();
  let demo: RunwayDemo | null = null;
  /** The running demonstration, or the previous one while none is running. */
  let latestDemo: RunwayDemo | null = null;
  let nextKind: MovementKind = 'departure';
  let remainingPauseS = 0;
  stopButton.hidden = true;

  function startDemo(kind: MovementKind, { focus = true } = {}): void {
    stopDemo();
    if (!runway) return;
    const row = pickLiveDemoService(getSchedule(), kind, now(), getObserved());
    const model = row ? resolveAircraftType(row.model, row) : NEUTRAL_MODEL;
    const object = buildEstimatedAircraft(model, estimatedAircraftUserData(RUNWAY_DEMO));
    root.add(object);
    const label = createEstimateLabel(`${row?.code || model} · ${kind === 'arrival' ? '降落' : '起飛'}模擬`, select);
    demo = { object, label, kind, model, row, elapsed: 0, pose: demoRunwayMovement(runway, kind, 0) };
    latestDemo = demo;
    nextKind = kind === 'arrival' ? 'departure' : 'arrival';
    stopButton.hidden = false;
    switchOn();
    advanceDemo(0);
    if (focus) select();
  }

  function stopDemo(): void {
    if (!demo) return;
    removeEstimate(demo);
    demo = null;
    stopButton.hidden = true;
  }

  const isBetweenDemos = () => !demo && automatic.checked && root.visible;

  function isBlocked(model: string, { position, yaw, ground }: RunwayDemoPose): boolean {
    place.set(...position);
    const isNear = ({ object }: ObservedFlight) => object.visible && object.position.distanceTo(place) <= GIVES_WAY_M;
    if (getObserved().some(isNear)) return true;
    if (!ground) return false;
    const footprint = placeFootprint(model, place.x, place.z, Math.cos(yaw), -Math.sin(yaw));
    return !layout.clear(footprint, getOccupied());
  }

  function advanceDemo(dt: number): void {
    if (!demo) return;
    const { object, kind, model, row } = demo;
    const isFlightObserved = row !== null && flightSeenInObservations(row, getObserved());
    if (isFlightObserved) {
      startDemo(kind, { focus: false }); // replaces the model, because the map now shows the real aircraft
      return;
    }
    const pose = demoRunwayMovement(runway, kind, demo.elapsed);
    const { position, yaw, height, speed, ground, phase, finished } = pose;
    demo.pose = pose;
    placeAircraft(object, [position[0], position[2]], yaw);
    object.position.y += height;
    object.visible = !isBlocked(model, pose);
    if (!object.visible) {
      setText(status, '觀測航機或地面占用優先 · 起降模擬暫停');
      return;
    }

    updateAircraftEngines(object, { ground, inferredParked: false, speed, dt });
    const lighting = { enabled: scene.isLightingEnabled(), night: scene.isNight() };
    updateAircraftLights(object, { ...lighting, ground, speed, height, time: now(), project: false });
    setText(status, `${row?.code || `中性 ${model}`} · ${phase.replace('示意', '模擬')}（非即時位置）`);
    demo.elapsed += clampTimeStep(dt);
    if (!finished) return;
    stopDemo();
    remainingPauseS = PAUSE_S;
  }

  const select = () => selectEntity('runway-demo', RUNWAY_DEMO);

  /**
   * Returns the model on the runway, so that the user can select it. Between two demonstrations the selection stays: the
   * card then shows the previous model, and the camera waits for the next one.
   */
  function findRunwayDemo(): SceneEntity | undefined {
    if (!demo) return undefined;
    return {
      kind: 'runway-demo',
      id: RUNWAY_DEMO,
      viewDistanceM: CAMERA_M,
      followName: () => `${runwayDemoName(latestDemo!)} · 起降模擬`,
      position: () => (demo?.object.visible && scene.group.visible ? demo.object.position : null),
      isGone: () => !demo && !isBetweenDemos(),
      aircraft: () => demo?.object ?? null,
      card() {
        const isWaitingForNextAircraft = isBetweenDemos();
        if (!demo && !isWaitingForNextAircraft) return null;
        return contextCard(demoCard(latestDemo!), isWaitingForNextAircraft);
      },
    };
  }

  function startNextDemo(): void {
    if (!demo) startDemo(nextKind, { focus: false });
  }

  function stopAutomaticDemos(): void {
    automatic.checked = false;
    stopDemo();
    setText(status, '自動起降模擬已暫停');
  }

  section.onChange('auto-flights', ({ checked }) => {
    if (!checked) stopAutomaticDemos();
    else if (root.visible) startNextDemo();
  });
  section.onPress('demo-locate', () => {
    startNextDemo();
    select();
  });
  section.onPress('demo-arrival', () => startDemo('arrival'));
  section.onPress('demo-departure', () => startDemo('departure'));
  section.onPress('demo-stop', stopAutomaticDemos);

  return {
    start: startDemo,
    stop: stopDemo,
    find: findRunwayDemo,
    get demo() {
      return demo;
    },
    get isPaused() {
      return !automatic.checked && !demo;
    },
    update(dt: number): void {
      remainingPauseS = Math.max(0, remainingPauseS - clampTimeStep(dt));
      if (automatic.checked && remainingPauseS === 0) startNextDemo();
      advanceDemo(dt);
    },
  };
}
