/*
 * Builds the controls of the simulated aircraft as one HTML string, inserts them into the flight
 * list and returns handles to the elements, grouped by the demonstration they control. The caller
 * attaches the behaviour through these handles; only the starting speed and the presses on
 * aircraft rows are dealt with here. Parked aircraft flow in through `listParked`, become rows
 * that carry their key, and a press hands that key back to `selectParked`.
 */
import { EXTERNAL_PAGES, POSITION_SOURCES } from '../../../core/sources';
import { escapeHtml } from '../../../core/text';
import { tailBadgeMarkup } from '../../../flights/airline-brands';
import { renderSwitchRow } from '../../../runtime/page/markup';
import { morphHTML } from '../../../runtime/page/morph-html';
import { setText } from '../../../runtime/page/page-utilities';
import '../controls.css';
import { FIRST_TURNAROUND_SPEED, TURNAROUND_SPEEDS } from '../cycle/ground-workflow';
import { sourceLink } from './context-cards';
import type { PlacedCandidate } from './context-choice';

const toggleMarkup = (id: string, label: string) => renderSwitchRow({ label, attributes: `id="${id}"` });
/**
 * The text goes into the markup unescaped, so pass only fixed strings. `type="button"` keeps a
 * press from submitting a surrounding form.
 */
const buttonMarkup = (id: string, text: string) => `<button type="button" id="${id}" class="button">${text}</button>`;
const speeds = TURNAROUND_SPEEDS.map((speed) => `<option value="${speed}">${speed}×</option>`).join('');

/**
 * Each id that `bindSimulationPanel` looks up must keep its `khh-` prefix and spelling, because
 * the lookup there is not checked when the code is compiled.
 */
const MARKUP = `${toggleMarkup('khh-presence-enabled', '顯示班表情境／機坪示意')}
  <p id="khh-presence-count" class="note"></p>
  <div id="khh-ground-controls" class="khh-controls">
    ${toggleMarkup('khh-ground-enabled', '自動地面作業')}
    <div class="khh-buttons">
      ${buttonMarkup('khh-ground-locate', '查看地面流程')}
      <label class="khh-choice">流程速度 <select id="khh-ground-speed" aria-label="地面流程速度">${speeds}</select></label>
    </div>
    <p id="khh-ground-status" class="note">滑行進位、地勤車進出、後推離場 · 壓縮流程模擬</p>
  </div>
  ${toggleMarkup('khh-auto-flights', '自動模擬起降')}
  <div class="khh-buttons">
    ${buttonMarkup('khh-presence-locate', '查看機坪航機')}${buttonMarkup('khh-demo-locate', '查看起降航機')}
    ${buttonMarkup('khh-demo-arrival', '降落模擬')}${buttonMarkup('khh-demo-departure', '起飛模擬')}
    ${buttonMarkup('khh-demo-stop', '停止模擬')}
  </div>
  <p id="khh-demo-status" class="note">自動循環降落與起飛；有效班表提供班號情境，無資料時使用中性機體。方向固定為 09 跑道，非即時位置。</p>
  <details class="explanation"><summary>推估機體與來源</summary>
    <p class="note">班表用來安排情境；日期依官方來源，實際停機位與機身未確認；來源不足時保留中性示意機體。真實觀測優先，這些模型不計入觀測架數。</p>
    <div id="khh-presence-rows" class="row-list"></div>
    <div class="khh-controls">
      ${sourceLink(EXTERNAL_PAGES.kaohsiungOpenData, '機場官方開放資料 ↗')}
      ${sourceLink(EXTERNAL_PAGES.kaohsiungTracking, `${POSITION_SOURCES.tracker.name} 航班核對 ↗`)}
    </div>
  </details>`;

/**
 * Flight data and keys are escaped, since the result is parsed as HTML. Without a scheduled flight
 * the row describes a neutral model: an A320 is then titled "A320 示意".
 */
function rowMarkup({ key, row, model, stand }: PlacedCandidate): string {
  // `||` instead of `??`, so that an empty flight code falls back to the model, too.
  const title = row?.code || `${model} 示意`;
  const scheduleLabel = row ? `班表情境／${row.date || '日期未確認'}` : '中性機坪示意';
  return [
    `<button type="button" class="flight-row" data-khh-presence="${escapeHtml(key)}">`,
    tailBadgeMarkup(row ?? {}),
    `<span class="flight-row-main"><strong>${escapeHtml(title)}</strong>`,
    row?.airline ? `<small>${escapeHtml(row.airline)}</small>` : '',
    `<small>${escapeHtml(`${model} · ${scheduleLabel}`)}</small></span>`,
    `<span class="flight-state">模型位置 ${escapeHtml(stand.ref)}</span></button>`,
  ].join('');
}

/**
 * Splits the total by whether a flight is assigned: of 5 aircraft, 3 with a row give "3 架" for the
 * schedule and "2 架" for the neutral ones.
 */
function countText(shown: readonly PlacedCandidate[]): string {
  const flightCount = shown.filter(({ row }) => row).length;
  return `${flightCount} 架班表情境推估 · ${shown.length - flightCount} 架機坪示意（非即時位置）`;
}

export type SimulationPanel = ReturnType<typeof bindSimulationPanel>;

/**
 * Adds the controls of the simulated aircraft to the flight list. `selectParked` is called with the key of a parked
 * aircraft when the user presses its row.
 */
export function bindSimulationPanel(container: HTMLElement, selectParked: (key: string) => void) {
  const element = document.createElement('section');
  element.id = 'khh-aircraft-presence';
  element.className = 'khh-controls';
  element.innerHTML = MARKUP;
  // Without tabs the section becomes the first child of the container, so the panel also works in
  // a bare element.
  const tabs = container.querySelector('.traffic-tabs');
  if (tabs) tabs.before(element);
  else container.prepend(element);

  // Searches inside the new section, not the document. The `!` hides a missing id: the result
  // would be null and fail only where it is used.
  const find = <Found extends HTMLElement>(id: string) => element.querySelector<Found>(`#khh-${id}`)!;
  const parkedCount = find('presence-count');
  const parkedRows = find('presence-rows');
  const speedSelect = find<HTMLSelectElement>('ground-speed');
  // The options hold strings, hence the conversion. Setting the value by script fires no `change`
  // event, so listeners added later don't hear of this speed.
  speedSelect.value = String(FIRST_TURNAROUND_SPEED);
  // One listener on the list serves all rows, including those that `listParked` adds later.
  parkedRows.addEventListener('click', ({ target }) => {
    // A press usually lands on a text element within the button, so the search goes up to the
    // element with the key. It finds none if the press misses the rows.
    const key = (target as Element).closest<HTMLElement>('[data-khh-presence]')?.dataset['khhPresence'];
    if (key !== undefined) selectParked(key);
  });

  return {
    element,
    /** Switches all simulated aircraft on and off. */
    simulationCheckbox: find<HTMLInputElement>('presence-enabled'),
    showParkedButton: find('presence-locate'),
    turnaround: {
      controls: find('ground-controls'),
      checkbox: find<HTMLInputElement>('ground-enabled'),
      showButton: find<HTMLButtonElement>('ground-locate'),
      speedSelect,
      status: find('ground-status'),
    },
    runway: {
      checkbox: find<HTMLInputElement>('auto-flights'),
      showButton: find('demo-locate'),
      landButton: find('demo-arrival'),
      takeOffButton: find('demo-departure'),
      stopButton: find('demo-stop'),
      status: find('demo-status'),
    },
    // Count and rows come from the same array and therefore agree. An empty array clears the list
    // and shows two zeros.
    listParked(shown: readonly PlacedCandidate[]): void {
      setText(parkedCount, countText(shown));
      morphHTML(parkedRows, shown.map(rowMarkup).join(''));
    },
    // Changes only the count and the rows. The checkboxes keep their state.
    showThatSimulationIsOff(): void {
      setText(parkedCount, '情境機體已關閉');
      morphHTML(parkedRows, '');
    },
  };
}
