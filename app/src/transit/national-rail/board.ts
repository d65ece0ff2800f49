import { isPageVisible } from '../../runtime/page/page-visibility';
import { pageClock } from '../../runtime/requests/page-clock';
import { getSoundSettings } from '../../runtime/settings/sound-settings-store';
import type { SceneFeature } from '../../scene/contracts/scene-data';
import { createDepartureBoardView } from './board-view';
import type { NationalRailModel } from './layer';
import { chime, createDepartureAudio, hasChimed } from './services/chime';
import { fetchNationalRailDepartures, hasJustLeft, type NationalRailDepartures, POLL_MS } from './services/departures';
import { trainLabelsOf } from './train-labels';

export type NationalRailBoard = { tick(frameMs: number, dt?: number): void; close(): void };

const EXPIRED = '班次資料已過期';
const SOURCES = { THSR: 'TDX 當日時刻表', TRA: 'TDX 車站即時看板' };

/** Shows the departures of one station on its card. */
export function openNationalRailBoard(
  container: HTMLElement,
  airport: string,
  { id, rail_system }: Pick<SceneFeature, 'id' | 'rail_system'>,
  layer: NationalRailModel,
): NationalRailBoard {
  const system = rail_system === 'THSR' ? 'THSR' : 'TRA';
  const render = createDepartureBoardView(container, system);
  render([], '載入班次中');
  const life = new AbortController();
  const needsChime = system === 'THSR' && !trainLabelsOf(layer)?.sceneAudio;
  const audio = needsChime ? createDepartureAudio(getSoundSettings(), life.signal) : undefined;
  audio?.prepare();
  let shown: NationalRailDepartures | undefined;
  let isLoading = false;
  let loadAt = 0;

  function statusOf(payload: NationalRailDepartures | undefined): string {
    if (!payload) return '暫時無法取得班次';
    if (payload.status !== 'available') return payload.status === 'stale' ? EXPIRED : '目前無班次資料';
    return SOURCES[system] + (payload.departures.length ? '' : ' · 暫無接下來的班次');
  }

  async function load(): Promise<void> {
    isLoading = true;
    const answer = trainLabelsOf(layer)?.read(id) ?? fetchNationalRailDepartures(airport, id, life.signal);
    shown = await answer.catch((cause) => void (life.signal.aborted || console.warn('No departures', cause)));
    isLoading = false;
    if (!life.signal.aborted) render(shown?.departures ?? [], statusOf(shown));
  }

  function tick(frameMs: number): void {
    if (life.signal.aborted || !isPageVisible()) return;
    if (!isLoading && frameMs >= loadAt) {
      loadAt = frameMs + POLL_MS;
      void load();
    }
    const now = pageClock.nowS();
    if (shown && now > shown.expiresAt) {
      shown = undefined;
      render([], EXPIRED);
    }
    if (!audio) return;
    const leaving = shown?.departures.find((row) => hasJustLeft(row, now) && !hasChimed(id, row, now));
    if (leaving) chime(audio, id, leaving, now);
  }

  /** Clears the board, because nothing updates it any more. Selecting the station again opens a new one. */
  function close(): void {
    life.abort();
    container.replaceChildren();
  }

  return { tick, close };
}
