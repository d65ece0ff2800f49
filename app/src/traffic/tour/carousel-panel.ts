/*
 * Builds the settings panel of the tour and connects it to its owner. User actions go out through
 * the callbacks in the options, and the owner writes the resulting state back through the show
 * methods of the returned object. The panel keeps no copy of the order: the sequence of the list
 * rows is the order, and it is read from the DOM after a move.
 */
import { setText } from '../../runtime/page/page-utilities';
import type { FollowCandidate } from '../../scene/contracts/follow-candidate';
import { bindRowDrag } from '../panels/row-drag';
import { addSceneTool } from '../panels/scene-tool';
import { CAROUSEL_CATEGORIES, type CarouselCategory, carouselCategoryOf } from './carousel-categories';
import type { CarouselState } from './carousel-scheduler';
import { type CarouselSettings, DWELL_SECONDS } from './carousel-settings';
import './carousel-panel.css';

const PANEL_ICON =
  '<svg class="cta-icon" viewBox="0 0 24 24" fill="none" stroke="currentColor" stroke-width="2" stroke-linecap="round" stroke-linejoin="round" aria-hidden="true" focusable="false"><path d="M4.5 9.5A8 8 0 0 1 19 8M19 4v4h-4M19.5 14.5A8 8 0 0 1 5 16M5 20v-4h4"/><path d="M10.3 9.2v5.6l4.6-2.8z" fill="currentColor" stroke="none"/></svg>';
const NAME = '飛機輪播';

const LABELS = Object.fromEntries(CAROUSEL_CATEGORIES.map(({ id, label }) => [id, label])) as Record<
  CarouselCategory,
  string
>;

/**
 * The data-carousel attributes are the names by which the code below finds the controls, so both
 * must change together. Pause and next start disabled because the tour starts switched off.
 */
const CONTENT = `<label class="check-row"><span>自動輪播</span><input type="checkbox" class="switch" data-carousel="enabled" /></label>
  <p class="note">依排序逐類輪播，同類航機輪流顯示；沒有可用航機的項目會跳過。機場全景與機場俯視也依所在順序顯示，新航機從下一輪加入。</p>
  <ol class="carousel-order" aria-label="飛機輪播順序"></ol>
  <label class="check-row"><span>每個畫面停留</span><select data-carousel="seconds" aria-label="每個畫面停留時間">${DWELL_SECONDS.map(
    (seconds) => `<option value="${seconds}">${seconds} 秒</option>`,
  ).join('')}</select></label>
  <div class="actions"><button type="button" class="button" data-carousel="pause" disabled>暫停輪播</button><button type="button" class="button" data-carousel="next" disabled>下一個畫面</button></div>
  <p class="carousel-status" role="status">輪播未開啟</p>
  <p class="note">手動選取目標會暫停輪播；可按「繼續輪播」恢復。僅切換鏡頭，不改變飛機動作。</p>
  <footer class="carousel-footer"><small class="carousel-storage note"></small><button type="button" class="text-button" data-carousel="reset">還原順序</button></footer>
  <p class="carousel-news visually-hidden" aria-live="polite"></p>`;

const rowMarkup = (id: CarouselCategory): string => {
  const label = LABELS[id];
  return `<li data-carousel-category="${id}"><span class="carousel-rank"></span><button type="button" class="carousel-handle" aria-label="拖移 ${label}，也可按上下鍵調整"><span aria-hidden="true">⠿</span></button><span class="carousel-label">${label}</span><small class="carousel-count"></small><button type="button" class="small-icon" data-move="-1" aria-label="提高 ${label} 的順位">↑</button><button type="button" class="small-icon" data-move="1" aria-label="降低 ${label} 的順位">↓</button></li>`;
};

type CarouselPanelOptions = {
  settings: CarouselSettings;
  onEnable(on: boolean): void;
  onPause(): void;
  onNext(): void;
  onSeconds(seconds: number): void;
  onOrder(order: CarouselCategory[]): void;
  onReset(): void;
  onOpen(): void;
};

type CarouselPanel = {
  readonly isOpen: boolean;
  show(state: CarouselState): void;
  showStored(stored: boolean): void;
  showCounts(candidates: readonly FollowCandidate[]): void;
  showOrder(order: readonly CarouselCategory[]): void;
  dispose(): void;
};

export function addCarouselPanel(options: CarouselPanelOptions): CarouselPanel | undefined {
  const tool = addSceneTool({
    panelId: 'flight-carousel-panel',
    buttonId: 'flight-carousel-button',
    after: ['flights-button'],
    name: '飛機輪播設定',
    heading: NAME,
    panelName: '飛機輪播設定',
    icon: PANEL_ICON,
    content: CONTENT,
    onOpen: options.onOpen,
  });
  // Without a tool there is nothing to control, so callers must be ready for undefined.
  if (!tool) return undefined;
  const { panel, button } = tool;
  const find = <Found extends Element = HTMLElement>(selector: string) => panel.querySelector<Found>(selector)!;
  const enabled = find<HTMLInputElement>('[data-carousel="enabled"]');
  const seconds = find<HTMLSelectElement>('[data-carousel="seconds"]');
  const pause = find<HTMLButtonElement>('[data-carousel="pause"]');
  const next = find<HTMLButtonElement>('[data-carousel="next"]');
  const list = find('.carousel-order');
  const announcement = find('.carousel-news');

  // ── Order of the categories ──

  const rows = () => [...list.children] as HTMLElement[];
  const categoryOf = (row: HTMLElement) => row.dataset['carouselCategory'] as CarouselCategory;

  // Must run after every change to the sequence of rows, because rank, aria position and the
  // disabled arrows all derive from the row index. The first row cannot move up and the last
  // cannot move down.
  function updateRanks(): void {
    const all = rows();
    all.forEach((row, index) => {
      setText(row.querySelector('.carousel-rank'), String(index + 1));
      row.setAttribute('aria-posinset', String(index + 1));
      row.setAttribute('aria-setsize', String(all.length));
      row.querySelector<HTMLButtonElement>('[data-move="-1"]')!.disabled = index === 0;
      row.querySelector<HTMLButtonElement>('[data-move="1"]')!.disabled = index === all.length - 1;
    });
  }

  // Replaces all rows, so their counts stay blank until showCounts runs again. The click and key
  // listeners survive because they sit on the list, not on the rows.
  function showOrder(order: readonly CarouselCategory[]): void {
    list.innerHTML = order.map(rowMarkup).join('');
    updateRanks();
  }

  // Puts the row in front of another one, or at the end if that is null. Buttons, arrow keys and
  // dragging all end here, so each move is reported and announced in the same way. The focus is
  // set last because moving an element in the document takes the focus away from it.
  function moveRow(row: HTMLElement, before: Element | null): void {
    list.insertBefore(row, before);
    updateRanks();
    options.onOrder(rows().map(categoryOf));
    row.querySelector<HTMLElement>('.carousel-handle')?.focus();
    announcement.textContent = `${LABELS[categoryOf(row)]}已移至第 ${rows().indexOf(row) + 1} 順位`;
  }

  // Only the sign of the step counts. With rows A, B, C, moving A down finds the neighbour B and
  // inserts A before C, giving B, A, C. Moving B down finds C, which has no next sibling, so the
  // null appends B at the end.
  function moveRowBy(row: HTMLElement, by: number): void {
    const neighbour = by < 0 ? row.previousElementSibling : row.nextElementSibling;
    if (neighbour) moveRow(row, by < 0 ? neighbour : neighbour.nextElementSibling);
  }

  list.addEventListener('click', ({ target }) => {
    const mover = (target as Element).closest<HTMLElement>('[data-move]');
    if (mover) moveRowBy(mover.closest('li')!, Number(mover.dataset['move']));
  });
  list.addEventListener('keydown', (event) => {
    // Keys other than the two arrows give undefined and keep their normal effect.
    const by = { ArrowUp: -1, ArrowDown: 1 }[event.key];
    const handle = (event.target as Element).closest('.carousel-handle');
    if (!by || !handle) return;
    event.preventDefault();
    moveRowBy(handle.closest('li')!, by);
  });
  const unbindDrag = bindRowDrag({
    list,
    handle: '.carousel-handle',
    scroller: () => list.closest<HTMLElement>('.app-scene-tool-body') ?? panel,
    isOpen: () => tool.isOpen,
    onDrop: moveRow,
  });

  // ── The other controls ──

  enabled.onchange = () => options.onEnable(enabled.checked);
  seconds.onchange = () => options.onSeconds(Number(seconds.value));
  // One callback serves both pausing and resuming. The button only changes its text, in show, so
  // the receiver has to tell the two apart by the state.
  pause.onclick = options.onPause;
  next.onclick = options.onNext;
  // The rows are not redrawn here, so onReset has to lead to a call of showOrder.
  find('[data-carousel="reset"]').onclick = () => {
    options.onReset();
    announcement.textContent = '已還原預設順序';
  };
  // Only the order is taken from the settings at this point. The dwell time appears with the first
  // call of show.
  showOrder(options.settings.order);

  return {
    get isOpen() {
      return tool.isOpen;
    },
    // Setting checked and value from a script fires no change event, so this does not call the
    // option callbacks again.
    show(state) {
      const isRunning = state.enabled && !state.paused;
      enabled.checked = state.enabled;
      seconds.value = String(state.settings.seconds);
      pause.disabled = !state.enabled;
      setText(pause, state.paused ? '繼續輪播' : '暫停輪播');
      // Skipping makes sense only while something is being followed, not while the tour waits for
      // candidates.
      next.disabled = !isRunning || state.reason !== 'following';
      button.classList.toggle('active', isRunning);
      const text = statusText(state);
      setText(find('.carousel-status'), text);
      button.title = state.enabled ? text : NAME;
    },
    showStored(stored) {
      setText(find('.carousel-storage'), stored ? '順序與秒數儲存於本裝置' : '目前無法儲存，設定僅保留於本次使用');
    },
    showCounts(candidates) {
      // Categories without an available candidate have no entry in the map and are shown as 0.
      const counts = new Map<CarouselCategory, number>();
      for (const candidate of candidates) {
        const category = carouselCategoryOf(candidate);
        if (candidate.available) counts.set(category, (counts.get(category) ?? 0) + 1);
      }
      for (const row of rows()) {
        const category = categoryOf(row);
        const unit = category.startsWith('overview') ? '景' : '架';
        setText(row.querySelector('.carousel-count'), `${counts.get(category) ?? 0} ${unit}`);
      }
    },
    showOrder,
    dispose() {
      unbindDrag();
      tool.dispose();
    },
  };
}

/**
 * The order of the checks matters: pausing clears the current candidate, so a paused tour would be
 * reported as waiting if the check for a candidate came first.
 */
function statusText({ enabled, paused, current }: CarouselState): string {
  if (!enabled) return '輪播未開啟';
  if (paused) return '輪播已暫停，可按「繼續輪播」恢復';
  if (!current) return '等待可跟隨的飛機';
  // A view of the airport is a category of its own, so naming the category as well would only
  // repeat the label.
  if (current.kind === 'airport-overview') return `輪播中 · ${current.label}`;
  return `輪播中 · ${LABELS[carouselCategoryOf(current)]} · ${current.label}`;
}
