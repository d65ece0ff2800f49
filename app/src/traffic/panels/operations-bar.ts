import { AIRPORT_FACTS } from '../../airports/facts';
import { parseTaipeiTime, taipeiTimeFormat } from '../../core/taipei-time';
import { hasKnownDate, isBoardUsableFor } from '../../flights/boards';
import type { SchedulePayload, ScheduleRow } from '../../flights/schedule-payload';
import { morphHTML } from '../../runtime/page/morph-html';
import { setText } from '../../runtime/page/page-utilities';
import type { AirportSceneData } from '../../scene/contracts/scene-data';
import { createBoardingAnnouncer } from '../boarding/announcement-player';
import { createBoardingEvents } from '../boarding/events';
import { freshBoardingNotices } from '../boarding/notices';
import type { TrafficAircraft } from '../fleet/traffic-aircraft';
import { boardingCard, emptyMarkup, runwayCard, type SimulationMode, simulatedAircraftCard } from './operations-cards';
import { type RunwayMovement, runwayMovements } from './operations-entries';
import { bindOperationsFrame, OPERATION_KINDS, type OperationKind, type OperationsFrame } from './operations-frame';

export type OperationsEntry = {
  key: string;
  code: string;
  row?: object;
  state: string;
  location?: string;
  route?: string;
  model?: string;
  /** Whether the aircraft is in the scene now. If not, it will appear there later. */
  active?: boolean;
  observed?: boolean;
  estimated?: boolean;
  cancelled?: boolean;
};

export type OperationsSnapshot = {
  departure: OperationsEntry[];
  arrival: OperationsEntry[];
  ground: OperationsEntry[];
  /** Explains why a list is empty. */
  message: string;
  timetable?: boolean;
};

export type OperationsSimulation = {
  snapshot(): OperationsSnapshot | undefined;
  select(key: string): void;
};

type OperationsBar = {
  /** Updates the cards that have changed. `now` is on the page clock, in seconds. */
  draw(aircraft: readonly TrafficAircraft[], schedule: SchedulePayload | undefined, now: number): void;
};

export type OperationsBarOptions = {
  data: AirportSceneData;
  scheduleReady?: boolean;
  announcementsReady?: boolean;
  onFlight(id: string): void;
  /** Shows the details of a flight in the schedule. */
  onSchedule(serviceId: string): void;
  onBoarding(key: string, row?: ScheduleRow): void;
  simulation?: OperationsSimulation | null;
};

type ByKind<Value> = Record<OperationKind, Value>;

const LIVE_LABELS: ByKind<string> = { departure: '即將起飛', arrival: '即將降落', boarding: '登機通知' };

/** Creates the bar at the bottom of the page. It lists departures, arrivals and boarding flights. */
export function createOperationsBar(options: OperationsBarOptions): OperationsBar {
  const bar = document.getElementById('operations-bar');
  if (!bar) return { draw() {} };
  const { simulation, data } = options;
  const texts = simulation ? SIMULATION_TEXTS[data.meta.icao] : undefined;
  return simulation && texts ? createSimulationBar(bar, simulation, texts) : createLiveBar(bar, options);
}

/** Writes the number of a list's entries to all places where the bar shows it. */
function showCount(bar: HTMLElement, kind: OperationKind, text: string): void {
  for (const selector of [`#${kind}-count`, `#${kind}-summary`, `[data-operation-count="${kind}"]`]) {
    setText(bar.querySelector(selector), text);
  }
}

/**
 * Opens what a card stands for when the user taps it. `openers` has a function for each data attribute of the cards. It
 * receives the attribute's value.
 */
function bindCards({ lists }: OperationsFrame, openers: Readonly<Record<string, (id: string) => void>>): void {
  for (const list of Object.values(lists)) {
    list.addEventListener('click', ({ target }) => {
      const card = (target as Element).closest<HTMLElement>('.operation-row');
      for (const [name, open] of Object.entries(openers)) {
        const id = card?.dataset[name];
        if (id !== undefined) open(id);
      }
    });
  }
}

// ── Simulated aircraft ──

type SimulationTexts = {
  simulationMode: SimulationMode;
  title: string;
  tabsLabel: string;
  labels: ByKind<string>;
  notes: ByKind<string>;
  disclaimer: string;
};

const SIMULATION_TEXTS: Partial<Record<string, SimulationTexts>> = {
  RCMQ: {
    simulationMode: 'timetable',
    title: '機場動態',
    tabsLabel: '機場動態分類',
    labels: { departure: '出發', arrival: '抵達', boarding: '地面作業' },
    notes: { departure: '模擬', arrival: '模擬', boarding: '模擬' },
    disclaimer: '位置來自 ADS-B；缺訊起降、滑行、停靠及班表補位為模型推估，非實際機位確認。',
  },
  RCKH: {
    simulationMode: 'scene',
    title: '機場模擬動態',
    tabsLabel: '機場模擬動態分類',
    labels: { departure: '起飛模擬', arrival: '降落模擬', boarding: '地面作業' },
    notes: { departure: '場景循環模擬', arrival: '場景循環模擬', boarding: '滑行／地勤／機坪示意' },
    disclaimer: '起降、地勤及機坪位置為場景模擬；班號僅供情境參考，非實際航管或登機廣播。',
  },
};

function createSimulationBar(
  bar: HTMLElement,
  simulation: OperationsSimulation,
  texts: SimulationTexts,
): OperationsBar {
  const { simulationMode, title, tabsLabel, labels, notes, disclaimer } = texts;
  bar.dataset['activity'] = simulationMode;
  bar.setAttribute('aria-label', title);
  setText(bar.querySelector('.operations-toolbar > strong'), title);
  bar.querySelector('.operations-tabs')?.setAttribute('aria-label', tabsLabel);
  setText(bar.querySelector('.operations-disclaimer'), disclaimer);
  for (const kind of OPERATION_KINDS) {
    const tab = bar.querySelector(`#operation-${kind}-tab`);
    tab?.replaceChildren(`${labels[kind]} `, tab.querySelector(`#${kind}-count`) ?? '');
    const heading = bar.querySelector(`#operation-${kind}-heading`);
    if (heading) heading.innerHTML = `${labels[kind]} <small>${notes[kind]}</small>`;
    const summary = bar.querySelector(`#${kind}-summary`)?.parentElement;
    summary?.setAttribute('aria-label', labels[kind]);
    summary?.setAttribute('title', labels[kind]);
  }
  const frame = bindOperationsFrame({ bar, labels, hasAnnouncer: false });
  bindCards(frame, { operationSimulation: simulation.select });

  return {
    draw() {
      const { departure = [], arrival = [], ground = [], message } = simulation.snapshot() ?? {};
      const entries: ByKind<OperationsEntry[]> = { departure, arrival, boarding: ground };
      for (const kind of OPERATION_KINDS) {
        const cards = entries[kind].map((entry) => simulatedAircraftCard(entry, kind, simulationMode));
        const noCards = emptyMarkup(`目前沒有${labels[kind]}航機`, message || '等待場景模擬');
        morphHTML(frame.lists[kind], cards.join('') || noCards);
        showCount(bar, kind, `${cards.length} 架`);
      }
      frame.updateScrollButtons();
    },
  };
}

// ── Live ──

/**
 * Whether the page gives reminders of boarding, or why not: the airport has no schedule, its schedule has no dates, or
 * the schedule is outdated or still missing ("paused").
 */
type ReminderState = 'active' | 'paused' | 'noSchedule' | 'dateUnknown';

function createLiveBar(
  bar: HTMLElement,
  { data, scheduleReady = true, announcementsReady = true, onFlight, onSchedule, onBoarding }: OperationsBarOptions,
): OperationsBar {
  const { traffic } = AIRPORT_FACTS[data.meta.icao];
  const reminderRules = traffic.boardsByScheduledTime
    ? '表訂起飛前30／10分鐘分階段登機廣播'
    : '官方狀態＋30／10 分鐘提醒';
  const announcer = scheduleReady && announcementsReady ? createBoardingAnnouncer({ onSelect: onBoarding }) : undefined;
  const events = createBoardingEvents();
  const frame = bindOperationsFrame({ bar, labels: LIVE_LABELS, hasAnnouncer: announcer !== undefined });
  bindCards(frame, {
    operationFlight: onFlight,
    operationSchedule: onSchedule,
    operationBoarding: (key) => onBoarding(key),
  });
  let drawnMarkup: Partial<ByKind<string>> = {};

  function reminderStateOf(schedule: SchedulePayload | undefined, now: number): ReminderState {
    if (!scheduleReady) return 'noSchedule';
    if (!hasKnownDate(schedule)) return 'dateUnknown';
    return isBoardUsableFor(schedule, 'calls', now) ? 'active' : 'paused';
  }

  function draw(aircraft: readonly TrafficAircraft[], received: SchedulePayload | undefined, now: number): void {
    if (data.capabilities.received_display === true) return;
    const schedule = scheduleReady ? received : undefined;
    const reminderState = reminderStateOf(schedule, now);
    const isScheduleFresh = reminderState === 'active';
    const movements = runwayMovements({ data, aircraft, schedule: isScheduleFresh ? schedule : undefined, now });
    const notices = schedule ? freshBoardingNotices(schedule, now).boards : [];

    if (isScheduleFresh && announcer) {
      for (const notice of events.takeNew(notices)) announcer.enqueue(notice);
    } else {
      events.pause();
    }

    showCards({
      departure:
        movements.departure.map((movement) => runwayCard(movement, 'departure')).join('') ||
        emptyMarkup('目前無待飛航機資料', '地面訊號可能缺漏'),
      arrival:
        movements.arrival.map((movement) => runwayCard(movement, 'arrival')).join('') ||
        emptyMarkup('目前無進場航機資料', '有新觀測時自動更新'),
      boarding:
        notices.map((notice) => boardingCard(notice, traffic)).join('') ||
        emptyMarkup(...noBoardingTexts(reminderState, schedule)),
    });
    showCount(bar, 'departure', movementCount(movements.departure));
    showCount(bar, 'arrival', movementCount(movements.arrival));
    showCount(bar, 'boarding', notices.length ? `${notices.length} 組` : '—');
    announcer?.sync(notices, isScheduleFresh);

    setText(bar.querySelector('#boarding-policy'), reminderPolicyText(reminderState));
    setText(bar.querySelector('#boarding-feed-status'), reminderStatusText(reminderState, schedule));
  }

  function showCards(markup: ByKind<string>): void {
    const changed = OPERATION_KINDS.filter((kind) => markup[kind] !== drawnMarkup[kind]);
    if (changed.length === 0) return;
    drawnMarkup = markup;
    for (const kind of changed) morphHTML(frame.lists[kind], markup[kind]);
    frame.updateScrollButtons();
  }

  /** Returns the texts for an empty list of boarding flights. */
  function noBoardingTexts(state: ReminderState, schedule: SchedulePayload | undefined): [text: string, note: string] {
    switch (state) {
      case 'noSchedule':
        return ['暫無班表', '可查看航機位置。'];
      case 'dateUnknown':
        return ['服務日期未提供', '登機提醒暫停。'];
      case 'active':
        return [
          '目前沒有登機通知',
          traffic.boardsByScheduledTime ? '表訂起飛前30分鐘一般登機、10分鐘最後登機' : '起飛前 30／10 分鐘提供系統提醒',
        ];
      case 'paused':
        return [
          schedule ? '航班資料暫無法更新' : `讀取${data.meta.short_name ?? ''}官方航班資料…`,
          schedule?.message || '無需 API 金鑰',
        ];
    }
  }

  function reminderPolicyText(state: ReminderState): string {
    if (state === 'noSchedule') return '暫無班表';
    return state === 'dateUnknown' ? '服務日期未知，提醒停用' : reminderRules;
  }

  function reminderStatusText(state: ReminderState, schedule: SchedulePayload | undefined): string {
    if (state === 'noSchedule') return '暫無班表';
    if (state === 'dateUnknown') return '服務日期未知 · 暫停登機提醒';
    const fetchedAtS = parseTaipeiTime(schedule?.fetched_at);
    if (!Number.isFinite(fetchedAtS)) return '航班資料連接中';
    const updateText = `更新於 ${taipeiTimeFormat.format(fetchedAtS * 1000)}`;
    if (state === 'paused') return `${updateText} · 暫停提醒`;
    const canSpeak = announcer !== undefined;
    return `${updateText} · ${canSpeak ? reminderRules : '文字登機通知 · 語音尚未啟用'}`;
  }

  return { draw };
}

function movementCount(movements: readonly RunwayMovement[]): string {
  const [first] = movements;
  if (!first) return '—';
  return `${movements.length} ${'aircraft' in first ? '架' : '班'}`;
}
