// @vitest-environment happy-dom
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { setPovLivePlaying } from '../../audio/pov/state';
import type { AirportAppRuntime } from '../../runtime/runtime-object';
import { getSoundSettings } from '../../runtime/settings/sound-settings-store';
import { renderBoardingAnnouncement } from '../../scene/page/operations-bar-markup';
import { createBoardingAnnouncer } from './announcement-player';
import type { BoardingNotice } from './notices';

/**
 * The keys are derived from the code, so notices with different codes count as different flights.
 * Fields in `more` win over the defaults.
 */
const notice = (code: string, more: Partial<BoardingNotice> = {}): BoardingNotice => ({
  airport: 'RCTP',
  key: `${code}-key`,
  announcement_key: `${code}-key`,
  aliases: [code],
  airlines: [],
  models: [],
  state: '',
  official: false,
  seconds: 900,
  stage: 'thirty',
  code,
  airline: '長榮航空',
  airline_en: 'EVA Air',
  other_name: '東京',
  destination_en: 'Tokyo',
  gate: 'B9',
  ...more,
});
const BR = notice('BR198');
const CI = notice('CI100');

const element = (id: string) => document.getElementById(id)!;
/**
 * The elements are looked up at each use, because `beforeEach` builds a new page for every test.
 */
const chime = () => element('boarding-audio') as HTMLAudioElement;
const voice = () => element('boarding-voice') as HTMLAudioElement;
const status = () => element('audio-status').textContent;
const title = () => element('announcement-title').textContent;
/**
 * Long enough for pending promises and for the zero delay before the next call, but far too short
 * for the 6 s after which the panel hides.
 */
const settle = () => vi.advanceTimersByTimeAsync(10);

let speech: () => Promise<Response>;
/**
 * Gets the body of each announcement request. A call is claimed before its request is sent, so a
 * call that was played before never shows up here.
 */
const asked = vi.fn();
/**
 * Both audio elements share this mock, and its recorded `this` tells which of them was played.
 */
const play = vi.fn<(this: HTMLAudioElement) => Promise<void>>();
/**
 * Makes a new response for every request, since a response body can be read only once.
 */
const spoken =
  (headers: Record<string, string> = {}) =>
  async () =>
    new Response('sound', { headers });
/**
 * The player ignores events of an element whose turn it is not, so a test must end the chime
 * before it can end the voice.
 */
const end = async (audio: HTMLAudioElement) => {
  audio.dispatchEvent(new Event('ended'));
  await settle();
};
const setHidden = (hidden: boolean) => {
  // An own property covers the read-only one of the prototype. It must be configurable, or the
  // second call could not redefine it.
  Object.defineProperty(document, 'hidden', { value: hidden, configurable: true });
  document.dispatchEvent(new Event('visibilitychange'));
};

/**
 * Opens the announcer. `call` first adds the notices to its queue and then passes all of them, as the page does every
 * second.
 */
function open(offered: BoardingNotice[] = [], onSelect = vi.fn()) {
  const announcer = createBoardingAnnouncer({ onSelect });
  const call = async (...notices: BoardingNotice[]) => {
    // Enqueuing alone starts nothing. `sync` drops queued calls that have no matching notice and
    // then starts the next one, so it has to come second.
    for (const each of notices) announcer.enqueue(each);
    announcer.sync(notices, true);
    await settle();
  };
  return { announcer, call, onSelect, ready: call(...offered) };
}

beforeEach(() => {
  vi.useFakeTimers();
  // Without animation the panel sets `hidden` at once, and the tests can read it directly.
  vi.stubGlobal('matchMedia', () => ({ matches: true })); // reduced motion
  localStorage.clear();
  document.body.dataset['airport'] = 'RCTP';
  document.body.innerHTML = `${renderBoardingAnnouncement({ icao: 'RCTP' } as never)}<p id="audio-status"></p><p id="voice-model-note"></p><button id="boarding-sound"></button><button id="operations-toggle"></button><button data-boarding-key="BR198-key"></button>`;
  play.mockReset().mockResolvedValue();
  // The replaced `pause` fires no event, so a test that needs the browser's `pause` event
  // dispatches it itself.
  for (const audio of [chime(), voice()]) Object.assign(audio, { play, pause: vi.fn(), load: vi.fn() });
  speech = spoken();
  asked.mockReset();
  const fetch = async (url: string, init: RequestInit) => {
    // The request for the voice status is answered here and not recorded, so `asked` counts
    // announcements only.
    if (url.startsWith('/api/voice')) return Response.json({ languages: ['zh', 'nan'], mode: 'prepared', count: 7 });
    asked(JSON.parse(String(init.body)));
    return speech();
  };
  // Must be in place before `open`, because the announcer asks for the voice status as soon as it
  // is created. There is no `audioUrl`, so the chime keeps its own source.
  globalThis.airportAppRuntime = { fetch } as unknown as AirportAppRuntime;
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  getSoundSettings().set('boarding', true);
  // Without background playback, a hidden page has to be silent.
  getSoundSettings().set('background', false);
});

afterEach(() => {
  setPovLivePlaying(false);
  setHidden(false);
  // Disposes every announcer that the test has opened. Otherwise they would still react to
  // settings and visibility changes in the next test.
  window.dispatchEvent(new Event('pagehide'));
  vi.useRealTimers();
  vi.unstubAllGlobals();
  globalThis.airportAppRuntime = undefined;
});

test('a call shows its panel, plays chime and voice, and is followed by the next one; none is repeated on this device', async () => {
  const { call, onSelect, announcer } = open();
  await call(BR, CI);
  expect(asked).toHaveBeenCalledExactlyOnceWith(expect.objectContaining({ code: 'BR198', include_chime: true }));
  expect([title(), status()]).toEqual(['正在廣播 · 一般登機', '提示音 → BR198 登機通知']);
  expect(element('announcement-text').textContent).toBe('搭乘長榮航空公司198班機往東京旅客，請由B9號門登機。');
  expect(element('announcement-flight').textContent).toContain('登機門B9');
  // BR198 has left the queue by now, so only CI100 is counted.
  expect(element('announcement-queue').textContent).toBe('接續播報 1 則');
  expect(document.querySelector('[data-boarding-key]')?.getAttribute('aria-current')).toBe('true');
  element('announcement-flight').click();
  expect(onSelect).toHaveBeenCalledWith('BR198-key', expect.objectContaining({ code: 'BR198' }));

  await end(chime());
  // The response had no header announcing an included chime, so the chime came first and the voice
  // follows. Without an engine name, the status uses its default wording.
  expect([play.mock.contexts.at(-1), status()]).toEqual([voice(), '中英雙語 · 本機模型 · 正在播報 BR198']);
  await end(voice());
  expect(asked).toHaveBeenLastCalledWith(expect.objectContaining({ code: 'CI100' }));
  await end(chime());
  await end(voice());
  expect([title(), element('boarding-announcement').hidden]).toEqual(['播報完成', false]);
  await vi.advanceTimersByTimeAsync(6000);
  expect(element('boarding-announcement').hidden).toBe(true);

  // The announcer accepts both notices again, but finds its marks for them and skips each without
  // a request.
  await call(BR, CI);
  window.dispatchEvent(new Event('pagehide'));
  // A new announcer remembers nothing itself, so only the marks in `localStorage` can stop it.
  await open([BR, CI]).ready; // as if the page were opened again
  expect(asked).toHaveBeenCalledTimes(2);
  announcer.sync([], false);
  // Marks are kept for each phase of a flight, so BR198 may be announced again for its final call.
  await open([{ ...BR, stage: 'ten' }]).ready;
  expect(asked).toHaveBeenLastCalledWith(expect.objectContaining({ stage: 'final' }));
});

/**
 * Takes a function instead of an element, because the table below is built before any page exists.
 * The voice can fail only after the chime has ended.
 */
const failed = (audio: () => HTMLAudioElement, event: string) => async () => {
  if (audio() === voice()) await end(chime());
  audio().dispatchEvent(new Event(event));
};
test.each<[why: string, sentence: string, breakIt: () => Promise<void>, speech?: () => Promise<Response>]>([
  ['a broken chime', '提示音檔播放失敗，本則已略過；等候下一則通知', failed(chime, 'error')],
  ['a broken clip', '廣播音檔播放失敗，本則已略過；等候下一則通知', failed(voice, 'error')],
  ['a pause by the system', '廣播被系統中斷，本則已略過；等候下一則通知', failed(voice, 'pause')],
  [
    'a clip that stalls',
    '音檔載入失敗，本則已略過；等候下一則通知',
    async () => {
      await failed(voice, 'waiting')();
      // The player gives a stalled clip 120 s. At 119.9 s the call is still alive, and the last
      // 100 ms end it.
      await vi.advanceTimersByTimeAsync(119_900);
      expect(asked).toHaveBeenCalledTimes(1);
      await vi.advanceTimersByTimeAsync(100);
    },
  ],
  [
    'a missing clip',
    '尚無符合此班機的參考音色錄音，請在本機生成並同步；目前顯示播報文字',
    () => end(chime()),
    async () => new Response('', { status: 503 }),
  ],
])('after %s, only this call ends', async (_why, sentence, breakIt, answer = speech) => {
  // The default is evaluated when the test runs, so it is the answer that `beforeEach` has just
  // set.
  speech = answer;
  await open([BR, CI]).ready;
  const heard: (string | null)[] = [];
  // The next call soon overwrites the sentence, so every change of the status is noted as it
  // happens.
  new MutationObserver(() => heard.push(status())).observe(element('audio-status'), { childList: true, subtree: true });
  await breakIt();
  heard.push(status());
  await settle();
  expect(heard).toContain(sentence);
  expect(asked).toHaveBeenLastCalledWith(expect.objectContaining({ code: 'CI100' }));
});

test('when the browser refuses sound, calls wait until announcements are switched off and on again', async () => {
  play.mockRejectedValue(new DOMException('', 'NotAllowedError'));
  const { call } = open();
  await call(BR, CI);
  expect(status()).toBe('瀏覽器尚未允許音效，請在設定關閉再開啟「廣播」，以便播放後續通知');
  // More notices do not lift the block. CI100 is still queued, and BR198 is added again behind it.
  await call(BR, CI);
  expect(asked).toHaveBeenCalledTimes(1);
  play.mockResolvedValue();
  getSoundSettings().set('boarding', false);
  getSoundSettings().set('boarding', true);
  await settle();
  // Switching off keeps the queue and switching on lifts the block, so CI100, the first in the
  // queue, is called.
  expect(asked).toHaveBeenLastCalledWith(expect.objectContaining({ code: 'CI100' }));
});

test('a hidden page pauses its call and resumes it later, and live sound delays all calls', async () => {
  const { call } = open();
  setHidden(true);
  await call(BR);
  expect(asked).not.toHaveBeenCalled();
  setHidden(false);
  await settle();
  await end(chime());
  setHidden(true);
  // A real element fires this event after `pause()`. The player already knows why it paused, so it
  // must not take this for an interruption. Ending the call would pause the voice a second time.
  voice().dispatchEvent(new Event('pause'));
  expect(voice().pause).toHaveBeenCalledOnce();
  const plays = play.mock.calls.length;
  setHidden(false);
  expect(play).toHaveBeenCalledTimes(plays + 1);

  setPovLivePlaying(true);
  expect([status(), element('boarding-announcement').hidden]).toEqual(['登機廣播已接入目前 POV 聲音直播', true]);
  await call(BR, CI);
  expect(asked).toHaveBeenCalledTimes(1);
  setPovLivePlaying(false); // the viewpoint changes
  // The player waits 3 s after a live stream. The stream returns after about 2.5 s, which must
  // cancel that wait, so nothing starts in the 5 s that follow.
  await vi.advanceTimersByTimeAsync(2500);
  await call(BR, CI);
  setPovLivePlaying(true);
  await vi.advanceTimersByTimeAsync(5000);
  expect(asked).toHaveBeenCalledTimes(1);
  setPovLivePlaying(false);
  await vi.advanceTimersByTimeAsync(3100);
  // BR198 comes first in the queue but was claimed earlier, so it is skipped, and the second
  // request is for CI100.
  expect(asked).toHaveBeenCalledTimes(2);
});

test('no chime is played before a clip that includes it, and a call that is withdrawn before it sounds is stopped', async () => {
  speech = spoken({ 'X-Announcement-Chime': 'included', 'X-Voice-Engine': 'segments|7' });
  const { announcer, call } = open();
  await call(BR);
  expect(play.mock.contexts).toEqual([voice()]);
  expect(status()).toBe('共用片段廣播 · 本機模型 · 正在播報 BR198');
  await end(voice());

  // The request never finishes, so the call stays in preparation. Only a call that has not yet
  // sounded can be withdrawn by `sync`.
  speech = () => new Promise(() => {});
  await call(CI);
  expect(element('boarding-announcement').inert).toBe(false);
  // The flight is now in another phase than the queued call, which therefore no longer matches any
  // notice.
  announcer.sync([{ ...CI, stage: 'final' }], true);
  expect(element('boarding-announcement').hidden).toBe(true);
});

test('of two pages, only the one that holds the lock announces until its call is over', async () => {
  let held = false;
  // Imitates a lock request with `ifAvailable`: `null` if the lock is taken, otherwise the lock is
  // held until the promise returned by `run` settles.
  const request = vi.fn(async (_name: string, _options: unknown, run: (lock: object | null) => unknown) => {
    if (held) return run(null);
    held = true;
    await run({});
    held = false;
  });
  vi.stubGlobal('navigator', { locks: { request } });
  const first = open([BR]);
  await first.ready;
  localStorage.clear(); // so that only the lock decides
  await open([BR]).ready;
  // Both pages asked for the lock, but only one sent an announcement request, and it still holds
  // the lock while its call lasts.
  expect([asked.mock.calls.length, request.mock.calls.length, held]).toEqual([1, 2, true]);
  window.dispatchEvent(new Event('pagehide'));
  await settle();
  expect(held).toBe(false);
});

test('the settings name the voice in use', async () => {
  open();
  await settle();
  // Both texts rest on the stubbed voice status, with its two languages and its count of 7.
  expect(element('boarding-sound').title).toBe('啟用新登機通知：提示音、中文、台語依序播放');
  expect(element('voice-model-note').textContent).toContain('已啟用 7 則中英模型音檔');
});
