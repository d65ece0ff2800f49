/*
 * Connects the music controller to the page. Clicks and slider moves go to the controller, which
 * passes each new state to the view's render function; the catalogue is fetched through the app's
 * runtime and checked before the controller sees it. Page visibility suspends or resumes the
 * controller, and a poll lowers the music during announcements. One abort signal and dispose() end
 * these connections when the page is left.
 */
import type { AppConfig } from '../../runtime/app-config';
import { ctaIcon } from '../../runtime/page/page-utilities';
import { togglePanel } from '../../runtime/page/panel-registry';

import { type AirportAppRuntime, currentRuntime } from '../../runtime/runtime-object';
import { parseAirportMusicCatalog } from './catalog';
import { createAirportMusicController } from './controller';
import type { AirportMusicPlugin } from './plugin';
import { createMusicView, MUSIC_NAME } from './view';
import './panel.css';
import { isPageVisible, onVisibilityChange } from '../../runtime/page/page-visibility';

const PANEL_ID = 'airport-music-panel';
const BUTTON_ID = 'airport-music-button';
/**
 * The id of a hidden audio element that marks the page as bound.
 */
const BOUND_MARKER_ID = 'app-airport-music-bound';
const ANNOUNCEMENT_AUDIO_IDS = ['boarding-audio', 'boarding-voice'];
const DUCKING_POLL_MS = 50;

export type MusicPanelOptions = {
  airport: string;
  config: Pick<AppConfig, 'apiBaseUrl'>;
  runtime?: Pick<AirportAppRuntime, 'fetch' | 'foreground'> | undefined;
  plugin?: AirportMusicPlugin;
};

/** Adds the music button and its panel to the page. A second call returns undefined. */
export function bindAirportMusicPanel({ airport, config, runtime = currentRuntime(), plugin }: MusicPanelOptions) {
  const tools = document.querySelector('.scene-tools');
  if (!tools || !runtime || document.getElementById(BOUND_MARKER_ID)) return undefined;

  // A button or panel that the page already contains is used instead of a new one.
  const button = document.getElementById(BUTTON_ID) ?? addButton(tools);
  button.setAttribute('aria-controls', PANEL_ID);
  const panel = document.getElementById(PANEL_ID) ?? addPanel();
  panel.setAttribute('aria-label', MUSIC_NAME);
  const { controls, render } = createMusicView(panel, button);
  document.body.append(
    Object.assign(document.createElement('audio'), { id: BOUND_MARKER_ID, hidden: true, muted: true }),
  );

  const controller = createAirportMusicController({
    airport,
    plugin,
    canStart: isPageVisible,
    onState: render,
    async fetchCatalog(code, { signal }) {
      const path = `/api/airport-music?airport=${encodeURIComponent(code)}`;
      // The signal lets the controller cancel the request on a pause, a timeout or a hidden page.
      const response = await runtime.fetch(path, { signal, cache: 'no-store', credentials: 'omit' });
      if (!response.ok) throw new Error('機場歌單暫時無法讀取，請稍後重試');
      return parseAirportMusicCatalog(await response.json(), code, config.apiBaseUrl);
    },
  });

  const listeners = new AbortController();
  const { signal } = listeners;

  function closePanel(): void {
    panel.hidden = true;
    button.setAttribute('aria-expanded', 'false');
  }
  // The click may land on an icon inside a button, hence closest(). Another tool's button closes
  // this panel; the music button is left to its own handler.
  function onToolClick({ target }: Event): void {
    const clickedButton = (target as Element).closest('button');
    if (clickedButton && clickedButton !== button) closePanel();
  }
  // Sets hidden and aria-expanded together, so both agree from the start.
  closePanel();
  button.onclick = () => button.setAttribute('aria-expanded', String(togglePanel(PANEL_ID)));
  controls.close.onclick = closePanel;
  // Capturing runs this before the clicked button's own handler, even if that one stops the event.
  tools.addEventListener('click', onToolClick, { capture: true, signal });

  // Checks at the time of the event, not when the handler is made.
  const ifPageIsVisible = (act: () => unknown) => () => {
    if (isPageVisible()) act();
  };
  controls.play.onclick = ifPageIsVisible(controller.toggle);
  controls.mute.onclick = ifPageIsVisible(() => controller.setMuted(!controller.state().muted));
  controls.previous.onclick = ifPageIsVisible(controller.previous);
  controls.next.onclick = ifPageIsVisible(controller.next);
  // The slider runs from 0 to 100 and the controller from 0 to 1, so 80 becomes 0.8.
  controls.volume.oninput = ifPageIsVisible(() => controller.setVolume(Number(controls.volume.value) / 100));

  onVisibilityChange((seen) => (seen ? void controller.resume() : controller.suspend()), signal);
  // Polls the announcement elements. The controller ignores an unchanged value, so the player is
  // called only when an announcement starts or ends.
  const updateDucking = ifPageIsVisible(() => controller.tick(ANNOUNCEMENT_AUDIO_IDS.some(isAudible)));
  const poll = setInterval(updateDucking, DUCKING_POLL_MS);

  // The abort also removes the pagehide listener, so leaving the page after a manual dispose does
  // not run this again.
  function dispose(): void {
    listeners.abort();
    clearInterval(poll);
    controller.dispose();
  }
  // Dispose even if the page goes into the browser's back/forward cache, because it reloads when the user returns.
  window.addEventListener('pagehide', dispose, { signal });
  return { controller, dispose };
}

function addButton(tools: Element): HTMLElement {
  const button = Object.assign(document.createElement('button'), { type: 'button', id: BUTTON_ID, title: MUSIC_NAME });
  button.setAttribute('aria-label', MUSIC_NAME);
  button.innerHTML = ctaIcon('music');
  // Without a settings button the query gives null, and insertBefore then appends at the end.
  tools.insertBefore(button, tools.querySelector(':scope > #open-settings'));
  return button;
}

const addPanel = (): HTMLElement =>
  document.body.appendChild(
    Object.assign(document.createElement('section'), { id: PANEL_ID, className: 'airport-music-panel glass' }),
  );

/**
 * A missing element, or one that is paused, ended, muted or at volume 0, must not lower the music.
 */
function isAudible(id: string): boolean {
  const sound = document.getElementById(id) as HTMLAudioElement | null;
  return sound !== null && !sound.paused && !sound.ended && !sound.muted && sound.volume > 0;
}
