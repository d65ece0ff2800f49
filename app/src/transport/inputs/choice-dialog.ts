import { escapeHtml } from '../../core/text';
import { createPanelDialog, sheetHeadingMarkup } from '../../runtime/sheets/panel-dialog';
import {
  categoriesFor,
  guideAirport,
  guideItem,
  guideTerminal,
  normalizeTransportMode,
  TERMINAL_UNKNOWN,
  transportAirports,
  transportCategoryLabels,
  transportModeLabels,
} from '../guide/access-guide';
import { transportIcon } from '../guide/controls';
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

type Option = { kind: string; title: string; subtitle?: string; value?: string; icon?: string; selected?: boolean };

const optionMarkup = ({ kind, title, subtitle, value = '', icon = 'chevron', selected }: Option): string =>
  `<button type="button" class="app-dropdown-option app-transport-choice-option${selected ? ' is-selected' : ''}" data-transport-choice="${kind}" data-value="${escapeHtml(value)}">` +
  `${kind === 'pick-airport' ? '' : transportIcon(icon)}<span><strong>${escapeHtml(title)}</strong>${subtitle ? `<small>${escapeHtml(subtitle)}</small>` : ''}</span>${transportIcon(selected ? 'check' : 'chevron')}</button>`;

const terminalName = ({ airport, terminal }: TransportState): string =>
  guideTerminal(airport, terminal)?.name ?? TERMINAL_UNKNOWN;

const VIEWS: Record<View, (draft: TransportState, allowed: readonly string[]) => string[]> = {
  settings(draft) {
    const [airport, item] = [guideAirport(draft.airport), guideItem(draft.airport, draft.entry)];
    return [
      optionMarkup({ kind: 'airport', title: airport?.name ?? '機場', subtitle: airport?.iata, icon: 'map' }),
      optionMarkup({ kind: 'terminal', title: terminalName(draft), subtitle: '手動選擇航廈', icon: 'map' }),
      optionMarkup({ kind: 'mode', title: transportModeLabels[draft.mode], icon: 'car' }),
      optionMarkup({ kind: 'method', title: item?.title ?? TITLES.method, icon: item?.icon }),
      '<button type="button" class="primary app-transport-choice-apply" data-transport-choice="apply">套用</button>',
    ];
  },
  airport: (draft, allowed) =>
    allowed.map((icao) => {
      const { name, iata } = transportAirports[icao]!;
      return optionMarkup({
        kind: 'pick-airport',
        title: name,
        subtitle: iata,
        value: icao,
        selected: icao === draft.airport,
      });
    }),
  terminal: ({ airport, terminal }) =>
    [
      { title: TERMINAL_UNKNOWN, subtitle: '保留機場層級資訊，不指定航廈', value: '' },
      ...(guideAirport(airport)?.terminals ?? []).map(({ id, name }) => ({
        title: name,
        subtitle: '自行選擇，不變更班表',
        value: id,
      })),
    ].map((choice) =>
      optionMarkup({ ...choice, kind: 'pick-terminal', icon: 'map', selected: choice.value === terminal }),
    ),
  mode: ({ mode }) =>
    Object.entries(transportModeLabels).map(([value, title]) =>
      optionMarkup({ kind: 'pick-mode', title, value, icon: 'car', selected: value === mode }),
    ),
  method(draft) {
    const airport = guideAirport(draft.airport);
    const context = [airport?.name, terminalName(draft), transportModeLabels[draft.mode]].join(' · ');
    const groups = categoriesFor(draft.mode).flatMap((category) => {
      const rows = (airport?.items ?? [])
        .filter((item) => item.category === category)
        .map(({ id, title, summary, icon }) =>
          optionMarkup({
            kind: 'pick-method',
            title,
            subtitle: summary,
            value: id,
            icon,
            selected: id === draft.entry,
          }),
        );
      return rows.length ? [`<h3 class="app-dropdown-group">${transportCategoryLabels[category]}</h3>`, ...rows] : [];
    });
    return [
      `<p class="app-transport-choice-context">${escapeHtml(context)}</p>`,
      guideTerminal(draft.airport, draft.terminal)
        ? ''
        : optionMarkup({
            kind: 'terminal',
            title: '手動選擇航廈',
            subtitle: '也可先查看機場層級交通指南',
            icon: 'map',
          }),
      ...groups,
    ];
  },
};

/** Returns the changes after the user has chosen `value`. Returns null if the value can't be chosen. */
function changesForPick(
  kind: string,
  value: string,
  draft: TransportState,
  allowed: readonly string[],
): Partial<TransportState> | null {
  if (kind === 'pick-airport' && allowed.includes(value))
    return value === draft.airport
      ? {}
      : { airport: value, terminal: '', place: '', entry: null, manualTerminal: false };
  if (kind === 'pick-terminal' && (!value || guideTerminal(draft.airport, value)))
    return { terminal: value, manualTerminal: Boolean(value), place: '' };
  if (kind === 'pick-mode' && Object.hasOwn(transportModeLabels, value))
    return { mode: normalizeTransportMode(value), modeManual: true };
  if (kind === 'pick-method' && guideItem(draft.airport, value))
    return value === draft.entry ? {} : { entry: value, place: '' };
  return null;
}

type ApplyDraft = (draft: TransportState) => void;
type OpenDialog = {
  draft: TransportState;
  allowed: string[];
  applyDraft: ApplyDraft;
  closesOnPick: boolean;
  isConfirmed: boolean;
  returnFocus: Element | null;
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
  let openDialog: OpenDialog | undefined;

  function draw({ draft, allowed }: OpenDialog, view: View): void {
    panel.innerHTML = `${sheetHeadingMarkup(TITLE_ID, TITLES[view], 'data-transport-choice="close" aria-label="關閉交通選單"')}<div class="app-dropdown-options">${VIEWS[view](draft, allowed).join('')}</div>`;
    if (dialog.open) panel.querySelector('h2')!.focus({ preventScroll: true });
  }

  function open(state: TransportState, applyDraft: ApplyDraft, view: View, closesOnPick: boolean): void {
    if (dialog.open) return;
    const flight = state.item?.flight;
    const allowed = Object.keys(transportAirports).filter(
      (icao) => !flight || icao === flight.airport || transportAirports[icao]!.iata === flight.other,
    );
    openDialog = {
      draft: { ...state },
      allowed,
      applyDraft,
      closesOnPick,
      isConfirmed: false,
      returnFocus: document.activeElement,
    };
    draw(openDialog, view);
    dialog.showModal();
  }

  function confirmAndClose(finished: OpenDialog): void {
    finished.isConfirmed = true;
    close();
  }

  function applyPick(shownDialog: OpenDialog, kind: string, value: string): void {
    const { draft, allowed, closesOnPick } = shownDialog;
    const changes = changesForPick(kind, value, draft, allowed);
    if (!changes) return;
    Object.assign(draft, changes);
    if (closesOnPick) confirmAndClose(shownDialog);
    else draw(shownDialog, 'settings');
  }

  function onClick(event: MouseEvent): void {
    const button = (event.target as Element).closest<HTMLElement>('[data-transport-choice]');
    if (!button || !openDialog || sheet.isClosing()) return;
    const { transportChoice: clicked = '', value = '' } = button.dataset;
    const isView = Object.hasOwn(TITLES, clicked);
    if (clicked === 'close') close();
    else if (isView) draw(openDialog, clicked as View);
    else if (clicked === 'apply') {
      const { airport, entry } = openDialog.draft;
      if (guideItem(airport, entry)) confirmAndClose(openDialog);
      else draw(openDialog, 'method');
    } else applyPick(openDialog, clicked, value);
  }

  function onClose(): void {
    if (!openDialog || dialog.open) return;
    const { draft, applyDraft, isConfirmed, returnFocus } = openDialog;
    openDialog = undefined;
    if (isConfirmed) applyDraft(draft);
    else if (returnFocus instanceof HTMLElement && returnFocus.isConnected && !returnFocus.closest('[inert]'))
      returnFocus.focus({ preventScroll: true });
  }

  dialog.addEventListener('click', onClick, { signal });
  dialog.addEventListener('close', onClose, { signal });
  window.addEventListener('airport-member-profile-changed', close, { signal });
  document.addEventListener('airport-home-page-change', close, { signal });
  document.addEventListener('airport-flight-detail-visibility', close, { signal });

  return {
    /** Opens the list of all airports. The chosen airport is applied at once. */
    airports: (state: TransportState, answer: ApplyDraft) => open({ ...state, item: null }, answer, 'airport', true),
    edit: (state: TransportState, answer: ApplyDraft, view: View = 'settings') => open(state, answer, view, false),
    cancel: close,
    dispose: sheet.dispose,
  };
}
