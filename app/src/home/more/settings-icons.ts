/*
 * Turns the view name of a settings row into the markup of its icon. The view leads to a meaning,
 * the meaning to a sprite name, and ctaIcon draws the sprite inside a span that screen readers
 * skip.
 */
import { ctaIcon } from '../../runtime/page/page-utilities';

/** Names of the icons in the sprite, by their meaning in the More tab. */
const SETTINGS_ICONS = {
  airport: 'signboard',
  map: 'map',
  scene: 'scene',
  appearance: 'appearance',
  tracking: 'waypoint',
  reminders: 'bell',
  favorites: 'star',
  privacy: 'shield',
  info: 'info',
};
type SettingsIcon = keyof typeof SETTINGS_ICONS;

const ICON_OF_ROW: Record<string, SettingsIcon> = {
  'airport-maps': 'map',
  scene: 'scene',
  appearance: 'appearance',
  sources: 'info',
  tracking: 'tracking',
  reminders: 'reminders',
  'notification-settings': 'reminders',
  favorites: 'favorites',
};

export const settingsIcon = (name: SettingsIcon): string =>
  `<span class="app-settings-icon" aria-hidden="true">${ctaIcon(SETTINGS_ICONS[name])}</span>`;

/**
 * A missing or unlisted view falls back to the map icon: 'sources' gives 'info', while '' gives
 * 'map'.
 */
export const rowIcon = (view = ''): string => settingsIcon(ICON_OF_ROW[view] ?? 'map');
