// @vitest-environment happy-dom
import { expect, test, vi } from 'vitest';
import { createFakeAudio, freshSettings, passTime } from '../playback.fixture';
import { getMusicLevel, setPovLivePlaying } from '../pov/state';
import { ambienceCorridors, ambienceLevel, peopleMoverHalls } from './level';
import { createTerminalAmbience } from './player';
import { createAmbiencePreload } from './preload';
import { AMBIENCE_TRACK } from './track';

/**
 * Enabled here, because the player returns nothing for the track as it is configured.
 */
const track = { ...AMBIENCE_TRACK, playbackEnabled: true };
// biome-ignore format: a corridor of 100 by 10 metres
const data = { meta: { icao: 'RCTP' }, features: [{ id: 'T1-LINK-A', center: [50, 0], points: [[0, -5], [0, 5], [100, 5], [100, -5]] }] } as never;
const at = (x: number, z = 0, y = 0) => ({ x, y, z });

// The rows cover the loud end, the far end (0.22 · 0.15 = 0.033), and 7 m beside the corridor,
// which is the middle of the fade from 2 to 12 and so half the volume. Then come 12 m beside it, a
// camera halfway through its fade from 900 to 1400, and a listener underground.
test.each([
  [at(3), 100, 0.22],
  [at(97), 100, 0.033],
  [at(0, 12), 100, 0.11],
  [at(0, 17), 100, 0],
  [at(3), 1150, 0.11],
  [at(3, 0, -3), 100, 0],
])('at %j, with the camera %i m above, the volume is %f', (target, height, level) => {
  expect(ambienceLevel(ambienceCorridors(data), target, { ...target, y: height })).toBeCloseTo(level);
});

test('the music is silent inside each stop of the people mover', () => {
  const rooms = peopleMoverHalls();
  // biome-ignore format: a square around the whole airport
  const everywhere = [{ points: [[-5e3, -5e3], [5e3, -5e3], [5e3, 5e3], [-5e3, 5e3]] }] as never;
  expect(rooms).toHaveLength(4);
  for (const { point, axis } of rooms) {
    // A hall reaches 14.5 m from its centre along the track, so 14 is inside and 15 outside. The
    // corridor has no `sound`, so the volume outside is the full 0.22.
    const levels = [14, 15]
      .map((metres) => at(point[0] + axis[0] * metres, point[2] + axis[1] * metres))
      .map((one) => ambienceLevel(everywhere, one, one, { rooms }));
    expect(levels).toEqual([0, 0.22]);
  }
});

test('our track is switched off; an enabled one is downloaded once, or streamed if it is too large', async () => {
  expect(createTerminalAmbience({ data })).toBeUndefined();
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  const urls = { createObjectURL: () => 'blob:loop', revokeObjectURL() {} };
  // Ten bytes are played from a blob, while nine million are too many and leave the element on the
  // track's own address.
  for (const [bytes, source] of [[10, 'blob:loop'] as const, [9e6, track.url] as const]) {
    const { audio } = createFakeAudio();
    const fetchMedia = vi.fn(async () => new Response(new Uint8Array(bytes)));
    // Two preloads on one element, to show that they share a single download.
    createAmbiencePreload(audio, { track, urls, fetchMedia });
    const preload = createAmbiencePreload(audio, { track, urls, fetchMedia });
    await preload.ready;
    preload.prepare();
    expect([audio.getAttribute('src'), fetchMedia.mock.calls.length]).toEqual([source, 1]);
  }
});

test('after a gesture the music plays near the corridor, by the clock, and stops for the live stream', async () => {
  vi.useFakeTimers({ now: 1_042_000 });
  const { audio, behaviour } = createFakeAudio();
  const settings = freshSettings();
  const gains: number[] = [];
  const node = { connect() {}, disconnect() {}, gain: { setTargetAtTime: (gain: number) => gains.push(gain) } };
  const become = (state: string) => async () => void Object.assign(context, { state });
  // It has no `state` until `resume()` sets one, so the context doesn't count as running before
  // the gesture.
  const context = {
    createGain: () => node,
    createMediaElementSource: () => node,
    resume: become('running'),
    suspend: become('suspended'),
    close: become('closed'),
  };
  const ambience = createTerminalAmbience({
    data,
    track,
    settings,
    makeAudio: () => audio,
    makeContext: () => context as never,
    prepareMedia: (element) => createAmbiencePreload(element),
  })!;
  // Runs ten frames, 2 s of the fake clock, with the listener at x, and returns the state that the
  // player ends in.
  async function look(x: number): Promise<string> {
    for (let frame = 0; frame < 10; frame++) {
      ambience.update(at(x), at(x, 0, 50), false);
      await passTime(200);
    }
    return ambience.state;
  }

  expect([await look(3), getMusicLevel()]).toEqual(['ready', 4]);
  // Browsers reject `play()` with this error when they don't accept a gesture as permission to
  // play.
  behaviour.playError = 'NotAllowedError';
  window.dispatchEvent(new Event('pointerdown'));
  expect([await look(3), settings.state.ambienceBlocked]).toEqual(['blocked', true]);
  behaviour.playError = undefined;
  settings.resumeAmbience();
  // The clock began at 1042 s and two looks took 4 s, so playback starts at the place that belongs
  // to 1046 s and not at the beginning.
  expect([await look(3), audio.currentTime]).toEqual(['playing', 46]);
  // At x = 500 the corridor is 400 m away, so the volume falls to 0. Thirty frames give only three
  // gains, because unchanged targets are dropped.
  expect([await look(500), await look(3), gains]).toEqual(['ready', 'playing', [0.22, 0, 0.22]]);
  setPovLivePlaying(true);
  // The live stream pauses the audio without setting `ambiencePaused`, so the setting stays as it
  // was.
  expect([await look(3), audio.paused, settings.state.ambiencePaused]).toEqual(['ready', true, false]);
  ambience.dispose();
});
