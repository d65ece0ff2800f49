import type { Camera, Object3D, Vector3 } from 'three';
import { escapeHtml } from '../../core/text';
import { codeshareLine, flightTailBadgeWithAirline, parseFlightDisplay } from '../../flights/flight-identity';
import { directionName, routeText } from '../../flights/official-display';
import type { OfficialDisplaySchedule } from '../../flights/schedule-payload';
import { setText } from '../../runtime/page/page-utilities';
import type { EntitySource, SceneEntity, SelectEntity } from '../../scene/contracts/entity';
import type { FollowCandidate } from '../../scene/contracts/follow-candidate';
import { detailGrid } from '../../scene/selection/detail-card';
import { createFlightLabels } from '../../traffic/fleet/flight-labels';
import type { OperationsEntry, OperationsSnapshot } from '../../traffic/panels/operations-bar';
import { aircraftButtons, CAMERA_DISTANCES, TAXIES_ABOVE_KMH } from '../overlay-aircraft';
import type { FlightPlan, FlightPlans } from './flight-plans';
import { isCancelled } from './flights';
import type { ShownFlight } from './simulated-aircraft';

export type SimulationPanelCallbacks = {
  getBoard(): OfficialDisplaySchedule | null | undefined;
  selectEntity: SelectEntity;
};

type SimulationPanelsOptions = SimulationPanelCallbacks & {
  doc: Document;
  camera: Camera;
  /** Group of all aircraft. It contains `root`, the simulation's own group. */
  group: Object3D;
  root: Object3D;
  plans: FlightPlans;
  getShownFlight(): ShownFlight | null;
  /** Whether a flight is due but waits for its crew. */
  isAwaitingCrew(): boolean;
  now(): number;
};

/** Identifies the shown flight, whichever it is, when the user selects it. Only one is shown at a time. */
const SHOWN_FLIGHT_ENTITY = { kind: 'taichung-simulation', id: 'RCMQ-SIM' } as const;
const LABEL_LIFT_M = 20;
const EXPECTED_PHASES = { arrival: '等待進場', departure: '準備出發' };
const TIME_BASES = { reported: '公告', estimated: '預計', scheduled: '表定' };

/**
 * Returns the text for a flight's phase. A flight can have arrived without being shown, because only one is shown at a
 * time.
 */
const phaseOf = ({ flight }: FlightPlan, shownFlight: ShownFlight | null): string =>
  shownFlight?.phase ?? (flight.reported_completed ? '已抵達' : EXPECTED_PHASES[flight.direction]);

const codeOf = ({ flight }: FlightPlan): string => parseFlightDisplay(flight.flight_display).code;

function cardMarkup(plan: FlightPlan, shownFlight: ShownFlight | null): string {
  const { direction, flight_display: display, boarding_gate_display: gate } = plan.flight;
  const { scheduled_clock: scheduledClock, scene_clock: expectedClock } = plan.flight;
  const times = `表定 ${scheduledClock}${expectedClock === scheduledClock ? '' : ` · 預計 ${expectedClock}`}`;
  const { basis: reasonForType } = plan.equipment;
  return `<p class="eyebrow">${escapeHtml(plan.flight.service_date)} · ${directionName(direction)}</p>
  <h2 class="detail-heading">${escapeHtml(codeOf(plan))} <span class="tag">模擬</span></h2>
  <p class="flight-airline">${flightTailBadgeWithAirline(display)}</p>${codeshareLine(display)}
  <p data-sim-phase>${escapeHtml(phaseOf(plan, shownFlight))}</p>
  <p>${escapeHtml(`${routeText(plan.flight)} · ${times}`)}</p>
  <p>官方狀態：${escapeHtml(plan.flight.status_display || '—')}</p>
  ${gate ? detailGrid([['登機門（TDX）', gate]]) : ''}
  <p class="note">依班表模擬動作與停靠位置；${escapeHtml(reasonForType)}；非實際機位配對。</p>
  ${shownFlight ? aircraftButtons('sim') : ''}`;
}

function describeForOperationsBar(plan: FlightPlan, shownFlight: ShownFlight | null): OperationsEntry {
  const { flight, equipment } = plan;
  const displayedFlight = parseFlightDisplay(flight.flight_display);
  const { scene_time_basis: timeBasis, scene_clock: expectedClock } = flight;
  const timeText = `${TIME_BASES[timeBasis]} ${expectedClock}`;
  return {
    key: flight.key,
    code: displayedFlight.code,
    row: { ...flight, ...displayedFlight },
    model: equipment.model,
    state: phaseOf(plan, shownFlight),
    location: timeText, // shown where observed aircraft have a note about their position
    route: routeText(flight, '臺中'),
    cancelled: flight.cancelled,
    active: shownFlight !== null,
  };
}

/** Shows the simulated flight on the page: in a label, a card, the operations bar and the list of the camera tour. */
export function bindSimulationPanels(options: SimulationPanelsOptions) {
  const { doc, camera, group, root, plans, getShownFlight, now, selectEntity } = options;
  const placer = createFlightLabels({ camera, group, liftM: LABEL_LIFT_M });
  const label = Object.assign(doc.createElement('button'), {
    type: 'button',
    onclick: () => selectEntity(SHOWN_FLIGHT_ENTITY.kind, SHOWN_FLIGHT_ENTITY.id),
  });
  label.className = 'map-label flight inferred-arrival';
  label.style.display = 'none';
  doc.getElementById('labels')?.append(label);

  function followPosition(): Vector3 | null {
    const model = getShownFlight()?.model;
    return model?.visible && root.visible && group.visible ? model.position : null;
  }

  function name(): string {
    const plan = getShownFlight()?.plan;
    return `${plan ? codeOf(plan) : '班表航班'} · 模擬`;
  }

  /** Returns the shown flight if it has this key, otherwise null. */
  function shownFlightWithKey(key: string): ShownFlight | null {
    const current = getShownFlight();
    return current?.plan.flight.key === key ? current : null;
  }

  /**
   * Finds a flight by its key, or the shown flight by the id of `SHOWN_FLIGHT_ENTITY`. Also finds flights that are not
   * shown yet, so that the camera can follow them once they appear.
   */
  function find(id: string): SceneEntity | undefined {
    const findPlan = (key: string) => plans.find(key) ?? shownFlightWithKey(key)?.plan;
    const plan = id === SHOWN_FLIGHT_ENTITY.id ? getShownFlight()?.plan : findPlan(id);
    return plan && createFlightEntity(plan);
  }

  function createFlightEntity(selectedPlan: FlightPlan): SceneEntity {
    const { key } = selectedPlan.flight;
    let lastKnownPlan = selectedPlan;
    let wasShown = false;

    /** Returns the flight if it is shown now, otherwise null. Also records this in `wasShown`, for `isGone`. */
    function findShownFlight(): ShownFlight | null {
      const shownFlight = shownFlightWithKey(key);
      if (shownFlight) wasShown = true;
      return shownFlight;
    }
    /**
     * Returns the newest plan of the flight, because the board may have changed it. If the board no longer has the
     * flight, returns the last known plan.
     */
    function findLatestPlan(): FlightPlan {
      lastKnownPlan = findShownFlight()?.plan ?? plans.find(key) ?? lastKnownPlan;
      return lastKnownPlan;
    }
    function isGone(): boolean {
      if (findShownFlight()) return false;
      return wasShown || !plans.find(key);
    }
    const renderDetail = () =>
      isGone() ? null : { markup: cardMarkup(findLatestPlan(), findShownFlight()), className: 'flight-detail' };
    return {
      ...SHOWN_FLIGHT_ENTITY,
      ...CAMERA_DISTANCES,
      followName: () => `${codeOf(findLatestPlan())} · 模擬`,
      position: () => (findShownFlight() ? followPosition() : null),
      isGone,
      aircraft: () => findShownFlight()?.model ?? null,
      card: renderDetail,
      onSelectionChange: (isSelected) => label.classList.toggle('selected', isSelected && findShownFlight() !== null),
    };
  }

  function message(): string {
    if (!group.visible) return '航機圖層已關閉';
    if (options.isAwaitingCrew()) return '地勤路徑準備／返場待命';
    if (getShownFlight()?.isBlockedByCrew) return '地勤動線待確認';
    if (getShownFlight()?.isNearObservedAircraft) return '實際航機通行中';
    if (!plans.isEmpty()) return '等待公告時段';
    const rows = options.getBoard()?.rows;
    return rows?.length && rows.every(isCancelled) ? '目前公告班次皆取消' : '目前無可模擬航班';
  }

  function operationsSnapshot(): OperationsSnapshot {
    const snapshot: OperationsSnapshot = {
      departure: [],
      arrival: [],
      ground: [],
      message: message(),
      timetable: true,
    };
    const current = getShownFlight();
    if (!group.visible || !root.visible || doc.hidden || current?.isNearObservedAircraft) return snapshot;
    for (const direction of ['departure', 'arrival'] as const) {
      const plan = current?.plan.flight.direction === direction ? current.plan : plans.next(direction, now());
      if (plan) snapshot[direction].push(describeForOperationsBar(plan, shownFlightWithKey(plan.flight.key)));
    }
    if (current?.state.ground) snapshot.ground.push(describeForOperationsBar(current.plan, current));
    return snapshot;
  }

  function followCandidates(): FollowCandidate[] {
    const current = getShownFlight();
    if (!current) return [];
    const { ground, speed, finished, phase } = current.state;
    const { x, z } = current.model.position;
    const groundState = speed > TAXIES_ABOVE_KMH ? 'taxi' : 'parked';
    const state = ground ? groundState : current.plan.flight.direction;
    const available = followPosition() !== null && !finished;
    const distanceFromOrigin = Math.hypot(x, z);
    return [
      {
        ...SHOWN_FLIGHT_ENTITY,
        label: name(),
        available,
        state,
        ground,
        speed,
        phase,
        order: distanceFromOrigin,
      },
    ];
  }

  return {
    members: {
      entitySources: [
        {
          kind: SHOWN_FLIGHT_ENTITY.kind,
          find,
          idOf: ({ userData }) => (userData['taichungSimulation'] ? SHOWN_FLIGHT_ENTITY.id : undefined),
        },
      ] satisfies EntitySource[],
      operationsSnapshot,
      followCandidates,
      followPosition,
      name,
      updateLabels(show: boolean): void {
        const position = show && followPosition();
        if (position) placer.placeOver(label, position);
        else placer.hide(label);
      },
    },
    hideLabel: () => placer.hide(label),
    flightStarted: () => setText(label, name()),
    dispose: () => label.remove(),
  };
}
