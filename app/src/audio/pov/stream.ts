import type { SoundState } from '../../runtime/settings/sound-settings-store';

const STREAM_PATH = '/api/pov/live.m3u8';
const TITLE_SUFFIX = ' · 聲音直播';
/** Delay before the stream restarts with new settings, so that several quick changes cause only one restart. */
export const RESTART_DELAY_MS = 500;

export type StreamChoice = Pick<SoundState, 'boarding' | 'metro' | 'ambience'> & {
  airport: string;
  listeningPlace: string;
  musicLevel: number;
};

/** Returns the URL path of a live stream. The server mixes one for each listening place and choice of sounds. */
export function streamPath({ airport, listeningPlace, musicLevel, boarding, metro, ambience }: StreamChoice): string {
  const flag = (isOn: boolean) => (isOn ? '1' : '0');
  const parts = { boarding: flag(boarding), metro: flag(metro), ambience: flag(ambience) };
  return `${STREAM_PATH}?${new URLSearchParams({ airport, scope: listeningPlace, level: String(musicLevel), ...parts })}`;
}

/** Returns the stream's title for the system's media controls. */
export function streamTitle(listeningPlace: string, names: { airport: string; stationPrefix: string }): string {
  if (listeningPlace === 'airport') return names.airport + TITLE_SUFFIX;
  const placeName = listeningPlace
    .replace(/^metro:/, names.stationPrefix)
    .replace(/^apm:/, '航廈電車 ')
    .replace(':train', '');
  return placeName + TITLE_SUFFIX;
}

export type StreamStatus = { text: string; canRetry: boolean; isPaused: boolean };

/** Updates the status line and the retry button, if the page has them. */
export function showStreamStatus(page: Document, { text, canRetry, isPaused }: StreamStatus): void {
  const statusLine = page.getElementById('pov-live-status');
  const retry = findRetryButton(page);
  if (statusLine) statusLine.textContent = text;
  if (!retry) return;
  retry.hidden = !canRetry;
  retry.textContent = isPaused ? '繼續收聽 POV' : '開始收聽 POV';
}

export const findRetryButton = (page: Document): HTMLElement | null => page.getElementById('pov-live-retry');
