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
import { createSimulationCrewInSlices, isObservedAircraftNear } from './crew';
import { ESTIMATED_USER_DATA } from './crew-members';
import { createFlightPlans, type FlightPlan, secondsIntoTimeline, secondsIntoTimelineAfterDelay } from './flight-plans';
import { type ActivityFlight, activityFlights, type Board, flightCodesOf, timetableFlights } from './flights';
import type { MeasuredPath } from './measured-path';
import { bindSimulationPanels, type SimulationPanelCallbacks } from './panels';
import { buildRunwayPaths } from './runway-paths';
import { buildSimulatedAircraft, drawSimulatedAircraft, type ShownFlight } from './simulated-aircraft';
import { activityOf, createSimulationState } from './simulation-state';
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

const BOARD_INTERVAL_S = 1;
/**
 * Maximum time that the simulation can be hidden and then continue where it was. After a longer time, the shown flight
 * jumps to the point that it has reached by the timetable.
 */
const MAX_HIDDEN_S = 5;
const BETWEEN_FLIGHTS_S = 3;
const CONFLICT = { distanceM: 200, heightM: 100 };
const BLOCKED_PHASE = '地勤動線待確認（模型推估）';
/** Aircraft types that often fly to Taichung. The crew's exit paths are searched in advance for their sizes. */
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

/** Simulates the flights of Taichung's board that no receiver reports: one at a time, on runway 18. */
export function* createTaichungSimulationInSlices(options: TaichungSimulationOptions) {
  const { data, context, group, getBoard, getObserved = () => NO_AIRCRAFT, clock, groundLook } = options;
  const { isNight = () => false, isLightingEnabled = () => true, now = frameNowS } = options;
  const { doc = document, events = window } = options;
  const path = buildRunwayPaths(data, context)['18'];
  yield;
  const root = Object.assign(new Group(), { name: 'Taichung automatic airport activity · simulated' });
  Object.assign(root.userData, ESTIMATED_USER_DATA);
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
  const frame = { dt: 0, time: 0, night: false, areLightsEnabled: true };
  let shownFlight: ShownFlight | null = null;
  let boardReadAt = -Infinity;
  let lastVisibleAt = now();
  /** Remaining seconds until the next flight may start. */
  let pauseS = 0;
  let lastDirection: string | null = null;
  /** Key of the flight that is due but waits for its ground crew. */
  let flightKeyAwaitingCrew: string | null = null;
  let disposed = false;
  const panels = bindSimulationPanels({
    ...options,
    doc,
    root,
    plans,
    now,
    getShownFlight: () => shownFlight,
    isAwaitingCrew: () => flightKeyAwaitingCrew !== null,
  });

  function removeAircraft(): void {
    if (!shownFlight) return;
    crew.reset();
    panels.hideLabel();
    shownFlight.model.removeFromParent();
    disposeAircraftModel(shownFlight.model);
    shownFlight = null;
  }

  /** Shows a flight in place of the previous one. The flight has to wait if its ground crew is not ready yet. */
  function startFlight(plan: FlightPlan): void {
    removeAircraft();
    const isCrewExitPlanned = plans.ensureCrewExitPlan(plan);
    const hasPreviousCrewLeft = crew.ready;
    if (isCrewExitPlanned && hasPreviousCrewLeft) showFlight(plan);
    else flightKeyAwaitingCrew = plan.flight.key;
  }

  function showFlight(plan: FlightPlan): void {
    const { key, direction } = plan.flight;
    const hasWaitedForCrew = direction === 'departure' && flightKeyAwaitingCrew === key;
    const elapsed = hasWaitedForCrew ? secondsIntoTimelineAfterDelay(plan, now()) : secondsIntoTimeline(plan, now());
    const model = buildSimulatedAircraft(plan);
    root.add(model);
    shownFlight = {
      plan,
      model,
      elapsed,
      state: createSimulationState(),
      phase: '',
      isNearObservedAircraft: false,
      isBlockedByCrew: false,
    };
    lastDirection = direction;
    flightKeyAwaitingCrew = null;
    pauseS = 0;
    panels.flightStarted();
    advanceFlight(shownFlight, 0);
  }

  /**
   * Whether the board still has the flight, even with another time. False if it is cancelled, or if its real aircraft
   * is observed and need not be simulated.
   */
  function isStillListed({ key }: ActivityFlight, board: Board, observedCodes: readonly ObservedCodes[]): boolean {
    const rows = timetableFlights(board, boardReadAt, {
      replay: true,
      includeCancelled: true,
      observed: observedCodes,
    });
    return rows.some((row) => row.key === key && !row.cancelled);
  }

  /** Plans the flights of the latest board, and updates or removes the shown flight accordingly. */
  function updateFlightsFromBoard(): void {
    boardReadAt = now();
    const board = getBoard();
    const observedCodes = getObserved().map(codesOf);
    plans.setFlights(activityFlights(board, boardReadAt, observedCodes));
    if (!shownFlight) return;
    const { plan, elapsed } = shownFlight;
    const isOver = elapsed > plan.duration;
    if (isOver) {
      removeAircraft();
      return;
    }
    const updatedPlan = plans.find(plan.flight.key);
    const hasSameTime = updatedPlan?.flight.scene_epoch === plan.flight.scene_epoch;
    if (hasSameTime) updateShownPlan(shownFlight, updatedPlan);
    else if (!mayContinueToEnd(shownFlight, board, observedCodes)) removeAircraft();
  }

  /**
   * Applies the board's changes to the shown flight. If the board now lists another aircraft type, the aircraft that is
   * drawn and its timeline stay as they are.
   */
  function updateShownPlan(current: ShownFlight, updatedPlan: FlightPlan): void {
    const hasSameType = updatedPlan.equipment.model === current.plan.equipment.model;
    current.plan = hasSameType ? updatedPlan : { ...current.plan, flight: updatedPlan.flight };
  }

  /**
   * Whether the shown flight continues to its end, although the board has changed its time or lists it as departed.
   * True for a flight under way, unless its real aircraft is now observed, because that is then drawn instead.
   */
  function mayContinueToEnd(
    { plan, state, isNearObservedAircraft }: ShownFlight,
    board: Board,
    observedCodes: readonly ObservedCodes[],
  ): boolean {
    const isUnderWay = activityOf(state) === 'underWay';
    return isUnderWay && !isNearObservedAircraft && isStillListed(plan.flight, board, observedCodes);
  }

  /** Writes the flight's state at `elapsed` seconds of its timeline. */
  function writeStateAt({ plan, state }: ShownFlight, elapsed: number): void {
    flightSimulationState(path, plan.flight.direction, elapsed, plan.options, state);
  }

  /** Moves the shown flight on by `dt` seconds. While an observed aircraft is near, hides and stops it instead. */
  function advanceFlight(current: ShownFlight, dt: number): void {
    const { model, state } = current;
    writeStateAt(current, current.elapsed + dt); // `elapsed` follows only if nothing stops the flight
    current.isNearObservedAircraft = isObservedAircraftNear(getObserved(), state.position, CONFLICT);
    model.visible = !current.isNearObservedAircraft;
    crew.root.visible = !current.isNearObservedAircraft;
    if (current.isNearObservedAircraft) {
      panels.hideLabel();
      return;
    }
    acceptNextStateUnlessCrewBlocks(current, dt);
    drawFlight(current, dt);
    if (state.finished) finishFlight(current);
  }

  /**
   * `current.state` is already `dt` seconds ahead. Keeps it, or restores the previous state if the ground crew cannot
   * take its next positions.
   */
  function acceptNextStateUnlessCrewBlocks(current: ShownFlight, dt: number): void {
    const { plan, state: nextState } = current;
    const isDeparture = plan.flight.direction === 'departure';
    current.isBlockedByCrew = isDeparture && !crew.canAdvance(nextState, plan.options.profile, path);
    if (current.isBlockedByCrew) {
      writeStateAt(current, current.elapsed); // back to the previous state
      current.phase = BLOCKED_PHASE;
    } else {
      current.elapsed += dt;
      current.phase = nextState.phase;
    }
  }

  function drawFlight(current: ShownFlight, dt: number): void {
    const { plan, state, elapsed } = current;
    frame.dt = dt;
    frame.time = now();
    frame.night = isNight();
    frame.areLightsEnabled = isLightingEnabled();
    drawSimulatedAircraft(current, frame);
    const areNightLightsOn = frame.night && frame.areLightsEnabled;
    crew.update(state, plan.options.profile, path, elapsed, areNightLightsOn, frame.areLightsEnabled);
  }

  function finishFlight({ plan }: ShownFlight): void {
    plans.finish(plan.flight);
    removeAircraft();
    pauseS = BETWEEN_FLIGHTS_S;
  }

  /** Moves the shown flight to the point that it has reached by the timetable. Its card stays open. */
  function jumpToTimetable(current: ShownFlight): void {
    crew.reset();
    current.elapsed = secondsIntoTimeline(current.plan, now());
    current.state = createSimulationState();
    // Needed now, because updateFlightsFromBoard() reads the state before the next frame
    writeStateAt(current, current.elapsed);
  }

  /** Skips the time in which the simulation was hidden. Call in each frame in which it is visible. */
  function catchUpAfterHidden(): void {
    const time = now();
    const hiddenS = time - lastVisibleAt;
    lastVisibleAt = time;
    if (hiddenS <= MAX_HIDDEN_S) return;
    if (shownFlight) jumpToTimetable(shownFlight);
    const { retirement: leavingCrew } = crew;
    leavingCrew.finishAll(); // otherwise the next flight would wait until this crew has left
  }

  /**
   * If the shown flight is idle, returns one that moves or is being prepared, to replace it. While the shown flight is
   * hidden because a real aircraft is near, it stands still, so its timetable decides whether it is idle.
   */
  function findReplacement({ plan, state, isNearObservedAircraft }: ShownFlight): FlightPlan | undefined {
    const isActiveInScene = !isNearObservedAircraft && activityOf(state) !== 'idle';
    if (isActiveInScene || !plans.isIdleAt(plan, boardReadAt)) return undefined;
    return plans.findActive(boardReadAt);
  }

  function startNextFlightAfterPause(dt: number): void {
    pauseS -= dt;
    if (pauseS > 0) return;
    const nextFlight = plans.chooseNext(now(), lastDirection);
    if (nextFlight) startFlight(nextFlight);
    else flightKeyAwaitingCrew = null;
  }

  function update(dt: number): void {
    if (!disposed) crew.tick(dt);
    root.visible = !disposed && !doc.hidden && group.visible;
    if (!root.visible) {
      panels.hideLabel();
      return;
    }
    catchUpAfterHidden();
    if (Math.abs(now() - boardReadAt) >= BOARD_INTERVAL_S) {
      updateFlightsFromBoard();
      const replacement = shownFlight && findReplacement(shownFlight);
      if (replacement) {
        startFlight(replacement);
        return;
      }
    }
    if (shownFlight) advanceFlight(shownFlight, clampTimeStep(dt));
    else startNextFlightAfterPause(clampTimeStep(dt));
  }

  /** Starts to search the paths by which a pushback crew leaves. The result is kept for all aircraft of this size. */
  function startCrewPathSearch(type: string): void {
    crew.departureDispatch(path, aircraftProfileFor(type));
  }

  /**
   * Searches the crew's exit paths and builds aircraft shapes while the page loads. Otherwise, a departure that is
   * under way when the page opens would have to wait for these searches, and would then start before its pushback.
   */
  function* prepareInSlices(): SlicedBuild<void> {
    cacheTaxiSpeeds(path.arrival, { arrival: true });
    yield;
    cacheTaxiSpeeds(path.departure);
    yield;
    for (const type of COMMON_TYPES) {
      startCrewPathSearch(type);
      yield* cacheAircraftShapeInSlices(type);
    }
    const areCrewPathsPending = () => crew.dispatchStatus().some(({ status }) => status === 'pending');
    while (!disposed && areCrewPathsPending()) {
      crew.tick(0); // continues the searches
      yield;
    }
    // If a flight had to wait for these searches, it does not count as delayed, and starts where the timetable puts it.
    flightKeyAwaitingCrew = null;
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
      return shownFlight?.model ?? null;
    },
    get elapsed() {
      return shownFlight?.elapsed ?? 0;
    },
    get flight() {
      return shownFlight?.plan.flight ?? null;
    },
  };
}
