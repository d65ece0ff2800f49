// @vitest-environment happy-dom
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { createFakePlugin, passTime, setHidden, textOf } from '../playback.fixture';
import { parseAirportMusicCatalog } from './catalog';
import { bindAirportMusicPanel } from './panel';

const ORIGIN = 'https://api.test';
/**
 * A path on the server ending in 64 hexadecimal digits, the only form that resolveMediaUrl
 * accepts.
 */
const MEDIA = `/api/airport-music/RCTP/media/${'a'.repeat(64)}`;
const track = (id: string, more = {}) => ({ id, title: `曲 ${id}`, audio_url: MEDIA, ...more });
/**
 * The playlist names b before a while the tracks list a first, so a test can tell which order was
 * used.
 */
const catalog = (more = {}) => ({
  schema_version: 1,
  airport: 'RCTP',
  playlists: [{ id: 'p', name: '歌單', track_ids: ['b', 'a'] }],
  tracks: [track('a', { cover_url: MEDIA }), track('b')],
  ...more,
});
const element = <Found extends HTMLElement>(name: string) => document.getElementById(`airport-music-${name}`) as Found;

/**
 * Replacing the body also removes the marker of the previous test, so the first bind works. The
 * second bind finds the new marker and must return undefined.
 */
function open(fetcher: typeof fetch = async () => Response.json(catalog())) {
  document.body.innerHTML =
    '<nav class="scene-tools"><button id="open-settings"></button></nav><audio id="boarding-voice"></audio>';
  const { plugin, emitPlayback } = createFakePlugin();
  const options = { airport: 'RCTP', config: { apiBaseUrl: ORIGIN }, runtime: { fetch: fetcher, foreground: true } };
  bindAirportMusicPanel({ ...options, plugin: plugin as never });
  expect(bindAirportMusicPanel(options)).toBeUndefined();
  return { plugin, emitPlayback };
}
async function press(name: string): Promise<void> {
  element(name).click();
  await passTime();
}
/**
 * Settles only when the caller aborts, and then rejects with the signal's reason, as fetch does.
 */
const never: typeof fetch = (_, init) =>
  new Promise((_resolve, reject) => init!.signal!.addEventListener('abort', () => reject(init!.signal!.reason)));

beforeEach(() => {
  vi.useFakeTimers();
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  localStorage.clear();
  setHidden(false);
});
// Disposes the panel, whose poll and page listeners would otherwise run on into the next test.
afterEach(() => window.dispatchEvent(new Event('pagehide')));

// The addresses differ from a valid one by an empty query, a fragment, another host, a user name,
// a missing digit, a capital letter and another airport. Two playlists fail on their number alone,
// and the single track a leaves the playlist's b unresolved.
test.each<readonly [fault: object, reason: string]>([
  ...[`${MEDIA}?`, `${MEDIA}#a`, `https://other.test${MEDIA}`, `https://me@api.test${MEDIA}`, MEDIA.slice(0, -1)]
    .concat(MEDIA.replace(/a$/, 'A'), MEDIA.replace('RCTP', 'RCSS'))
    .map((audio_url) => [{ tracks: [track('a', { audio_url })] }, '來源不正確'] as const),
  [{ playlists: [{}, {}] }, '資料不正確'],
  [{ tracks: [track('a'), track('a')] }, '曲目不正確'],
  [{ tracks: [track('a')] }, '曲目不完整'],
  [{ playlists: [] }, '未指定'],
])('a catalogue with %j is rejected', (fault, reason) => {
  expect(() => parseAirportMusicCatalog(catalog(fault), 'RCTP', ORIGIN)).toThrow(reason);
});

test('invalid titles and names become undefined', () => {
  // The title is an object and the artist has 6000 characters; neither makes the whole catalogue
  // invalid.
  const tracks = [track('a', { title: { a: null }, artist: '很長'.repeat(3000) })];
  const playlists = [{ id: 'p', name: 7, track_ids: ['a'] }];
  const read = parseAirportMusicCatalog(catalog({ tracks, playlists }), 'RCTP', ORIGIN);
  expect([read.tracks[0].title, read.tracks[0].artist, read.playlists[0].name]).toEqual(Array(3).fill(undefined));
});

test('a status from before play was pressed does not stop the music', async () => {
  const { plugin } = open();
  let tell = (_: object) => {};
  // Holds back the first status answer, so the test decides when it arrives.
  plugin.status.mockReturnValueOnce(new Promise((resolve) => (tell = resolve)));
  // Showing the page again calls resume(), which asks for the status.
  setHidden(true);
  setHidden(false);
  await passTime();
  element('play').click();
  // The click has raised the generation, so this answer is dropped. If it were applied, "stopped"
  // would clear wantsPlayback and the start would end before play().
  tell({ owner: plugin.status.mock.lastCall![0].owner, state: 'stopped' });
  await passTime();
  expect(plugin.play).toHaveBeenCalledOnce();
});

test('the panel shows what the player reports: time, cover, interruption, pause and error', async () => {
  const { plugin, emitPlayback } = open();
  expect(element('button').nextElementSibling!.id).toBe('open-settings');
  await press('play');
  expect(plugin.play.mock.lastCall![0]).toMatchObject({
    volume: 0.35,
    tracks: [{ id: 'b', audio_url: ORIGIN + MEDIA }, { id: 'a' }],
  });

  // 61.9 seconds are cut to 01:01, and 3725 are 1 hour, 2 minutes and 5 seconds. Index 1 in the
  // order b, a is track a, which has no artist, so the playlist name is shown.
  emitPlayback({ state: 'playing', index: 1, position: 61.9, duration: 3725 });
  // Has another owner, so the status must stay empty.
  emitPlayback({ state: 'error', owner: 'somebody else' });
  expect(['time', 'title', 'artist', 'status'].map((name) => element(name).textContent)).toEqual([
    '01:01 / 1:02:05',
    '曲 a',
    '歌單',
    '',
  ]);
  expect(element('cover').hidden).toBe(false);
  // A cover that fails to load must give way to the placeholder.
  element('cover').dispatchEvent(new Event('error'));
  // The music is still wanted after an interruption, so the button keeps offering a pause. The
  // plain pause further down ends that.
  emitPlayback({ state: 'paused', reason: 'interruption' });
  expect([element('cover').hidden, element('placeholder').hidden, element('play').title]).toEqual([
    true,
    false,
    '暫停',
  ]);
  emitPlayback({ state: 'paused' });
  expect(element('play').title).toBe('播放');

  // With "paused" the loaded playlist counts as intact, so play() gets the owner alone.
  plugin.status.mockResolvedValue({ state: 'paused' });
  await press('play');
  expect(Object.keys(plugin.play.mock.lastCall![0])).toEqual(['owner']);
  // An error discards the loaded playlist, so the next press must send the tracks again.
  emitPlayback({ state: 'error' });
  expect(textOf('airport-music-status')).toBe('機場音樂播放中斷，請重新播放。');
  await press('play');
  expect(plugin.play.mock.lastCall![0]).toHaveProperty('tracks');
});

test.each<[string, typeof fetch]>([
  ['機場音樂暫時無法播放，請重試。', async () => new Response(null, { status: 503 })],
  ['此機場尚未設定有曲目的音樂歌單', async () => Response.json(catalog({ playlists: [], tracks: [] }))],
  ['讀取歌單逾時，請重試播放。', never],
])('after the message "%s", pressing play again starts the music', async (message, first) => {
  const { plugin } = open(vi.fn(async () => Response.json(catalog())).mockImplementationOnce(first as never));
  await press('play');
  // Reaches the catalogue timeout for the request that never answers; the other two have already
  // failed.
  await passTime(15_000);
  expect(textOf('airport-music-status')).toBe(message);
  await press('play');
  // One call in total also proves that the failed first attempt never reached the player.
  expect(plugin.play).toHaveBeenCalledOnce();
});

test('hiding the page cancels the request for the playlist without a message', async () => {
  open(never);
  await press('play');
  setHidden(true);
  // Goes past the 15 second timeout, to show that no late message appears.
  await passTime(20_000);
  expect([textOf('airport-music-status'), element('play').title]).toEqual(['', '播放']);
});

test('moving the volume slider starts the music and is stored; an announcement lowers the music once', async () => {
  const { plugin } = open();
  // The music is still muted, so 80 sets the volume to 0.8 and starts playback. No playlist is
  // loaded yet, so configure() is not called for the volume.
  Object.assign(element('volume'), { value: '80' }).dispatchEvent(new Event('input'));
  await passTime();
  Object.defineProperty(document.getElementById('boarding-voice'), 'paused', { value: false });
  // Covers about ten polls, but only the first finds a change and lowers the music. Hiding the
  // page then sends the second call, with false.
  await passTime(500);
  setHidden(true);
  expect(plugin.configure.mock.calls.map(([{ duck }]) => duck)).toEqual([true, false]);
  expect(plugin.pause).not.toHaveBeenCalled();

  window.dispatchEvent(new Event('pagehide'));
  expect(plugin.stop).toHaveBeenCalledOnce();
  setHidden(false);
  open();
  // Unmuting in the new panel must bring back the stored 0.8, not the default 0.35.
  await press('mute');
  expect(element<HTMLInputElement>('volume').value).toBe('80');
});

test('a tap on the volume slider while muted continues the music at the new volume', async () => {
  const { plugin, emitPlayback } = open();
  await press('play');
  emitPlayback({ state: 'playing', volume: 0.35 });
  await press('mute');
  // A start with a loaded playlist reads the state from this answer, and the mock's default
  // undefined would make it fail.
  plugin.status.mockResolvedValue({ state: 'paused' });
  element<HTMLInputElement>('volume').value = '80';
  element('volume').dispatchEvent(new Event('input'));
  await passTime();
  expect(plugin.configure).toHaveBeenCalledWith(expect.objectContaining({ volume: 0.8 }));
  // The resuming call carries no volume, which is why configure() must have delivered 0.8.
  expect(Object.keys(plugin.play.mock.lastCall![0])).toEqual(['owner']);
});
