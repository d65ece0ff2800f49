/*
 * Builds the HTML for a list of route alternatives: a heading with its buttons, and a button that
 * sums up one route. It returns strings and attaches no listeners; a click is identified by
 * `data-rail-action`, and for a card also by `data-index`. Text from callers is escaped here,
 * while the JSON copy of a card goes through `jsonAttribute`.
 */
import { escapeHtml } from '../../core/text';
import { iconMarkup, jsonAttribute, rideLines, transitMarkMarkup } from './identity';
import type { ServiceFields } from './responses';
import { ROUTE_INFO_DIALOG_ID } from './route-info';

export const SUMMARY_ARROW = '<span class="app-route-summary-arrow" aria-hidden="true">›</span>';
export const infoIcon = iconMarkup('M12 3a9 9 0 1 0 0 18 9 9 0 0 0 0-18ZM12 11v5.5M12 7.6v.1');

export type RouteOptionCard = {
  title: string;
  eta?: string;
  legs: readonly ServiceFields[];
  route?: string;
  meta?: string;
  action: string;
  index: number;
  selected?: boolean;
};

/** A card for one of several route alternatives. */
export function routeOptionCardMarkup(card: RouteOptionCard): string {
  const { title, eta = '', legs, route = '', meta = '', action, index, selected = false } = card;
  // Works on operators, not legs: two rides with the same bus operator and a walk between them
  // give one entry, and so no arrow.
  const operators = rideLines(legs);
  const operatorLabels = operators.map(
    (operator) => `<span>${transitMarkMarkup(operator)}${escapeHtml(operator.shortName)}</span>`,
  );
  // The JSON in `data-route-card` holds what the card displays, with `systems` in place of the
  // legs. The action and index stay outside it, in attributes of their own.
  return (
    `<button type="button" class="app-transport-map-route-option app-route-compact-card" data-route-card="${jsonAttribute({ title, eta, systems: operators, route, meta })}"` +
    ` data-rail-action="${escapeHtml(action)}" data-index="${index}" aria-pressed="${selected}">` +
    `<span class="app-route-card-heading"><strong>${escapeHtml(title)}</strong><time>${escapeHtml(eta)}</time></span>` +
    `<span class="app-route-card-systems">${operatorLabels.join(SUMMARY_ARROW)}</span>` +
    `<span class="app-route-card-service">${escapeHtml(route)}</span><small>${escapeHtml(meta)}</small></button>`
  );
}

/**
 * `aria-controls` names the default id of the route info dialog, so a dialog created with another
 * `id` would not match this button.
 */
export const routeListHeadingMarkup = (editLabel = '修改出發地'): string =>
  `<header class="app-transport-map-routes-heading"><div class="app-transport-route-title"><h3>選擇路線</h3>` +
  `<button type="button" class="app-transport-route-info" data-rail-action="route-info" aria-label="路線與資料說明" aria-haspopup="dialog" aria-controls="${ROUTE_INFO_DIALOG_ID}">${infoIcon}</button></div>` +
  `<button type="button" data-rail-action="edit-stations">${escapeHtml(editLabel)}</button></header>`;
