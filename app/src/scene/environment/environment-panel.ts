import { taipeiDateFormat, taipeiTimeFormat } from '../../core/taipei-time';
import type { SolarPosition } from './solar-position';
import { type WeatherObservation, windText } from './weather';
import { renderWeatherIcon } from './weather-icon';

export type LightPreview = 'day' | 'night';

/** What the panel shows about the sun. */
export type SunView = {
  now: Date;
  sun: SolarPosition;
  preview: LightPreview | null;
  /** Whether it is night by the real sun, even during a preview. */
  isNightNow: boolean;
};
export type WeatherView = {
  weather: WeatherObservation;
  /** Whether the sun is below the horizon. */
  isSunDown: boolean;
  /** Whether the user simulates a clear sky. */
  isClearSkySimulated: boolean;
};

const COMPASS = ['北', '東北', '東', '東南', '南', '西南', '西', '西北'];
const PREVIEW_TEXTS = {
  day: { phase: '白天場景預覽（非目前日照）', half: '日間' },
  night: { phase: '夜間照明預覽（非目前日照）', half: '夜間' },
} satisfies Record<LightPreview, object>;
const REPORT_STATUS_TEXTS = {
  live: (airport) => `${airport} 機場觀測 · 每 5 分鐘檢查新報告`,
  stale: () => '觀測已超過 90 分鐘，暫顯示上次資料',
  unavailable: () => '氣象服務暫時無法提供資料；日夜仍依當地時間計算',
} satisfies Record<WeatherObservation['status'], (airport: string) => string>;

/** Writes the sun's position and the weather into the page. Skips elements that the page does not have. */
export function createEnvironmentReadout(page: Document, airport: string) {
  const find = (id: string) => page.getElementById(id);

  function setElementText(id: string, text: string): void {
    const element = find(id);
    if (element && element.textContent !== text) element.textContent = text;
  }

  return {
    showSun({ now, sun, preview, isNightNow }: SunView): void {
      setElementText('environment-phase', preview ? PREVIEW_TEXTS[preview].phase : sunPhase(sun));
      setElementText('solar-altitude', `${sun.altitude.toFixed(1)}°`);
      setElementText('solar-azimuth', `${COMPASS[Math.round(sun.azimuth / 45) % 8]} ${Math.round(sun.azimuth)}°`);
      setElementText('environment-local-time', `${localTime(now)} · UTC+8`);

      const previewLabel = isNightNow ? '預覽日間場景' : '預覽夜間照明';
      setElementText('night-preview', preview ? '結束預覽 · 恢復當地日照' : previewLabel);
      find('night-preview')?.setAttribute('aria-pressed', String(preview !== null));
      const status = find('lighting-preview-status');
      if (preview)
        setElementText(
          find('lighting-preview-label') ? 'lighting-preview-label' : 'lighting-preview-status',
          `${PREVIEW_TEXTS[preview].half}照明模擬`,
        );
      if (status) status.hidden = !preview;
    },

    showWeather({ weather, isSunDown, isClearSkySimulated }: WeatherView): void {
      const { status, temperature, visibility_m: visibility, observed_at: observedAt } = weather;
      const available = status !== 'unavailable';
      const delayed = weather.connection_status === 'delayed';
      renderWeatherIcon(find('weather-summary'), weather, {
        night: isSunDown,
        prefix: available && (status === 'stale' || delayed) ? '上次：' : '',
        suffix: available && temperature !== null ? ` ${Math.round(temperature)}°C` : '',
      });
      renderWeatherIcon(find('weather-description'), weather, { night: isSunDown, unavailable: '無可用觀測' });
      setElementText('weather-temperature', available && temperature !== null ? `${temperature}°C` : '—');
      setElementText('weather-wind', windText(weather));
      const atLeast = weather.visibility_at_least ? '≥ ' : '';
      setElementText(
        'weather-visibility',
        available && visibility !== null ? `${atLeast}${(visibility / 1000).toFixed(1)} km` : '—',
      );
      setElementText('weather-observed', observedAt ? localTime(new Date(observedAt)) : '尚無資料');
      const statusTexts = [REPORT_STATUS_TEXTS[status](airport)];
      if (delayed) statusTexts.push('更新失敗，保留上次報告並依觀測時間判定有效性');
      if (isClearSkySimulated) statusTexts.push('晴天模擬中，僅改變場景雲霧與雨勢');
      setElementText('weather-quality', statusTexts.join(' · '));
      setElementText('weather-metar', weather.raw_metar || '尚未取得 METAR');
    },
  };
}

function sunPhase({ altitude, azimuth }: SolarPosition): string {
  if (altitude < -6) return '夜間';
  if (altitude < 0) return '暮光';
  if (altitude < 18) return azimuth > 180 ? '夕照' : '晨間日照';
  return '白天';
}

/** Date and time in Taipei, such as "03/09 07:05". */
function localTime(instant: Date): string {
  const [, month, day] = taipeiDateFormat.format(instant).split('-');
  return `${month}/${day} ${taipeiTimeFormat.format(instant)}`;
}
