import { isPageVisible } from '../../runtime/page/page-visibility';
import { pageClock } from '../../runtime/requests/page-clock';
import { getSoundSettings } from '../../runtime/settings/sound-settings-store';
import type { SceneFeature } from '../../scene/contracts/scene-data';
import { createDepartureBoardView } from './board-view';
import type { NationalRailModel } from './layer';
import { chime, createDepartureAudio, hasChimed } from './services/chime';
import {
  fetchNationalRailDepartures,
  hasJustDeparted,
  type NationalRailDepartures,
  POLL_MS,
} from './services/departures';
import { trainLabelsOf } from './train-labels';

export type NationalRailBoard = { tick(frameTimeMs: number, dt?: number): void; close(): void };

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
  const lifetime = new AbortController();
  const needsChime = system === 'THSR' && !trainLabelsOf(layer)?.sceneAudio;
  const audio = needsChime ? createDepartureAudio(getSoundSettings(), lifetime.signal) : undefined;
  audio?.prepare();
  let shownDepartures: NationalRailDepartures | undefined;
  let isLoading = false;
  let nextLoadAt = 0;

  function statusText(payload: NationalRailDepartures | undefined): string {
    if (!payload) return '暫時無法取得班次';
    if (payload.status !== 'available') return payload.status === 'stale' ? EXPIRED : '目前無班次資料';
    return SOURCES[system] + (payload.departures.length ? '' : ' · 暫無接下來的班次');
  }

  async function readDepartures(): Promise<NationalRailDepartures | undefined> {
    // The labels of the 3D trains already load departures. The board shows the same ones, so that both agree.
    const readSharedDepartures = trainLabelsOf(layer)?.read;
    try {
      if (readSharedDepartures) return await readSharedDepartures(id);
      return await fetchNationalRailDepartures(airport, id, lifetime.signal);
    } catch (cause) {
      if (!lifetime.signal.aborted) console.warn('No departures', cause);
      return undefined;
    }
  }

  async function load(): Promise<void> {
    isLoading = true;
    shownDepartures = await readDepartures();
    isLoading = false;
    if (!lifetime.signal.aborted) render(shownDepartures?.departures ?? [], statusText(shownDepartures));
  }

  function tick(frameTimeMs: number): void {
    if (lifetime.signal.aborted || !isPageVisible()) return;
    if (!isLoading && frameTimeMs >= nextLoadAt) {
      nextLoadAt = frameTimeMs + POLL_MS;
      void load();
    }
    const now = pageClock.nowS();
    if (shownDepartures && now > shownDepartures.expiresAt) {
      shownDepartures = undefined;
      render([], EXPIRED);
    }
    if (!audio) return;
    const departing = shownDepartures?.departures.find((row) => hasJustDeparted(row, now) && !hasChimed(id, row, now));
    if (departing) chime(audio, id, departing, now);
  }

  /** Clears the board, because nothing updates it any more. Selecting the station again opens a new one. */
  function close(): void {
    lifetime.abort();
    container.replaceChildren();
  }

  return { tick, close };
}
