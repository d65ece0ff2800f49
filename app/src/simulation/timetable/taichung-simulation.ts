import { type Camera, Group, type Object3D } from 'three';
import { buildAircraftModelInSlices } from '../../aircraft/aircraft-model';
import { clampTimeStep } from '../../aircraft/motion/motion-units';
import { disposeAircraftModel } from '../../aircraft/placement/model-placement';
import { aircraftProfileFor } from '../../aircraft/types/profiles';
import type { TaichungSurroundingsData } from '../../airports/taichung/surroundings/data';
import type { ObservedCodes } from '../../flights/boards';
import type { Clock } from '../../ground/routing/search';
import { frameNowS } from '../../runtime/page/frame-time';
import type { GroundLook } from '../../scene/blocks/geometry/ground-look';
import type { BuildResult, SlicedBuild } from '../../scene/blocks/geometry/sliced-build';
import type { AirportSceneData } from '../../scene/contracts/scene-data';
import type { ObservationPosition } from '../observations/layer';
import { createSimulationCrewInSlices, isObservedNear } from './crew';
import { ESTIMATED } from './crew-members';
import { createFlightPlans, delayedElapsed, type FlightPlan, timetableElapsed } from './flight-plans';
import { type ActivityFlight, activityFlights, type Board, flightCodesOf, timetableFlights } from './flights';
import { bindSimulationPanels, type SimulationPanelCallbacks } from './panels';
import { buildRunwayPaths } from './runway-paths';
import { buildSimulatedAircraft, drawSimulatedAircraft, type Performance } from './simulated-aircraft';
import { createSimulationState, hasLeftStand, isBusy } from './simulation-state';
import { taxiSpeedProfile } from './taxi';
import { flightSimulationState } from './timeline';

type TaichungSimulationOptions = SimulationPanelCallbacks & {
  data: AirportSceneData;
  context: Pick<TaichungSurroundingsData, 'aprons' | 'taxiways'>;
  /** The layer of all aircraft. */
  group: Object3D;
  camera: Camera;
  getObserved?(): readonly ObservationPosition[];
  isNight?(): boolean;
  isLightingEnabled?(): boolean;
  /** Unix seconds. */
  now?(): number;
  /** Limits the time that the crew's searches take in a frame. */
  clock?: Clock;
  groundLook?: GroundLook | undefined;
  doc?: Document;
  events?: EventTarget;
};

export type TaichungSimulation = BuildResult<typeof createTaichungSimulationInSlices>;

const REBUILD_S = 1;
/** Page or layer were hidden for longer: nobody saw what the flight did meanwhile. */
const UNSEEN_S = 5;
const BETWEEN_FLIGHTS_S = 3;
const CONFLICT = { apartM: 200, heightM: 100 };
const HELD_PHASE = '地勤動線待確認（模型推估）';
/** One of each size that flies here. */
const USUAL_TYPES = ['A320', 'A20N', 'B738', 'B38M', 'AT76', 'E190'];
const NOBODY: readonly ObservationPosition[] = [];

const codesOf = ({ row }: ObservationPosition): ObservedCodes => ({
  ...row,
  matchedRows: flightCodesOf(row.board_match?.flight_display).map((code) => ({ code })),
});

/** On its way in view. Whoever stands hidden because of a real aircraft, perhaps for hours, must not keep others away. */
const isPlaying = ({ state, inConflict }: Performance): boolean => !inConflict && isBusy(state);

/** Plays the flight that Taichung's board says is due and that no receiver hears: one at a time, on runway 18. */
export function* createTaichungSimulationInSlices(options: TaichungSimulationOptions) {
  const { data, context, group, getBoard, getObserved = () => NOBODY, clock, groundLook } = options;
  const { isNight = () => false, isLightingEnabled = () => true, now = frameNowS } = options;
  const { doc = document, events = window } = options;
  const path = buildRunwayPaths(data, context)['18'];
  yield;
  const root = Object.assign(new Group(), { name: 'Taichung automatic airport activity · simulated' });
  Object.assign(root.userData, ESTIMATED);
  group.add(root);
  const crew = yield* createSimulationCrewInSlices(root, {
    aprons: data.aprons,
    data,
    context,
    getObserved,
    clock,
    groundLook,
  });
  const plans = createFlightPlans(path, crew);
  const frame = { dt: 0, time: 0, night: false, enabled: true };
  let shown: Performance | null = null;
  let rebuiltAt = -Infinity;
  let seenAt = now();
  let pauseS = 0;
  let lastDirection: string | null = null;
  /** Of the flight that is due but could not start, because its crew was not ready. */
  let heldKey: string | null = null;
  let disposed = false;
  const panels = bindSimulationPanels({
    ...options,
    doc,
    root,
    plans,
    now,
    shown: () => shown,
    isAwaitingCrew: () => heldKey !== null,
  });

  function removeAircraft(): void {
    if (!shown) return;
    crew.reset();
    panels.hideLabel();
    shown.model.removeFromParent();
    disposeAircraftModel(shown.model);
    shown = null;
  }

  function startFlight(plan: FlightPlan): void {
    const { key, direction } = plan.flight;
    removeAircraft();
    if (!plans.isRouted(plan) || !crew.ready) {
      heldKey = key;
      return;
    }
    const isDelayed = direction === 'departure' && heldKey === key;
    const elapsed = (isDelayed ? delayedElapsed : timetableElapsed)(plan, now());
    const model = buildSimulatedAircraft(plan);
    root.add(model);
    shown = { plan, model, elapsed, state: createSimulationState(), phase: '', inConflict: false, isHeld: false };
    lastDirection = direction;
    heldKey = null;
    pauseS = 0;
    panels.flightStarted();
    perform(shown, 0);
  }

  /** Once off its stand, a flight goes on to its end: the board may give it another time, or say that it has left. */
  function isStillListed({ key }: ActivityFlight, board: Board, observed: readonly ObservedCodes[]): boolean {
    const rows = timetableFlights(board, rebuiltAt, { replay: true, includeCancelled: true, observed });
    return rows.some((row) => row.key === key && !row.cancelled);
  }

  /** A flight that receivers begin to hear leaves the list here, and with it the scene. */
  function rebuildFlights(): void {
    rebuiltAt = now();
    const board = getBoard();
    const observed = getObserved().map(codesOf);
    plans.setFlights(activityFlights(board, rebuiltAt, observed));
    if (!shown) return;
    const { flight, equipment } = shown.plan;
    if (shown.elapsed > shown.plan.duration) return void removeAircraft();
    const renewed = plans.find(flight.key);
    if (renewed?.flight.scene_epoch !== flight.scene_epoch) {
      const goesOn = !shown.inConflict && hasLeftStand(shown.state) && isStillListed(flight, board, observed);
      if (!goesOn) removeAircraft();
      return;
    }
    // It flies on as the type that it was built as.
    shown.plan = renewed.equipment.model === equipment.model ? renewed : { ...shown.plan, flight: renewed.flight };
  }

  function sample({ plan, state }: Performance, elapsed: number): void {
    flightSimulationState(path, plan.flight.direction, elapsed, plan.options, state);
  }

  function perform(current: Performance, dt: number): void {
    const { plan, model, state } = current;
    const { position } = state;
    sample(current, current.elapsed + dt);
    const inConflict = isObservedNear(getObserved(), position[0], position[1], position[2], CONFLICT);
    current.inConflict = inConflict;
    model.visible = crew.root.visible = !inConflict;
    if (inConflict) return void panels.hideLabel();

    current.isHeld = plan.flight.direction === 'departure' && !crew.canAdvance(state, plan.options.profile, path);
    if (current.isHeld) sample(current, current.elapsed);
    else current.elapsed += dt;
    current.phase = current.isHeld ? HELD_PHASE : state.phase;

    frame.dt = dt;
    frame.time = now();
    frame.night = isNight();
    frame.enabled = isLightingEnabled();
    drawSimulatedAircraft(current, frame);
    crew.update(state, plan.options.profile, path, current.elapsed, frame.night && frame.enabled, frame.enabled);
    if (!state.finished) return;
    plans.finish(plan.flight);
    removeAircraft();
    pauseS = BETWEEN_FLIGHTS_S;
  }

  /** To where the timetable has the flight, whose card stays open. */
  function catchUp(current: Performance): void {
    crew.reset();
    current.elapsed = timetableElapsed(current.plan, now());
    current.state = createSimulationState();
    sample(current, current.elapsed); // whether it is under way is asked before it is drawn again
  }

  function update(dt: number): void {
    if (!disposed) crew.tick(dt);
    root.visible = !disposed && !doc.hidden && group.visible;
    if (!root.visible) return void panels.hideLabel();
    const unseenS = now() - seenAt;
    seenAt += unseenS;
    if (unseenS > UNSEEN_S) {
      if (shown) catchUp(shown);
      crew.retirement.finishAll(); // else the next flight would wait for them
    }
    if (Math.abs(now() - rebuiltAt) >= REBUILD_S) {
      rebuildFlights();
      const isFree = shown && !isPlaying(shown) && !plans.isBusyAt(shown.plan, rebuiltAt);
      const busy = isFree && plans.firstBusy(rebuiltAt);
      if (busy) return void startFlight(busy);
    }
    if (shown) return void perform(shown, clampTimeStep(dt));
    pauseS -= clampTimeStep(dt);
    if (pauseS > 0) return;
    const due = plans.choose(now(), lastDirection);
    if (due) startFlight(due);
    else heldKey = null;
  }

  /**
   * Work for the time while the page loads, in steps. Without it the first departure would always have to wait for its
   * crew's ways, and so start with their work instead of where the timetable has it.
   */
  function* prepareInSlices(): SlicedBuild<void> {
    yield void taxiSpeedProfile(path.arrival, true);
    yield void taxiSpeedProfile(path.departure);
    for (const type of USUAL_TYPES) {
      crew.departureDispatch(path, aircraftProfileFor(type));
      disposeAircraftModel(yield* buildAircraftModelInSlices(type)); // its shape stays: the first of each would halt a frame
    }
    while (!disposed && crew.dispatchStatus().some(({ status }) => status === 'pending')) yield crew.tick(0);
    heldKey = null; // it could not start while the ways were unknown, and has missed nothing
  }

  function dispose(): void {
    if (disposed) return;
    disposed = true;
    removeAircraft();
    crew.dispose();
    root.removeFromParent();
    panels.dispose();
    events.removeEventListener('pagehide', leave);
  }

  function leave(event: Event): void {
    if (!(event as PageTransitionEvent).persisted) dispose();
  }

  events.addEventListener('pagehide', leave);
  update(0);

  return {
    ...panels.members,
    root,
    update,
    prepareInSlices,
    dispose,
    services: crew,
    get model() {
      return shown?.model ?? null;
    },
    get elapsed() {
      return shown?.elapsed ?? 0;
    },
    get flight() {
      return shown?.plan.flight ?? null;
    },
  };
}
