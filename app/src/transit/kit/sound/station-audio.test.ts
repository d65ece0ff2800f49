// @vitest-environment happy-dom
import { afterEach, expect, test, vi } from 'vitest';
import { setPovLivePlaying } from '../../../audio/pov/state';
import { createTestSound } from './sound.fixture';
import { createStationAudio } from './station-audio';
import { kaohsiungStationClips } from './station-clips';

/**
 * The arrival music is due from 975 to 1002, and the door warning from 1018 to 1029.
 */
const ROW = { arrival: 1000, departure: 1030, direction: 'S', trip_id: 'one' };

/**
 * `prepare` runs before the station is selected, because selecting it already loads the clips.
 */
async function listen(prepare = (_sound: ReturnType<typeof createTestSound>) => {}) {
  const sound = createTestSound();
  prepare(sound);
  const audio = createStationAudio(sound.surroundings);
  audio.selectStation('A12');
  await audio.ready;
  return { sound, audio, at: (time: number, rows = [ROW]) => audio.update({ station: 'A12', rows, time }) };
}
type Listening = Awaited<ReturnType<typeof listen>>;

// This state lives outside the player and would silence the following tests.
afterEach(() => setPovLivePlaying(false));

test('a train triggers the arrival music and the door warning once each, at the start of their time windows', async () => {
  const { sound, at } = await listen();
  const starts = Array.from({ length: 100 }, (_, i) => 950 + i).filter((time) => at(time));
  expect(starts).toEqual([975, 1018]);
  expect(sound.started).toEqual(['taoyuan-arrival', 'taoyuan-door-closing']);
  // The music never ends by itself here, so a count of 1 shows that the door warning replaced it.
  expect(sound.sounding).toBe(1);
});

// Each case interrupts at 980, while the music plays, and then tries 1020, when the door warning
// would be due.
test.each<[string, (page: Listening) => unknown]>([
  ['another selection', ({ audio }) => audio.selectStation('A13')],
  ['the sound switch', ({ sound }) => sound.settings.set('metro', false)],
  ['the live stream', () => setPovLivePlaying(true)],
])('%s stops the music, and the door warning is not played', async (_, interrupt) => {
  const page = await listen();
  page.at(980);
  interrupt(page);
  await page.audio.ready;
  expect(page.sound.sounding).toBe(0);
  expect(page.at(1020)).toBe(false);
});

test('blocked sound is reported, and a retry plays the clip that was due', async () => {
  const { sound, audio, at } = await listen((sound) => Object.assign(sound, { allowed: false }));
  // Starts nothing, but the update is remembered and repeated once the clips have been reloaded.
  at(980);
  expect(audio.markup()).toContain('請至設定允許車站音效播放');
  expect(sound.settings.state.metroBlocked).toBe(true);
  sound.allowed = true;
  sound.settings.resumeMetro();
  // `ready` must be read after the retry, which replaces the promise. The new one also covers the
  // repeated update.
  await audio.ready;
  expect(audio.markup()).toContain('機捷進站音樂 · 播放中');
  expect(sound.settings.state.metroBlocked).toBe(false);
});

test('a missing file is reported, unless the station was deselected in the meantime', async () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  const { audio } = await listen((sound) => Object.assign(sound, { readable: false }));
  expect(audio.markup()).toContain('音效暫時無法載入');
  audio.selectStation('A13');
  // Taken before `cancel`, which replaces `ready` by a resolved promise. The failure of the
  // abandoned load must not turn "idle" into "error".
  const loading = audio.ready;
  audio.cancel();
  await loading;
  expect(audio.state).toBe('idle');
});

test('only the last 512 trains are remembered', async () => {
  const { sound, at } = await listen();
  const announce = (trip: number) => {
    // Arrival music does not interrupt another clip, so the previous one has to end first.
    sound.endClip();
    return at(980, [{ ...ROW, trip_id: String(trip) }]);
  };
  for (let trip = 0; trip < 513; trip++) announce(trip);
  // The 513th train pushed out train 0. Train 1 is asked first, because playing train 0 again
  // would push it out too.
  expect([announce(1), announce(0)]).toEqual([false, true]);
});

test('a train departs with the music of its own line', async () => {
  const sound = createTestSound();
  const audio = createStationAudio({ ...sound.surroundings, config: kaohsiungStationClips });
  audio.selectStation('R10', { lines: ['R', 'O'] });
  await audio.ready;
  // 2 s after the departure at 1030, only the departure window of 4 s is open.
  audio.update({ station: 'R10', rows: [{ ...ROW, line: 'O' }], time: 1032 });
  expect(sound.started).toEqual(['kaohsiung-orange-departure']);
});
