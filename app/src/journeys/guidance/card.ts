import { escapeHtml } from '../../core/text';
import { currentRuntime } from '../../runtime/runtime-object';
import { transitMarkMarkup } from '../transit/identity';
import { stripStationSystem } from '../transit/stations';
import type { GuidanceSummary } from './summary';
import '../transit/transit.css';

function captionOf({ phase, nextStation, nextStationEstimated }: GuidanceSummary): string {
  if (phase === 'waiting') return '上車站';
  if (phase === 'transfer') return '轉乘前往';
  if (phase !== 'riding') return '前往';
  if (!nextStation) return '下車站';
  return nextStationEstimated ? '下一站（推估）' : '下一站';
}

/**
 * The headline is the next station or place. The route is "origin → destination", or empty if it would repeat the
 * headline.
 */
function headlineAndRouteOf(summary: GuidanceSummary): { headline: string; route: string } {
  const origin = summary.originName || stripStationSystem(summary.origin);
  const destination = summary.destinationName || stripStationSystem(summary.destination);
  const nextStation = summary.phase === 'riding' ? summary.nextStation : null;
  const headline = nextStation || summary.targetName || destination || origin || '查看行程';
  const route = [...new Set([origin, destination].filter(Boolean))].join(' → ');
  return { headline, route: route === headline ? '' : route };
}

/** The card that opens the current guidance. Empty if there is none. */
export function guidanceResumeCardMarkup(summary = currentRuntime()?.transportGuidance?.summary): string {
  if (!summary || summary.phase === 'complete') return '';
  const { label, paused, transportSystem: system } = summary;
  const { headline, route } = headlineAndRouteOf(summary);
  const caption = captionOf(summary);
  const accessibleLabel = ['進行中的交通', system?.name, `${caption} ${headline}`, label, '開啟乘車引導']
    .filter(Boolean)
    .join('，');
  const badge = system
    ? `<span class="app-guidance-resume-system">${transitMarkMarkup(system)}${escapeHtml(system.shortName)}</span>`
    : '';
  return (
    `<button type="button" class="app-transport-card app-guidance-resume" data-guidance-resume aria-label="${escapeHtml(accessibleLabel)}">` +
    `<span class="app-guidance-resume-header">進行中的交通<span class="app-guidance-resume-status">${badge}${escapeHtml(label)}${paused ? ' · 保留上次進度' : ''}</span></span>` +
    `<span class="app-guidance-resume-main"><small>${caption}</small><strong>${escapeHtml(headline)}</strong><span class="app-guidance-resume-arrow" aria-hidden="true">›</span></span>` +
    `${route && `<span class="app-guidance-resume-route">${escapeHtml(route)}</span>`}</button>`
  );
}
