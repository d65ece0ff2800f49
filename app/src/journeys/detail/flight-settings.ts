import { escapeHtml } from '../../core/text';
import { ctaIcon } from '../../runtime/page/page-utilities';
import { journeyButton } from '../journey-markup';
import type { JourneyRole, JourneySetting, JourneyTrack } from '../journey-state';

export const ROLE_LABELS: Record<JourneyRole, string> = { self: '自己搭乘', pickup: '接送親友' };

const LEAD_TIMES_MIN = [0, 30, 60, 120, 180];

export function leadTimeLabel(minutes: number): string {
  if (!minutes) return '不提醒';
  return minutes < 60 ? `${minutes} 分鐘前` : `${minutes / 60} 小時前`;
}

type Choices = { title: string; choices: readonly (readonly [value: string, label: string])[]; note: string };

const SETTINGS: Record<JourneySetting, Choices> = {
  role: { title: '追蹤用途', choices: Object.entries(ROLE_LABELS), note: '選擇此航班的行程用途。' },
  lead: {
    title: '表定時間前提醒',
    choices: LEAD_TIMES_MIN.map((minutes) => [String(minutes), leadTimeLabel(minutes)]),
    note: '依表定時間提醒，航班改時則依預計時間；已過的提醒不補發，系統省電設定可能延後通知。',
  },
};

/** Returns the choices for a trip's purpose, or for its reminder. */
export function flightSettingsMarkup(setting: JourneySetting, trip: JourneyTrack, isSaving: boolean): string {
  const { title, choices, note } = SETTINGS[setting];
  const current = String(trip[setting]);
  const options = choices.map(([value, label]) => {
    const isCurrent = value === current;
    return `<label class="app-dropdown-option app-journey-radio${isCurrent ? ' is-selected' : ''}"><span>${escapeHtml(label)}</span><input type="radio" name="journey-${setting}" value="${value}"${isCurrent ? ' checked' : ''}></label>`;
  });
  const close = journeyButton('close-setting', ctaIcon('close'), 'class="app-dropdown-dismiss" aria-label="關閉設定"');
  return [
    `<header class="app-dropdown-heading"><h2 id="journey-detail-title">${title}</h2>${close}</header>`,
    `<div class="app-dropdown-options"><fieldset${isSaving ? ' disabled' : ''}><legend class="app-skeleton-sr">${title}</legend>${options.join('')}</fieldset><p class="app-setting-note">${note}</p></div>`,
  ].join('');
}
