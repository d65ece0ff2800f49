// @vitest-environment happy-dom
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import { createFakeAudio, createFakePlugin, freshSettings, passTime, setHidden, textOf } from '../playback.fixture';
import { createNativePovBinding } from './binding';
import { createPovCaptionPoller } from './captions';
import { createPovLiveAudio } from './live-audio';
import { isPovLivePlaying, previewPausePov, releasePovScope, setPovScope } from './state';

const selection = {};
const caption = (id: string, start = 100, end = 120) => ({ id, start, end, spec: {} });
const retry = () => document.getElementById('pov-live-retry')!.click();

beforeEach(() => {
  vi.useFakeTimers();
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  document.body.innerHTML = '<p id="pov-live-status"></p><button id="pov-live-retry"></button>';
  setHidden(false);
});
afterEach(() => {
  // A plain event has no `persisted`, so both kinds of stream dispose themselves. Otherwise their
  // listeners on the shared window would react to the events of the next test.
  window.dispatchEvent(new Event('pagehide'));
  releasePovScope(selection);
  globalThis.airportAppRuntime = undefined;
});

describe('in the app', () => {
  // Opens a stream that is already playing. The status answer alone starts it, so `play` has been
  // called once before a test does anything.
  async function open() {
    const { plugin, emitPlayback } = createFakePlugin();
    globalThis.airportAppRuntime = {
      // The slash at the end is deliberate: the binding removes it, and the URL expected below has
      // only one slash before "api".
      fetch: async () => Response.json({ enabled: true }),
      bindNativePOV: createNativePovBinding({ apiBaseUrl: 'https://api.test/' }, plugin as never),
    } as never;
    const live = createPovLiveAudio({ airport: 'RCTP', settings: freshSettings() });
    await live.ready;
    expect(isPovLivePlaying()).toBe(false);
    emitPlayback({ state: 'playing' });
    expect(isPovLivePlaying()).toBe(true);
    return { live, plugin, emitPlayback };
  }

  test('a failed status request is repeated when the page becomes visible again', async () => {
    const { plugin } = createFakePlugin();
    // The 503 makes readStatus() throw, which leaves the stream unavailable but keeps the retry
    // listeners. The second answer is for the retry.
    const answers = [new Response('', { status: 503 }), Response.json({ enabled: true })];
    const bindNativePOV = createNativePovBinding({ apiBaseUrl: 'https://api.test/' }, plugin as never);
    globalThis.airportAppRuntime = { fetch: async () => answers.shift(), bindNativePOV } as never;
    const live = createPovLiveAudio({ airport: 'RCTP', settings: freshSettings() });
    await live.ready;
    expect(live.state).toBe('unavailable');
    setHidden(true);
    setHidden(false);
    await passTime();
    expect(plugin.play).toHaveBeenCalledOnce();
  });

  // Each change clears the timer of the one before. The pause of 300 ms must therefore stay
  // shorter than RESTART_DELAY_MS, or A12 would be started too and `play` would be called three
  // times instead of twice.
  test('quick changes of the scope restart the stream once, and events of the old one are ignored', async () => {
    const { live, plugin, emitPlayback } = await open();
    const [{ url }] = plugin.play.mock.lastCall!;
    setPovScope('metro:A12', selection);
    await passTime(300);
    setPovScope('metro:A13', selection);
    await passTime(1000);
    expect(plugin.play).toHaveBeenCalledTimes(2);
    expect(plugin.play.mock.lastCall![0]).toMatchObject({
      title: '車站 A13 · 聲音直播',
      url: 'https://api.test/api/pov/live.m3u8?airport=RCTP&scope=metro%3AA13&level=0&boarding=1&metro=1&ambience=0',
    });
    // This event carries the URL of the first start, which is no longer the current one, so the
    // state does not become "playing".
    emitPlayback({ state: 'playing', url });
    expect(live.state).toBe('starting');
  });

  // The start is attempt 1 and the pause for the preview is attempt 2. An event with reason
  // "preview" leaves the number at 2, so resuming starts the stream a second time. Without that
  // reason, the pause counts as the user's and raises the number to 3, so resuming does nothing.
  test.each([
    ['preview', 2],
    [undefined, 1],
  ])('if a pause with reason %s occurs during a preview, the stream starts %i times', async (reason, starts) => {
    const { plugin, emitPlayback } = await open();
    const resume = previewPausePov();
    emitPlayback({ state: 'paused', reason });
    expect(isPovLivePlaying()).toBe(false);
    resume();
    resume();
    expect(plugin.play).toHaveBeenCalledTimes(starts);
  });

  test('going offline ends the stream, and only the retry button starts it again', async () => {
    const { live } = await open();
    // "false" stops the stream with an error. "true" then finds no started stream to restart. The
    // order also leaves "true" in the storage for the tests that follow.
    for (const value of ['false', 'true']) {
      localStorage.setItem('airport-app-online', value);
      window.dispatchEvent(new StorageEvent('storage', { key: 'airport-app-online' }));
    }
    await passTime(1000);
    expect([textOf('pov-live-status'), isPovLivePlaying()]).toEqual(['POV 連線中斷，已恢復場景音效', false]);
    retry();
    expect(live.state).toBe('starting');
  });
});

describe('outside the app', () => {
  async function open({ playError, isStuck }: { playError?: string; isStuck?: boolean } = {}) {
    const { audio, behaviour, advance } = createFakeAudio();
    const [attached, settings] = [[] as string[], freshSettings()];
    behaviour.playError = playError;
    const live = createPovLiveAudio({
      airport: 'RCTP',
      settings,
      makeAudio: () => audio,
      read: async () => ({ enabled: true }),
      readCaptions: async () => ({ captions: [caption('call')] }),
      loadPlayer: async () => {
        // A promise that never settles, so that only the time limit for loading the player can end
        // the start.
        if (isStuck) await new Promise(() => {});
        return (url) => {
          attached.push(url);
          audio.src = 'blob:stream';
          // 110,000 ms is second 110, which lies within the caption's 100 to 120.
          return { destroy() {}, startLoad() {}, stopLoad() {}, playingDate: new Date(110_000) };
        };
      },
    });
    await passTime();
    return { live, audio, behaviour, advance, attached, settings };
  }

  test('other sounds are silent once the stream advances, even if paused; captions follow their switch', async () => {
    const heard: unknown[] = [];
    document.addEventListener('airport:pov-caption', (event) => heard.push((event as CustomEvent).detail?.id));
    const { live, advance, settings } = await open();
    // The element plays, but its position has not moved yet, so the other sounds must still be
    // audible.
    expect([live.state, isPovLivePlaying()]).toEqual(['verifying', false]);
    // 0.3 s is more than the 0.05 s that a start has to advance.
    advance(0.3);
    await passTime();
    settings.set('boarding', false);
    expect(heard).toEqual(['call', undefined]);
    live.pause();
    // Longer than the 15 s limit of a start, to show that no timer turns the pause into an error.
    await passTime(20_000);
    expect([live.state, isPovLivePlaying(), textOf('pov-live-retry')]).toEqual(['paused', true, '繼續收聽 POV']);
    settings.set('background', false);
    expect([live.state, isPovLivePlaying()]).toEqual(['off', false]);
  });

  test('a blocked start waits for a gesture; a stream that does not advance fails after 15 s', async () => {
    const { live, behaviour } = await open({ playError: 'NotAllowedError' });
    behaviour.playError = undefined;
    // Shift is one of the ignored keys, so the stream stays blocked although playing would succeed
    // by now.
    window.dispatchEvent(new KeyboardEvent('keydown', { key: 'Shift' }));
    expect(live.state).toBe('blocked');
    window.dispatchEvent(new Event('pointerup'));
    // The limit of 15 s runs from the gesture: after 14.9 s the stream is still being verified,
    // after 15.1 s it has failed.
    await passTime(14_900);
    expect(live.state).toBe('verifying');
    await passTime(200);
    expect(textOf('pov-live-status')).toBe('直播已中斷，已恢復一般音效');
  });

  test('a stream player that does not load in time shows an error, and the retry button starts again', async () => {
    const { live } = await open({ isStuck: true });
    expect([live.state, document.getElementById('pov-live-retry')!.hidden]).toEqual(['starting', true]);
    await passTime(30_000);
    expect([live.state, document.getElementById('pov-live-retry')!.hidden]).toEqual(['error', false]);
    retry();
    expect(live.state).toBe('starting');
  });

  test('a preview ends with one new start; a pause by the system is undone only while the page is hidden', async () => {
    const { live, audio, advance, attached } = await open();
    advance(1);
    const resume = previewPausePov();
    expect(isPovLivePlaying()).toBe(false);
    resume();
    resume();
    // The first pause happens while the page is hidden and is answered by continuing at the live
    // edge. The second happens while it is visible and ends in an error.
    for (const hidden of [true, false]) {
      await passTime(5);
      advance(1);
      expect(live.state).toBe('playing');
      setHidden(hidden);
      audio.pause();
    }
    await passTime(5);
    // The two attached URLs are the first start and the one after the preview. Continuing while
    // hidden uses the loaded stream and attaches nothing.
    expect([live.state, attached.length]).toEqual(['error', 2]);
  });
});

test('reports the first valid caption of the last 24, once a generation, and clears it after 15 s', async () => {
  const heard: unknown[] = [];
  // In this order: an id of 65 characters, a duration above 240 s, a valid caption that ends
  // exactly at the played second 110, and a missing spec.
  const broken = [
    caption('x'.repeat(65)),
    caption('long', 0, 240.5),
    caption('over', 90, 110),
    { ...caption('bare'), spec: null },
  ];
  // These are 25 entries, so the limit of 24 drops "too old", which would otherwise be found
  // first.
  const captions = [caption('too old'), ...broken, ...Array(19).fill(caption('first')), caption('second')];
  const feeds = [1, 1, 2].map((generation) => ({ generation, captions }));
  const poller = createPovCaptionPoller({
    getDate: () => 110,
    getUrl: () => '',
    onCaption: (one) => heard.push(one?.id),
    read: async () => feeds.shift() ?? Promise.reject(new Error('offline')),
  });
  poller.setActive(true);
  // Has no effect while the poller is active. A second session would use up one of the three
  // answers.
  poller.setActive(true);
  // Polls run at 0, 5 and 10 s with generations 1, 1 and 2, and fail from 15 s on. The new
  // generation clears "first" and reports it again.
  await passTime(24_000);
  expect(heard).toEqual(['first', undefined, 'first']);
  // The poll at 25 s fails too, and the last answer, from 10 s, is now 15 s old, so null is
  // reported.
  await passTime(2000);
  expect(heard).toHaveLength(4);
  poller.dispose();
});
