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
  removeEstimate,
} from '../estimate-aircraft';
import { NO_FOOTPRINTS } from '../layout/stand-layout';
import { createCycleCrew } from './cycle-crew';
import { groundCycleReservations, readGroundCycle } from './cycle-file';
import { type CycleGround, createCycleLaps } from './cycle-laps';
import { MOVING_STAGES, RUNNING_STAGES, stageName } from './stages';

export const GROUND_CYCLE = 'GROUND-CYCLE';
export const CYCLE_SPEEDS = [1, 3, 6];
export const FIRST_CYCLE_SPEED = 3;
const HITCH_M = 2.2; // distance from the tug's middle to its front, where the tow bar is attached

type KaohsiungGroundWorkflowOptions = { [Part in keyof CycleGround]: CycleGround[Part] | null } & {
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
  const cycle = readGroundCycle(options.cycle);
  if (!cycle || data.meta.icao !== 'RCKH' || !layout || !approaches || !departures) return null;

  const root = new Group();
  root.name = 'KHH continuous apron workflow · simulated';
  root.userData['runtimeOverlay'] = true;
  const tags = estimatedAircraftUserData(GROUND_CYCLE);
  const object = buildEstimatedAircraft(cycle.model, tags);
  root.add(object);
  group.add(root);
  const label = createEstimateLabel('', onSelect);
  const reservations = groundCycleReservations(cycle);

  let others = NO_FOOTPRINTS; // footprints of all other aircraft and vehicles on the apron, updated once a frame
  const getOthers = () => others;
  const serviceLayout = { clear: layout.clear, servicePaved: approaches.paved };
  const crew = createCycleCrew({ data, layout: serviceLayout, root, aircraft: object, tags, getOthers, clock });
  const laps = createCycleLaps({ cycle, aircraft: object, crew, root, layout, approaches, departures, getOthers });
  const { state: lap } = laps;
  let speed = FIRST_CYCLE_SPEED;
  let enabled = true;
  let destroyed = false;
  let shownText = '';

  function animate(dt: number, lighting: boolean): void {
    const time = Date.now() / 1000;
    const { vehicles, towBar } = crew;
    if (towBar.visible) placeTowBar(towBar, laps.noseGear(), vehicles.tug, HITCH_M);
    if (!crew.isLeaving('marshal'))
      animateCrewFigure(vehicles.marshal, lap.sample?.groundDispatch?.actors.marshal, time);
    flashServiceBeacons(vehicles.tug, time, { enabled: lighting });

    const moves = MOVING_STAGES.includes(lap.stage);
    const state = {
      ground: true,
      speed: moves ? (lap.sample?.speed ?? 0) * KMH_PER_MPS : 0,
      engineRunning: RUNNING_STAGES.includes(lap.stage),
    };
    updateAircraftEngines(object, { ...state, onApron: true, inferredParked: !moves, dt });
    updateAircraftLights(object, { ...state, enabled: lighting, night: options.isNight(), time });
  }

  function updateText(): void {
    const doing = lap.status ?? stageName(lap.stage);
    const text = `第 ${lap.round} 輪 · ${doing} · ${speed}× 模擬`;
    if (text === shownText) return;
    shownText = text;
    setText(label, `A320 · ${doing}模擬`);
    onPhase(text);
  }

  laps.startLap();
  return {
    root,
    object,
    label,
    cycle,
    vehicles: crew.vehicles,
    retirement: crew.retirement,
    paths: laps.paths,
    get stage() {
      return lap.stage;
    },
    get state() {
      return lap.sample;
    },
    /** The text that is shown for the current stage. */
    get phase() {
      return shownText;
    },
    get blocked() {
      return lap.blocked;
    },
    get round() {
      return lap.round;
    },
    get speed() {
      return speed;
    },
    get enabled() {
      return enabled;
    },
    get reservations(): readonly Footprint[] {
      return enabled ? reservations : NO_FOOTPRINTS;
    },
    get occupied(): readonly Footprint[] {
      if (!enabled || !root.visible) return NO_FOOTPRINTS;
      return [...(object.visible ? [aircraftFootprintOf(object)] : []), ...crew.footprints()];
    },
    setSpeed(value: number | string): void {
      if (CYCLE_SPEEDS.includes(Number(value))) speed = Number(value);
    },
    setEnabled(on: boolean): void {
      if (destroyed || on === enabled) return;
      root.visible = enabled = on;
      shownText = '';
      if (on) laps.startLap();
    },
    /** Moves everything by one frame. At a higher speed, a frame has more steps of the same length. */
    update(dt: number): void {
      if (destroyed || !enabled) return;
      const step = clampTimeStep(dt);
      const lighting = options.isLightingEnabled();
      others = getOccupied();
      for (let turn = 0; turn < speed; turn++) {
        crew.retirement.update(step, { enabled: lighting });
        laps.step(step);
      }
      animate(step, lighting);
      updateText();
    },
    destroy(): void {
      if (destroyed) return;
      destroyed = true;
      crew.dispose();
      removeEstimate({ object, label });
      root.removeFromParent();
    },
  };
}
