// @vitest-environment happy-dom
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { passTime } from '../playback.fixture';
import { atcSectionMarkup } from './markup';
import { createATCLivePlayer, type LivePlayerOptions } from './player';
import { createATCPreparationSession, waitForATCPreparation } from './preparation';
import { bindATCPreparationSwitch, createATCPreparationSettings } from './preparation-setting';
import { prepareATCEntry } from './prepared-player';
import { loadYouTubeAPI, type PlayerEvents } from './service';

// Hoisted code runs before the imports, so modules that read this variable while they load already
// see it.
vi.hoisted(() => {
  vi.stubEnv('VITE_ATC_VIDEO_RCTP', 'test-stream');
});

const TOWER = { airport: 'RCTP', feature: { id: 'TOWER' } } as const;
/**
 * Reads the first status line in the page. The dock has a second one, which the dock test looks up
 * by the dock's id.
 */
const status = () => document.querySelector('[data-atc-status]')!.textContent;

/**
 * Stands in for the YouTube API. It notes the commands sent to the player in `calls`, and lets a
 * test send the player's events by hand.
 */
function createFakeService() {
  const calls: string[] = [];
  const service = { calls, events: undefined as unknown as PlayerEvents, ready, emitState, loadAPI };
  // A command's first argument is added to its name, so seekTo(499, true) is noted as "seekTo499".
  const noted = ['seekTo', 'mute', 'unMute', 'playVideo', 'pauseVideo', 'destroy'].map((name) => [
    name,
    (seconds = '') => calls.push(name + seconds),
  ]);
  const player = { getDuration: () => 500, isMuted: () => false, ...Object.fromEntries(noted) };
  // Called with `new`, but because it returns an object, the caller gets the shared fake player.
  // It also captures the event handlers, which do not exist before this call.
  function Player(_frame: unknown, { events }: { events: PlayerEvents }) {
    service.events = events;
    return player;
  }
  async function loadAPI() {
    return { Player } as never;
  }
  async function ready(): Promise<void> {
    // Gives the pending load time to construct the player. Without this wait, `events` would still
    // be undefined.
    await passTime();
    service.events.onReady({ target: player });
    await passTime();
  }
  // Takes the state codes of the YouTube API: 0 is ended, 1 is playing, 2 is paused.
  function emitState(data: number): void {
    service.events.onStateChange({ data });
  }
  return service;
}

/**
 * Opens a player that counts as in view, with the camera following the tower. Tests change
 * `view.following` and then call refresh(), and `options` can override any of the defaults.
 */
function open(options: Partial<LivePlayerOptions>) {
  const view = { following: true };
  const watched = {
    measureVisibility: () => true,
    observeVisibility: () => () => {},
    isFollowing: () => view.following,
  };
  return { view, player: createATCLivePlayer({ ...TOWER, audioOnly: true, ...watched, ...options })! };
}

beforeEach(() => {
  vi.useFakeTimers();
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  vi.spyOn(console, 'error').mockImplementation(() => {}); // happy-dom logs each iframe that it does not load
  localStorage.clear();
  document.body.innerHTML = `<div id="detail">${atcSectionMarkup('RCTP', TOWER.feature)}</div><dialog></dialog>`;
});
// This plain event has no `persisted`, so the player disposes itself, which removes its listeners
// before the next test.
afterEach(() => window.dispatchEvent(new Event('pagehide')));

test('only a tower with a live stream gets a section in its card, a player and a preparation', () => {
  expect([atcSectionMarkup('RCSS', TOWER.feature), atcSectionMarkup('RCTP', { id: 'T1' })]).toEqual(['', '']);
  expect([open({ airport: 'RCMQ' }).player, createATCPreparationSession({ airport: 'RCMQ' })]).toEqual([null, null]);
});

test('the stream starts at the live edge, pauses for a dialog, and does not restart after its end', async () => {
  const service = createFakeService();
  const { player, view } = open({ loadAPI: service.loadAPI });
  await service.ready();
  service.emitState(1);
  // The fake duration is 500 seconds, and the player starts one second before the end.
  expect([status(), service.calls]).toEqual(['ATC 播放中', ['seekTo499', 'unMute', 'playVideo']]);

  const dialog = document.querySelector('dialog')!;
  // The first round opens the dialog and the second closes it. The pause event in the first round
  // comes from the player's own pause, so it must not count as the user's; otherwise the stream
  // would not start again.
  for (const state of ['hidden', 'starting']) {
    dialog.toggleAttribute('open');
    player.refresh();
    expect(player.state).toBe(state);
    service.emitState(state === 'hidden' ? 2 : 1);
  }
  service.emitState(0);
  // The first round stops following, which hides the player. The second follows again, but the
  // ended stream shows an error instead of starting.
  for (const text of ['ATC 未播放', 'ATC 無法播放']) {
    view.following = !view.following;
    player.refresh();
    expect(status()).toBe(text);
  }
  player.activate();
  // No playing event arrives within the 10 seconds allowed for a start, so the start counts as
  // blocked.
  await passTime(10_000);
  expect(status()).toBe('ATC 播放受阻');
  // Events made by scripts are not trusted, and the player ignores them as gestures, so the flag
  // is set by hand.
  document.dispatchEvent(Object.defineProperty(new Event('pointerup'), 'isTrusted', { value: true }));
  expect(player.state).toBe('starting');
});

test('a player that is not ready in time fails; when the card closes, the same iframe plays in the dock', async () => {
  const service = createFakeService();
  const onStopFollow = vi.fn();
  const { player } = open({ loadAPI: service.loadAPI, audioOnly: false, zeroWhenFolded: false, onStopFollow });
  // Just past the 15 seconds allowed for getting ready. The timeout only changes the state and
  // keeps the iframe, so the late ready event below still starts the stream.
  await passTime(15_001);
  expect(status()).toBe('ATC 無法播放');
  await service.ready();
  service.emitState(1);
  document.getElementById('detail')!.hidden = true;
  player.refresh();
  expect(document.querySelector('#atc-follow-player [data-atc-status]')!.textContent).toBe('ATC 播放中');
  // The iframe stays in the same parent while its surface is laid over the dock. Moving an iframe
  // within a page would make it load again.
  expect(document.querySelector('iframe')!.parentElement!.id).toBe('atc-live-player');
  document.querySelector<HTMLElement>('[data-atc-stop]')!.click();
  expect(onStopFollow).toHaveBeenCalledOnce();
});

test('selecting the tower again loads a player that could not be loaded before', async () => {
  const service = createFakeService();
  const loadAPI = vi.fn(service.loadAPI).mockRejectedValueOnce(new Error('no network'));
  const { player } = open({ loadAPI });
  await passTime();
  // A refresh does not repeat the failed load, because the iframe is still there. Only activate()
  // removes it and tries again.
  player.refresh();
  expect([status(), loadAPI.mock.calls.length]).toEqual(['ATC 無法播放', 1]);
  player.activate();
  await service.ready();
  service.emitState(1);
  expect([status(), document.querySelectorAll('iframe').length]).toEqual(['ATC 播放中', 1]);
});

test('a prepared player waits muted on an inert page, plays for the card, and is removed by its switch', async () => {
  document.body.insertAdjacentHTML(
    'beforeend',
    '<button id="atc-preparation"></button><p id="atc-preparation-status" inert></p>',
  );
  const [control, line] = ['atc-preparation', 'atc-preparation-status'].map((id) => document.getElementById(id)!);
  const service = createFakeService();
  const settings = createATCPreparationSettings({ events: new EventTarget() });
  bindATCPreparationSwitch({ settings });
  const prepare = () => prepareATCEntry({ airport: 'RCTP', loadAPI: service.loadAPI });
  const session = createATCPreparationSession({ airport: 'RCTP', settings, prepare })!;
  const waiting = waitForATCPreparation(session.prepared!);
  expect(control.inert).toBe(true);
  await service.ready();
  expect([await waiting, control.inert, line.inert, settings.state.phase]).toEqual([true, false, true, 'ready']);

  // The prepared player must stay silent until a card takes it over.
  service.emitState(1); // nothing has started it, so it is paused again
  expect(service.calls).toEqual(['mute', 'pauseVideo', 'pauseVideo']);
  const { player } = open({ prepared: session.prepared });
  service.emitState(1);
  expect(status()).toBe('ATC 播放中');
  player.dispose();
  // Disposing of the card's player pauses the prepared one but does not destroy it, so the next
  // selection can use it again.
  expect([service.calls.at(-1), session.prepared!.isReady]).toEqual(['pauseVideo', true]);

  // The switch starts on, so three clicks turn it off, on and off again. No iframe may be left
  // over from the round in between.
  for (let click = 0; click < 3; click++) control.click();
  await passTime();
  expect([line.textContent, document.querySelector('iframe')]).toEqual(['已關閉 ATC。開啟後會重新準備播放器。', null]);
  control.click();
  // No ready event is sent for this new preparation, so it runs out of time and ends as failed.
  await passTime(18_000);
  expect(line.textContent).toBe('準備失敗，請先關閉再開啟。');
});

test("two loads share the service's script, and a failed load removes it", async () => {
  const scripts = new Set<object>();
  const page = {
    head: { append: (script: object) => scripts.add(script) },
    // Each call makes a new object, so a second script would raise the size of the set to 2.
    createElement: () => ({
      remove() {
        scripts.delete(this);
      },
    }),
  };
  const globals: { YT?: object; onYouTubeIframeAPIReady?(): void } = {};
  const load = () => loadYouTubeAPI({ window: globals, document: page as never });
  // The expectation is attached before time passes, so that the rejection already has a handler
  // when the timeout strikes.
  const failed = expect(Promise.all([load(), load()])).rejects.toThrow('YouTube timed out');
  expect(scripts.size).toBe(1);
  await passTime(15_000);
  await failed;
  expect(scripts.size).toBe(0);

  // The earlier failure must not stick: a new load succeeds once the API's global object is there
  // and its callback has been called.
  const second = load();
  globals.YT = { Player: class {} };
  globals.onYouTubeIframeAPIReady!();
  expect(await second).toBe(globals.YT);
});
