import { escapeHtml } from '../../core/text';
import { morphHTML } from '../../runtime/page/morph-html';
import type { WeatherObservation } from './weather';

export type WeatherIconKind = 'sun' | 'moon' | 'cloud' | 'partial' | 'rain' | 'storm' | 'snow' | 'fog' | 'unknown';

const GOLD = '#d9a431';
const CLOUD = '<path d="M7 18h10a4 4 0 0 0 .6-7.95A5.6 5.6 0 0 0 6.9 9.1 4.5 4.5 0 0 0 7 18z"/>';
/** The same cloud higher up, with room for rain or snow below. */
const HIGH_CLOUD = `<g transform="translate(0 -3)">${CLOUD}</g>`;
const LOW_CLOUD = `<g transform="translate(-1 2)">${CLOUD}</g>`;
const MOON = '<path d="M19 15.6A7.6 7.6 0 0 1 9.4 6 7.6 7.6 0 1 0 19 15.6z"/>';
const MOON_BEHIND_CLOUD = `<g transform="translate(13.6 -1.2) scale(.48)" stroke-width="3.2">${MOON}</g>${LOW_CLOUD}`;

// Outlines for a view box of 24 × 26.
const SHAPES: Record<WeatherIconKind, string> = {
  sun: '<circle cx="12" cy="13" r="4"/><path d="M12 4.5v2.2M12 19.3v2.2M3.5 13h2.2M18.3 13h2.2M6 7l1.6 1.6M16.4 17.4 18 19M18 7l-1.6 1.6M7.6 17.4 6 19"/>',
  moon: MOON,
  cloud: CLOUD,
  partial: `<g stroke="${GOLD}"><path d="M13.6 7.2a3.3 3.3 0 0 1 5.6 3.2M16.4 2.8v1.4M21 4.9l-1 1M22.8 9.4h-1.4M11.7 4.9l1 1"/></g>${LOW_CLOUD}`,
  rain: `${HIGH_CLOUD}<path d="m8.5 18-1.2 3.4M12.6 18l-1.2 3.4M16.7 18l-1.2 3.4"/>`,
  storm: `${HIGH_CLOUD}<path stroke="${GOLD}" d="m12.8 16.6-2.4 3.6h3.2l-2 3.4"/>`,
  snow: `${HIGH_CLOUD}<path d="M8.6 18v3.6M6.8 19.8h3.6M15.4 18v3.6M13.6 19.8h3.6"/>`,
  fog: `${HIGH_CLOUD}<path d="M5.5 18.4h13M7.5 21.6h9"/>`,
  unknown:
    '<circle cx="12" cy="13" r="8.5"/><path d="M9.8 10.9a2.3 2.3 0 1 1 3.3 2.1c-.8.4-1.1.9-1.1 1.7M12 17.4v.1"/>',
};

/** Returns the icon for a weather report. The first rule that applies decides. */
export function weatherIconKind(
  { status, description, rain, cloud_cover: cloud }: WeatherObservation,
  night = false,
): WeatherIconKind {
  const mentions = (...words: string[]) => words.some((word) => description.includes(word));
  if (status === 'unavailable') return 'unknown';
  if (mentions('雷')) return 'storm';
  if (mentions('雪')) return 'snow';
  if (mentions('雨') || rain > 0) return 'rain';
  if (mentions('霧', '霾')) return 'fog';
  if (mentions('未提供')) return 'unknown';
  if (mentions('陰') || (cloud ?? 0) >= 0.6) return 'cloud';
  if (mentions('多雲') || (cloud ?? 0) >= 0.3) return 'partial';
  if (mentions('晴', '良好') || cloud !== null) return night ? 'moon' : 'sun';
  return 'unknown';
}

export type WeatherIconOptions = { night?: boolean; prefix?: string; suffix?: string; unavailable?: string };

/** Writes the weather as an icon, between optional texts. Without a report it writes a text that says so. */
export function renderWeatherIcon(
  element: Element | null,
  weather: WeatherObservation,
  { night = false, prefix = '', suffix = '', unavailable = '天氣暫無資料' }: WeatherIconOptions = {},
): void {
  if (!element) return;
  if (weather.status === 'unavailable') {
    morphHTML(element, escapeHtml(prefix + unavailable + suffix));
    return;
  }
  const kind = weatherIconKind(weather, night);
  const label = escapeHtml(weather.description || '天氣狀態');
  const shape = night && kind === 'partial' ? MOON_BEHIND_CLOUD : SHAPES[kind];
  const colour = kind === 'sun' ? GOLD : 'currentColor';
  const icon = `<svg width="28" height="30" viewBox="0 0 24 26" fill="none" stroke="${colour}" stroke-width="1.6" stroke-linecap="round" stroke-linejoin="round" role="img" aria-label="${label}" data-weather-icon="${kind}"><title>${label}</title>${shape}</svg>`;
  morphHTML(element, escapeHtml(prefix) + icon + escapeHtml(suffix)); // changes nothing if the weather is the same
}
