import { escapeHtml } from '../../core/text';
import { locateButton } from '../../scene/selection/detail-card';
import type { ApronShuttleEntry } from './apron-shuttles';

const NOTE =
  '依班表與機坪模型模擬接客、運送、下客及回程；非 TDX 公路客運或實際接駁車定位。遠端機位未有官方配位資料時僅為示意，實際登機請依現場引導。';

function flightCodeOf(entry: ApronShuttleEntry): string {
  const aircraft = entry.flight;
  const scheduleRow = aircraft.flight ?? aircraft.matchedService;
  return scheduleRow?.code ?? '';
}

export const shuttleCard = (entry: ApronShuttleEntry): string => `<p class="eyebrow">APRON SHUTTLE · 模型模擬</p>
  <h2 class="detail-heading">${escapeHtml(entry.lounge.ref)} 接駁車 <span class="tag">接駁模擬</span></h2>
  <p>${escapeHtml(flightCodeOf(entry))} · 候機室 → 遠端機位</p>
  <p id="shuttle-phase">${escapeHtml(entry.phase)}</p>
  <p class="identity-note">${NOTE}</p>
  <div class="actions">${locateButton('focus-apron-shuttle', '定位接駁車', { className: 'primary' })}
  <button type="button" id="shuttle-aircraft" class="button">定位遠端航機</button>
  <button type="button" id="shuttle-lounge" class="button">候機室資訊</button></div>`;

export const shuttleLabelText = (entry: ApronShuttleEntry): string =>
  `接駁模擬 · ${flightCodeOf(entry)} · ${entry.phase.replace(/（模擬）|模擬/, '')}`;

export function createShuttleLabel(lounge: string, onClick: () => void): HTMLButtonElement {
  const label = document.createElement('button');
  Object.assign(label, { type: 'button', className: 'map-label parked apron-shuttle', tabIndex: -1 });
  label.title = `${lounge} ↔ 遠端機位 · 非實際車輛定位`;
  label.style.display = 'none';
  label.addEventListener('click', onClick);
  document.getElementById('labels')?.append(label);
  return label;
}
