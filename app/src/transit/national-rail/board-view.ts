import { taipeiTimeFormat } from '../../core/taipei-time';
import { escapeHtml } from '../../core/text';
import { setText } from '../../runtime/page/page-utilities';
import type { RailSystem } from './rail-data';
import { hasDirection, isNorthbound, type NationalDepartureRow } from './services/departures';
import '../kit/cards/transit.css';
import './board.css';

const GROUPS = ['北上', '南下', ''];

function delayText({ delay_minutes: delay }: NationalDepartureRow): string {
  if (delay > 0) return ` · 晚 ${delay} 分`;
  return delay === 0 ? ' · 準點' : '';
}

export function createDepartureBoardView(container: HTMLElement, system: RailSystem) {
  container.innerHTML = `<section class="national-rail-timetable"><h3>離站班次</h3><p class="metro-quality" role="status"></p><div></div></section>`;
  const status = container.querySelector('p');
  const lists = container.querySelector('div')!;
  const groupOf = (row: NationalDepartureRow) => (hasDirection(row) ? GROUPS[isNorthbound(system, row) ? 0 : 1] : '');

  function rowMarkup(row: NationalDepartureRow): string {
    const isConventional = system === 'TRA';
    const time = new Date(row.expected * 1000);
    return `<li class="metro-arrival">${[
      isConventional ? `<span class="metro-kind">${escapeHtml(row.service_class || '臺鐵')}</span>` : '',
      `<span class="national-rail-destination">往 ${escapeHtml(row.destination || '—')}<small>${escapeHtml(row.train)} 次${isConventional ? delayText(row) : ''}</small></span>`,
      `<time datetime="${time.toISOString()}">${taipeiTimeFormat.format(time)}</time>`,
    ].join('')}</li>`;
  }

  return function render(rows: readonly NationalDepartureRow[], text: string): void {
    setText(status, text);
    lists.innerHTML = GROUPS.map((group) => {
      const items = rows
        .filter((row) => groupOf(row) === group)
        .map(rowMarkup)
        .join('');
      return (
        items &&
        `${group && `<h4 class="metro-direction">${group}</h4>`}<ul class="national-rail-departures">${items}</ul>`
      );
    }).join('');
  };
}
