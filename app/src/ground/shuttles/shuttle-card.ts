import { escapeHtml } from '../../core/text';
import { showDetail } from '../../runtime/page/panel-registry';
import { detailCloseButton, fillDetail } from '../../scene/selection/detail-card';
import type { ApronShuttleEntry } from './apron-shuttles';

export type ShuttleCardOptions = {
  moveCamera?(point: readonly [number, number, number], distance?: number): void;
  onSelect?(key: string): void;
  onGate?(gate: string): void;
  onClose?(): void;
};

const SEEN_FROM_M = { bus: 100, lounge: 150, aircraft: 180 };
const NOTE =
  '依班表與機坪模型模擬接客、運送、下客及回程；非 TDX 公路客運或實際接駁車定位。遠端機位未有官方配位資料時僅為示意，實際登機請依現場引導。';

const codeOf = ({ flight }: ApronShuttleEntry) => (flight.flight ?? flight.matchedService)?.code ?? '';

const cardMarkup = (entry: ApronShuttleEntry): string => `${detailCloseButton()}
  <p class="eyebrow">APRON SHUTTLE · 模型模擬</p>
  <h2 class="detail-heading">${escapeHtml(entry.lounge.ref)} 接駁車 <span class="tag">接駁模擬</span></h2>
  <p>${escapeHtml(codeOf(entry))} · 候機室 → 遠端機位</p>
  <p id="shuttle-phase">${escapeHtml(entry.phase)}</p>
  <p class="identity-note">${NOTE}</p>
  <div class="actions"><button type="button" id="focus-apron-shuttle" class="primary">定位接駁車</button>
  <button type="button" id="shuttle-aircraft" class="button">定位遠端航機</button>
  <button type="button" id="shuttle-lounge" class="button">候機室資訊</button></div>`;

/** The labels of the shuttle buses, and the card of the selected one. */
export function bindShuttleCard({ moveCamera, onSelect, onGate, onClose }: ShuttleCardOptions) {
  let selected: string | null = null;
  const detail = () => document.getElementById('detail');
  /** Another card may have taken its place. */
  const phaseLine = (key: string) =>
    detail()?.dataset.apronShuttle === key ? document.getElementById('shuttle-phase') : null;

  function focus({ bus, lounge }: ApronShuttleEntry): void {
    if (bus?.visible) moveCamera?.(bus.position.toArray(), SEEN_FROM_M.bus);
    else moveCamera?.([lounge.center[0], 0, lounge.center[1]], SEEN_FROM_M.lounge);
  }

  function close(): void {
    selected = null;
    delete detail()?.dataset.apronShuttle;
    onClose?.();
  }

  function select(entry: ApronShuttleEntry): void {
    const element = detail();
    if (!element) return;
    selected = entry.key;
    onSelect?.(entry.key);
    showDetail();
    element.dataset.apronShuttle = entry.key;
    fillDetail(cardMarkup(entry), {
      'close-detail': close,
      'focus-apron-shuttle': () => focus(entry),
      'shuttle-aircraft': () => moveCamera?.(entry.flight.object.position.toArray(), SEEN_FROM_M.aircraft),
      'shuttle-lounge': () => onGate?.(entry.lounge.ref!),
    });
    focus(entry);
  }

  return {
    select,
    /** The key of the shuttle whose card is open. */
    selected(): string | null {
      if (selected !== null && (!phaseLine(selected) || detail()?.hidden)) selected = null;
      return selected;
    },
    createLabel(lounge: string, onClick: () => void): HTMLButtonElement {
      const label = document.createElement('button');
      Object.assign(label, { type: 'button', className: 'map-label parked apron-shuttle', tabIndex: -1 });
      label.title = `${lounge} ↔ 遠端機位 · 非實際車輛定位`;
      label.style.display = 'none';
      label.addEventListener('click', onClick);
      document.getElementById('labels')?.append(label);
      return label;
    },
    writePhase(entry: ApronShuttleEntry): void {
      entry.label.textContent = `接駁模擬 · ${codeOf(entry)} · ${entry.phase.replace(/（模擬）|模擬/, '')}`;
      const line = phaseLine(entry.key);
      if (line) line.textContent = entry.phase;
    },
    forget({ key, label }: ApronShuttleEntry): void {
      label.remove();
      if (selected === key && phaseLine(key)) close();
      if (selected === key) selected = null;
    },
  };
}
