import { escapeHtml } from '../../core/text';
import type { TravelDirection } from '../../journeys/transit/responses';
import { createPanelDialog, sheetHeadingMarkup } from '../../runtime/sheets/panel-dialog';
import {
  categoriesFor,
  findGuideAirport,
  findGuideMethod,
  findGuideTerminal,
  normalizeTransportMode,
  TERMINAL_UNKNOWN,
  transportAirports,
  transportCategoryLabels,
  transportModeLabels,
} from '../guide/access-guide';
import { transportIcon } from '../guide/controls';
import type { TransportCategory } from '../guide/guide-types';
import type { TransportState } from '../page/state';

const TITLE_ID = 'app-transport-choice-title';
const TITLES = {
  settings: '變更交通安排',
  airport: '選擇機場',
  terminal: '選擇航廈',
  mode: '選擇交通情境',
  method: '選擇交通方式',
};
type View = keyof typeof TITLES;
type PickKind = 'pick-airport' | 'pick-terminal' | 'pick-mode' | 'pick-method';

type Option = {
  /**
   * What the option's button does. A `View` opens that view: 'airport' opens the list of airports. A `PickKind` chooses
   * `value`: 'pick-airport' chooses an airport from that list.
   */
  kind: View | PickKind;
  title: string;
  subtitle?: string;
  value?: string;
  icon?: string;
  selected?: boolean;
};

function optionMarkup({ kind, title, subtitle, value = '', icon = 'chevron', selected }: Option): string {
  const selectedClass = selected ? ' is-selected' : '';
  const frontIcon = kind === 'pick-airport' ? '' : transportIcon(icon); // the list of airports has no icons in front
  const endIcon = transportIcon(selected ? 'check' : 'chevron');
  const text = `<strong>${escapeHtml(title)}</strong>${subtitle ? `<small>${escapeHtml(subtitle)}</small>` : ''}`;
  return `<button type="button" class="app-dropdown-option app-transport-choice-option${selectedClass}" data-transport-choice="${kind}" data-value="${escapeHtml(value)}">${frontIcon}<span>${text}</span>${endIcon}</button>`;
}

const terminalName = (icao: string, terminal: string): string =>
  findGuideTerminal(icao, terminal)?.name ?? TERMINAL_UNKNOWN;

function settingsOptions({ airport: icao, terminal, mode: direction, entry: methodId }: TransportState): string[] {
  const airport = findGuideAirport(icao);
  const method = findGuideMethod(icao, methodId);
  return [
    optionMarkup({ kind: 'airport', title: airport?.name ?? '機場', subtitle: airport?.iata, icon: 'map' }),
    optionMarkup({ kind: 'terminal', title: terminalName(icao, terminal), subtitle: '手動選擇航廈', icon: 'map' }),
    optionMarkup({ kind: 'mode', title: transportModeLabels[direction], icon: 'car' }),
    optionMarkup({ kind: 'method', title: method?.title ?? TITLES.method, icon: method?.icon }),
    '<button type="button" class="primary app-transport-choice-apply" data-transport-choice="apply">套用</button>',
  ];
}

const airportOptions = (selectedAirport: string, selectableAirports: readonly string[]): string[] =>
  selectableAirports.map((icao) => {
    const { name, iata } = transportAirports[icao]!;
    const selected = icao === selectedAirport;
    return optionMarkup({ kind: 'pick-airport', title: name, subtitle: iata, value: icao, selected });
  });

function terminalOptions(icao: string, selectedTerminal: string): string[] {
  const option = (value: string, title: string, subtitle: string) =>
    optionMarkup({ kind: 'pick-terminal', title, subtitle, value, icon: 'map', selected: value === selectedTerminal });
  const terminals = findGuideAirport(icao)?.terminals ?? [];
  return [
    option('', TERMINAL_UNKNOWN, '保留機場層級資訊，不指定航廈'),
    ...terminals.map(({ id, name }) => option(id, name, '自行選擇，不變更班表')),
  ];
}

const directionOptions = (selectedDirection: TravelDirection): string[] =>
  Object.entries(transportModeLabels).map(([value, title]) =>
    optionMarkup({ kind: 'pick-mode', title, value, icon: 'car', selected: value === selectedDirection }),
  );

function methodOptions({ airport: icao, terminal, mode: direction, entry: selectedMethod }: TransportState): string[] {
  const airport = findGuideAirport(icao);
  const context = [airport?.name, terminalName(icao, terminal), transportModeLabels[direction]].join(' · ');
  const terminalOption = optionMarkup({
    kind: 'terminal',
    title: '手動選擇航廈',
    subtitle: '也可先查看機場層級交通指南',
    icon: 'map',
  });

  function optionsOfCategory(category: TransportCategory): string[] {
    const items = airport?.items.filter((item) => item.category === category) ?? [];
    if (!items.length) return [];
    const options = items.map(({ id, title, summary, icon }) =>
      optionMarkup({ kind: 'pick-method', title, subtitle: summary, value: id, icon, selected: id === selectedMethod }),
    );
    return [`<h3 class="app-dropdown-group">${transportCategoryLabels[category]}</h3>`, ...options];
  }

  return [
    `<p class="app-transport-choice-context">${escapeHtml(context)}</p>`,
    findGuideTerminal(icao, terminal) ? '' : terminalOption,
    ...categoriesFor(direction).flatMap(optionsOfCategory),
  ];
}

function optionsOfView(view: View, draft: TransportState, selectableAirports: readonly string[]): string[] {
  switch (view) {
    case 'settings':
      return settingsOptions(draft);
    case 'airport':
      return airportOptions(draft.airport, selectableAirports);
    case 'terminal':
      return terminalOptions(draft.airport, draft.terminal);
    case 'mode':
      return directionOptions(draft.mode);
    case 'method':
      return methodOptions(draft);
  }
}

/** Returns the draft after the user has picked an option. Choices that depend on the picked one are removed. */
function draftAfterPick(draft: TransportState, kind: PickKind, value: string): TransportState {
  switch (kind) {
    case 'pick-airport':
      if (value === draft.airport) return draft;
      return { ...draft, airport: value, terminal: '', place: '', entry: null, manualTerminal: false };
    case 'pick-terminal':
      return { ...draft, terminal: value, place: '', manualTerminal: value !== '' };
    case 'pick-mode':
      return { ...draft, mode: normalizeTransportMode(value), modeManual: true };
    case 'pick-method':
      if (value === draft.entry) return draft;
      return { ...draft, entry: value, place: '' };
  }
}

type ApplyDraft = (draft: TransportState) => void;
type DialogState = {
  /**
   * The choices as the user has changed them in the dialog. They are applied when the user confirms them, and discarded
   * if the user closes the dialog without confirming.
   */
  draft: TransportState;
  selectableAirports: string[];
  applyDraft: ApplyDraft;
  /** Whether the dialog closes and applies the draft as soon as the user has picked one option. */
  closesOnPick: boolean;
  isConfirmed: boolean;
  /** The element that had the focus before the dialog was opened. */
  previousFocus: Element | null;
};

export type TransportChoiceDialog = ReturnType<typeof createTransportChoiceDialog>;

/**
 * Creates the dialog for airport, terminal, direction and means of transport. The choices are applied when the user
 * confirms them.
 */
export function createTransportChoiceDialog() {
  const sheet = createPanelDialog({ id: 'app-transport-choice-dialog', className: 'app-transport-choice-dialog' });
  const { dialog, panel, signal, close } = sheet;
  dialog.setAttribute('aria-labelledby', TITLE_ID);
  let dialogState: DialogState | undefined;

  function showView({ draft, selectableAirports }: DialogState, view: View): void {
    panel.innerHTML = `${sheetHeadingMarkup(TITLE_ID, TITLES[view], 'data-transport-choice="close" aria-label="關閉交通選單"')}<div class="app-dropdown-options">${optionsOfView(view, draft, selectableAirports).join('')}</div>`;
    if (dialog.open) panel.querySelector('h2')!.focus({ preventScroll: true });
  }

  function open(
    state: TransportState,
    applyDraft: ApplyDraft,
    { view, closesOnPick }: { view: View; closesOnPick: boolean },
  ): void {
    if (dialog.open) return;
    const flight = state.item?.flight;
    const otherAirportIata = flight?.other;
    const isAirportOfFlight = (icao: string) =>
      icao === flight?.airport || transportAirports[icao]!.iata === otherAirportIata;
    const allAirports = Object.keys(transportAirports);
    dialogState = {
      draft: { ...state },
      selectableAirports: flight ? allAirports.filter(isAirportOfFlight) : allAirports,
      applyDraft,
      closesOnPick,
      isConfirmed: false,
      previousFocus: document.activeElement,
    };
    showView(dialogState, view);
    dialog.showModal();
  }

  function confirmAndClose(current: DialogState): void {
    current.isConfirmed = true;
    close();
  }

  function confirmOrAskForMethod(current: DialogState): void {
    const hasMethod = findGuideMethod(current.draft.airport, current.draft.entry) !== undefined;
    if (hasMethod) confirmAndClose(current);
    else showView(current, 'method');
  }

  function pick(current: DialogState, kind: PickKind, value: string): void {
    current.draft = draftAfterPick(current.draft, kind, value);
    if (current.closesOnPick) confirmAndClose(current);
    else showView(current, 'settings');
  }

  function onClick(event: MouseEvent): void {
    const button = (event.target as Element).closest<HTMLElement>('[data-transport-choice]');
    if (!button || !dialogState || sheet.isClosing()) return;
    const choice = button.dataset.transportChoice as 'close' | 'apply' | Option['kind'];
    switch (choice) {
      case 'close':
        close();
        break;
      case 'apply':
        confirmOrAskForMethod(dialogState);
        break;
      case 'pick-airport':
      case 'pick-terminal':
      case 'pick-mode':
      case 'pick-method':
        pick(dialogState, choice, button.dataset.value ?? '');
        break;
      default: // all other choices are names of views
        showView(dialogState, choice);
    }
  }

  function onClose(): void {
    if (!dialogState || dialog.open) return;
    const { draft, applyDraft, isConfirmed, previousFocus } = dialogState;
    dialogState = undefined;
    if (isConfirmed) {
      applyDraft(draft);
      return;
    }
    const canTakeFocus =
      previousFocus instanceof HTMLElement && previousFocus.isConnected && !previousFocus.closest('[inert]');
    if (canTakeFocus) previousFocus.focus({ preventScroll: true });
  }

  dialog.addEventListener('click', onClick, { signal });
  dialog.addEventListener('close', onClose, { signal });
  window.addEventListener('airport-member-profile-changed', close, { signal });
  document.addEventListener('airport-home-page-change', close, { signal });
  document.addEventListener('airport-flight-detail-visibility', close, { signal });

  return {
    /** Opens the list of all airports. The chosen airport is applied at once. */
    airports(state: TransportState, applyDraft: ApplyDraft): void {
      const stateWithoutFlight = { ...state, item: null }; // with a flight, only its own airports could be chosen
      open(stateWithoutFlight, applyDraft, { view: 'airport', closesOnPick: true });
    },
    /** Opens the dialog in which the user can change all choices before applying them. */
    edit(state: TransportState, applyDraft: ApplyDraft, view: View = 'settings'): void {
      open(state, applyDraft, { view, closesOnPick: false });
    },
    cancel: close,
    dispose: sheet.dispose,
  };
}
