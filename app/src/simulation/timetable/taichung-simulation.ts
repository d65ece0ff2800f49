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
import type { MeasuredPath } from './measured-path';
import { bindSimulationPanels, type SimulationPanelCallbacks } from './panels';
import { buildRunwayPaths } from './runway-paths';
import { buildSimulatedAircraft, drawSimulatedAircraft, type ShownFlight } from './simulated-aircraft';
import { createSimulationState, isBusy, isUnderWay } from './simulation-state';
import { taxiSpeedProfile } from './taxi';
import { flightSimulationState } from './timeline';

type TaichungSimulationOptions = SimulationPanelCallbacks & {
  data: AirportSceneData;
  context: Pick<TaichungSurroundingsData, 'aprons' | 'taxiways'>;
  /** Group of all aircraft, hidden when the user turns them off. */
  group: Object3D;
  camera: Camera;
  getObserved?(): readonly ObservationPosition[];
  isNight?(): boolean;
  isLightingEnabled?(): boolean;
  /** Unix seconds. */
  now?(): number;
  /** Measures the time of the crew's path searches, because each frame may spend only a limited time on them. */
  clock?: Clock;
  groundLook?: GroundLook | undefined;
  doc?: Document;
  events?: EventTarget;
};

export type TaichungSimulation = BuildResult<typeof createTaichungSimulationInSlices>;

const REBUILD_S = 1;
/**
 * Maximum time that a flight can be hidden and then continue where it was. After a longer time, it jumps to where the
 * timetable has it.
 */
const MAX_HIDDEN_S = 5;
const BETWEEN_FLIGHTS_S = 3;
const CONFLICT = { distanceM: 200, heightM: 100 };
const BLOCKED_PHASE = '地勤動線待確認（模型推估）';
/** One aircraft type of each size that flies to Taichung. */
const COMMON_TYPES = ['A320', 'A20N', 'B738', 'B38M', 'AT76', 'E190'];
const NO_AIRCRAFT: readonly ObservationPosition[] = [];

const codesOf = ({ row }: ObservationPosition): ObservedCodes => ({
  ...row,
  matchedRows: flightCodesOf(row.board_match?.flight_display).map((code) => ({ code })),
});

function cacheTaxiSpeeds(taxiPath: MeasuredPath, { arrival = false } = {}): void {
  taxiSpeedProfile(taxiPath, arrival);
}

/** Builds a model only to fill the cache of aircraft shapes, and discards it. The cache keeps the model's geometry. */
function* cacheAircraftShapeInSlices(type: string): SlicedBuild<void> {
  disposeAircraftModel(yield* buildAircraftModelInSlices(type));
}

/** Whether a flight is busy and visible. Otherwise it may be replaced: a real aircraft can hide it for hours. */
const isVisibleAndBusy = ({ state, inConflict }: ShownFlight): boolean => !inConflict && isBusy(state);

/** Simulates the flights of Taichung's board that no receiver reports: one at a time, on runway 18. */
export function* createTaichungSimulationInSlices(options: TaichungSimulationOptions) {
  const { data, context, group, getBoard, getObserved = () => NO_AIRCRAFT, clock, groundLook } = options;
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
  let shown: ShownFlight | null = null;
  let rebuiltAt = -Infinity;
  let lastVisibleAt = now();
  let pauseS = 0;
  let lastDirection: string | null = null;
  /** Key of the flight that is due but waits for its ground crew. */
  let awaitingCrewKey: string | null = null;
  let disposed = false;
  const panels = bindSimulationPanels({
    ...options,
    doc,
    root,
    plans,
    now,
    shown: () => shown,
    isAwaitingCrew: () => awaitingCrewKey !== null,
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
    if (!plans.routeCrew(plan) || !crew.ready) {
      awaitingCrewKey = key;
      return;
    }
    const isDelayed = direction === 'departure' && awaitingCrewKey === key;
    const elapsed = (isDelayed ? delayedElapsed : timetableElapsed)(plan, now());
    const model = buildSimulatedAircraft(plan);
    root.add(model);
    shown = {
      plan,
      model,
      elapsed,
      state: createSimulationState(),
      phase: '',
      inConflict: false,
      isBlockedByCrew: false,
    };
    lastDirection = direction;
    awaitingCrewKey = null;
    pauseS = 0;
    panels.flightStarted();
    advanceFlight(shown, 0);
  }

  /**
   * Whether the board still has the flight, even with another time. False if it is cancelled, or if receivers report
   * its aircraft.
   */
  function isStillListed({ key }: ActivityFlight, board: Board, observed: readonly ObservedCodes[]): boolean {
    const rows = timetableFlights(board, rebuiltAt, { replay: true, includeCancelled: true, observed });
    return rows.some((row) => row.key === key && !row.cancelled);
  }

  /**
   * Reads the board again. Removes the shown flight if receivers now report its aircraft, because that is then drawn as
   * an observed one.
   */
  function rebuildFlights(): void {
    rebuiltAt = now();
    const board = getBoard();
    const observed = getObserved().map(codesOf);
    plans.setFlights(activityFlights(board, rebuiltAt, observed));
    if (!shown) return;
    const { flight, equipment } = shown.plan;
    if (shown.elapsed > shown.plan.duration) return void removeAircraft();
    const renewed = plans.find(flight.key);
    // A flight that has left its stand is shown to its end, even if the board changes its time or says that it has
    // departed.
    if (renewed?.flight.scene_epoch !== flight.scene_epoch) {
      const staysShown = !shown.inConflict && isUnderWay(shown.state) && isStillListed(flight, board, observed);
      if (!staysShown) removeAircraft();
      return;
    }
    // If the board now has another aircraft type, the flight keeps its model.
    shown.plan = renewed.equipment.model === equipment.model ? renewed : { ...shown.plan, flight: renewed.flight };
  }

  function sample({ plan, state }: ShownFlight, elapsed: number): void {
    flightSimulationState(path, plan.flight.direction, elapsed, plan.options, state);
  }

  function advanceFlight(current: ShownFlight, dt: number): void {
    const { plan, model, state } = current;
    const { position } = state;
    sample(current, current.elapsed + dt);
    const inConflict = isObservedNear(getObserved(), position[0], position[1], position[2], CONFLICT);
    current.inConflict = inConflict;
    model.visible = crew.root.visible = !inConflict;
    if (inConflict) return void panels.hideLabel();

    current.isBlockedByCrew =
      plan.flight.direction === 'departure' && !crew.canAdvance(state, plan.options.profile, path);
    if (current.isBlockedByCrew) sample(current, current.elapsed);
    else current.elapsed += dt;
    current.phase = current.isBlockedByCrew ? BLOCKED_PHASE : state.phase;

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

  /** Moves the shown flight to where the timetable has it now. Its card stays open. */
  function jumpToTimetable(current: ShownFlight): void {
    crew.reset();
    current.elapsed = timetableElapsed(current.plan, now());
    current.state = createSimulationState();
    sample(current, current.elapsed); // needed now, because rebuildFlights() reads the state before the next frame
  }

  function update(dt: number): void {
    if (!disposed) crew.tick(dt);
    root.visible = !disposed && !doc.hidden && group.visible;
    if (!root.visible) return void panels.hideLabel();
    const hiddenS = now() - lastVisibleAt;
    lastVisibleAt += hiddenS;
    if (hiddenS > MAX_HIDDEN_S) {
      if (shown) jumpToTimetable(shown);
      crew.retirement.finishAll(); // otherwise the next flight would wait until this crew has left
    }
    if (Math.abs(now() - rebuiltAt) >= REBUILD_S) {
      rebuildFlights();
      const isReplaceable = shown && !isVisibleAndBusy(shown) && !plans.isBusyAt(shown.plan, rebuiltAt);
      const busy = isReplaceable && plans.firstBusy(rebuiltAt);
      if (busy) return void startFlight(busy);
    }
    if (shown) return void advanceFlight(shown, clampTimeStep(dt));
    pauseS -= clampTimeStep(dt);
    if (pauseS > 0) return;
    const due = plans.chooseNext(now(), lastDirection);
    if (due) startFlight(due);
    else awaitingCrewKey = null;
  }

  /** Starts to search the paths by which a pushback crew leaves. The result is kept for all aircraft of this size. */
  function startCrewPathSearch(type: string): void {
    crew.departureDispatch(path, aircraftProfileFor(type));
  }

  /**
   * Searches the crew's exit paths and builds aircraft shapes while the page loads. Otherwise the first departure would
   * have to wait for its crew. It would then start shortly before its pushback instead of where the timetable has it.
   */
  function* prepareInSlices(): SlicedBuild<void> {
    yield cacheTaxiSpeeds(path.arrival, { arrival: true });
    yield cacheTaxiSpeeds(path.departure);
    for (const type of COMMON_TYPES) {
      startCrewPathSearch(type);
      yield* cacheAircraftShapeInSlices(type);
    }
    const arePathsPending = () => crew.dispatchStatus().some(({ status }) => status === 'pending');
    while (!disposed && arePathsPending()) yield crew.tick(0);
    awaitingCrewKey = null; // a flight that has waited only for these paths can now start where the timetable has it
  }

  function dispose(): void {
    if (disposed) return;
    disposed = true;
    removeAircraft();
    crew.dispose();
    root.removeFromParent();
    panels.dispose();
    events.removeEventListener('pagehide', onPageHide);
  }

  function onPageHide(event: Event): void {
    if (!(event as PageTransitionEvent).persisted) dispose();
  }

  events.addEventListener('pagehide', onPageHide);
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
