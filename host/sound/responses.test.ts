/*
 * These tests send requests to the host's API in-process and check the sound it returns: planned
 * boarding calls, the music catalogue, live stream segments and mixed audio. Most requests go
 * through `open`, which builds a new simulation and handler, so tests share no host state. The
 * plan test also assembles the planned clips with the app's own code and compares the result with
 * the clips and the package manifest. The last test calls the boarding call lookup and the mixer
 * directly, and uses the API only for the captions that tell it when speech ends.
 */
import { createHash } from 'node:crypto';
import { readFile } from 'node:fs/promises';
import { expect, test } from 'vitest';
import { parseAirportMusicCatalog } from '../../app/src/audio/music/catalog';
import { type AnnouncementPlan, assembleAnnouncementWav } from '../../app/src/audio/speech/assembly';
import { readSpeechPcm } from '../../app/src/audio/speech/wav';
import { fromPcm, measureLoudness } from '../../data/art/sounds/samples';
import { readGeneratedFile } from '../../data/lib/made-files';
import { readSpeechClips, SPEECH_FOLDER } from '../../data/sounds/made-sounds';
import { STREAM_RATE_HZ } from '../../data/sounds/stream-parts';
import { createApiHandler } from '../server/api';
import { createHostSimulation, type SimulationSettings } from '../server/clock';
import { createBoardingCallLookup, TIME_SLOT_S, timeSlotAt, VOICE_DELAY_S } from './calls';
import { mixStream } from './mix';

const MORNING = { date: '2026-12-30', hour: 8 };
/**
 * 08:00 in Taipei is midnight UTC, so this is a multiple of both 36 and 3: a call slot and a
 * stream segment begin exactly here.
 */
const START_S = Date.parse('2026-12-30T08:00+08:00') / 1000;
const COMMON_DB = -20;
const decibels = (samples: Float32Array, rateHz: number) => 20 * Math.log10(measureLoudness(samples, rateHz).loudness);

/**
 * Relative addresses such as `status` resolve below `/api/pov/`, while addresses with a leading
 * slash replace that path. Passing a body turns the request into a POST.
 */
function open(settings: SimulationSettings = {}) {
  const api = createApiHandler(createHostSimulation({ ...MORNING, ...settings }, () => 0));
  return (address: string, body?: object) => {
    const { pathname: path, searchParams: query } = new URL(address, 'http://host/api/pov/');
    return api({ method: body ? 'POST' : 'GET', path, query, headers: {}, body });
  };
}

const CALL = {
  airport: 'RCTP',
  version: 'v',
  code: 'BR851',
  airline: '長榮航空',
  airline_en: 'EVA Air',
  destination: '香港',
  destination_en: 'Hong Kong',
  gate: 'C10',
  stage: 'final',
};

// Flight number 851 is read digit by digit, but 13 before 點 becomes 十三. The minutes 05 stay 零五,
// because the two-digit rule needs a first digit from 1 to 9. In C10R, no unit follows the letter,
// so 10 becomes 一零. The optional third column is the English delay.
test.each([
  [{}, '最後登機廣播搭乘長榮航空公司八五一班機往香港旅客請立刻由C十號門登機'],
  [
    { airport: 'RCKH', scheduled_time: '13:05', gate: '28', stage: 'boarding' },
    '搭乘長榮航空公司八五一班機十三點零五分往香港旅客請由二十八號門登機',
  ],
  [
    { airport: 'RCSS', scheduled_time: '09:20', gate: '3' },
    '搭乘長榮航空BR八五一班機九點二十分往香港旅客請至第三號門登機',
  ],
  [
    { airport: 'RCSS', scheduled_time: '09:20', expected_time: '15:05', gate: '3' },
    '搭乘長榮航空BR八五一班機原訂九點二十分延至十五點零五分往香港旅客請至第三號門登機',
    'delayed from0920to1505',
  ],
  [
    { gate: '', boarding_location_type: 'lounge', lounge: 'C10R', lounge_en: 'waiting area C10R' },
    '最後登機廣播搭乘長榮航空公司八五一班機往香港旅客請立刻由C一零R候機室登機',
  ],
])(
  "a call with %j is composed of the package's clips, with the planned length and the volume of the chimes",
  async (more, chinese, delay = '') => {
    const plan = (await open()('/api/app-audio/announcement-plan', { ...CALL, ...more })).json as AnnouncementPlan;
    const clips = new Map(readSpeechClips().map((clip) => [clip.id, clip]));
    // Clip texts contain no punctuation or spaces between words, so the expected sentences run
    // together, as in `EVA Airflight851to`.
    const said = plan.parts.map(({ id }) => clips.get(id)!.text).join('');
    expect(said).toMatch(
      new RegExp(`^${chinese}.*EVA Airflight851toHong Kong${delay}Please proceed to(gate|the waiting area)`),
    );

    const { files } = JSON.parse(readGeneratedFile(`build/packages/${plan.airport}/manifest.json`).toString());
    const catalog = { ...plan, files: files.map((file: { audio?: object }) => ({ ...file, ...file.audio })) };
    expect(JSON.stringify(files)).not.toContain('hsr-departure');
    const wav = await assembleAnnouncementWav(plan, catalog, ({ id }) => readFile(`${SPEECH_FOLDER}/${id}.wav`));
    const samples = fromPcm(readSpeechPcm(wav));
    // Each part adds its own silence, including the last one. The silences are already rounded to
    // whole frames in the plan, so the sum must match exactly.
    expect(samples.length).toBe(
      plan.parts.reduce((sum, part) => sum + clips.get(part.id)!.frames + part.silenceAfterFrames!, 0),
    );
    expect(Math.abs(decibels(samples, plan.sampleRate) - COMMON_DB)).toBeLessThan(3);
    expect(measureLoudness(samples, plan.sampleRate).peak).toBeLessThan(0.9);
  },
);

// The number 7 is dropped when the request is read, which leaves the call without an English
// airline name. For Toronto, the recorded letter T cannot serve as a beginning, because a
// lower-case letter follows it.
test.each([{ destination: '維也納' }, { destination_en: 'Toronto' }, { airline_en: 7 }])(
  'a call with %j gets no plan',
  async (more) => {
    const { status, json } = await open()('/api/app-audio/announcement-plan', { ...CALL, ...more });
    expect([status, json]).toEqual([204, undefined]);
  },
);

test('the app accepts the music catalogue, and each piece can be loaded by its digest', async () => {
  const ask = open();
  const { tracks } = parseAirportMusicCatalog(
    (await ask('/api/airport-music?airport=RCMQ')).json,
    'RCMQ',
    'https://api.test',
  );
  expect(tracks).toHaveLength(3);
  for (const { audio_url: url } of tracks)
    expect(
      createHash('sha256')
        .update((await ask(url)).bytes!)
        .digest('hex'),
    ).toBe(url.slice(-64));
});

test.each<[SimulationSettings, boolean]>([
  [{}, false],
  [{ sound: 'live' }, true],
  [{ sound: 'web', speed: 2 }, false],
])('with %j, the live stream is available: %s', async (settings, enabled) => {
  const ask = open(settings);
  expect((await ask('status')).json).toEqual({ enabled });
  expect((await ask('live.m3u8?airport=RCTP')).status).toBe(enabled ? 200 : 503);
});

test("the playlist ends at the host's time, and each segment has a time stamp and 125 independent frames", async () => {
  const ask = open({ sound: 'live' });
  const [date, , address] = (await ask('live.m3u8?airport=RCKH&boarding=0'))
    .bytes!.toString()
    .trim()
    .split('\n')
    .slice(-3);
  // This is 07:59:57 in Taipei, so the last three-second segment ends exactly at the host's time.
  expect(date).toBe('#EXT-X-PROGRAM-DATE-TIME:2026-12-29T23:59:57.000Z');
  const bytes = Buffer.from((await ask(address)).bytes!);
  // The tag has a ten-byte header, and byte 9 holds the size of the rest, which suffices below 128
  // bytes. The time stamp fills the last eight bytes, in units of 1/90000 s, and wraps at 2^33.
  const tagBytes = 10 + bytes[9];
  expect(bytes.readBigUInt64BE(tagBytes - 8)).toBe((BigInt(START_S - 3) * 90_000n) % 2n ** 33n);
  // A frame holds 1152 samples, or 24 ms, so 125 frames last 3 s. At 12000 bytes per second that
  // makes 36000 bytes, or 288 per frame.
  expect(bytes.length - tagBytes).toBe(125 * 288);
  // 96 kbit/s at 48 kHz, without a bit reservoir
  for (let at = tagBytes; at < bytes.length; at += 288)
    expect([...bytes.subarray(at, at + 3), bytes[at + 4]]).toEqual([0xff, 0xfb, 0x74, 0]);
  // This segment would begin at the host's present time, so it does not exist yet.
  expect((await ask(`segments/${START_S / 3}.mp3?airport=RCKH`)).status).toBe(404);
});

test('calls each flight once per stage, times the captions by the speech, and leaves out what is switched off', async () => {
  const callOf = createBoardingCallLookup('RCTP');
  const calls = [];
  // These are 50 slots in ascending order, so the lookup continues one plan. Slots without a call
  // become empty arrays, which `flat` removes.
  for (let slot = timeSlotAt(START_S); slot < timeSlotAt(START_S + 1800); slot++)
    calls.push((await callOf(slot)) ?? []);
  const called = calls.flat().map(({ spec }) => spec.code + spec.stage);
  expect(called.length).toBeGreaterThan(10);
  expect(new Set(called).size).toBe(called.length);

  const startS = calls.flat()[0].timeSlot * TIME_SLOT_S;
  // The host's clock is set to 9 s after the slot begins, while the call is being spoken.
  const feed = await open({ sound: 'web', hour: 8 + (startS + 9 - START_S) / 3600 })('captions?airport=RCTP');
  const { end } = (feed.json as { captions: { start: number; end: number }[] }).captions.find(
    ({ start }) => start === startS,
  )!;
  const choice = {
    airport: 'RCTP',
    listeningPlace: 'airport',
    musicLevel: 0,
    boarding: true,
    metro: true,
    ambience: false,
  };
  // Whole seconds keep the sample numbers whole, which is why callers round fractional times.
  const mix = (more: object, fromS: number, toS: number) =>
    mixStream(
      { ...choice, ...more },
      { firstSample: fromS * STREAM_RATE_HZ, length: (toS - fromS) * STREAM_RATE_HZ },
      callOf,
    );
  const loudest = async (...stretch: Parameters<typeof mix>) => decibels(await mix(...stretch), STREAM_RATE_HZ);

  expect(
    Math.abs((await loudest({}, startS + Math.ceil(VOICE_DELAY_S + 1), Math.floor(end))) - COMMON_DB),
  ).toBeLessThan(3);
  // After the speech, only the hall loop remains. A precision of -1 allows a difference of less
  // than 5 dB.
  const hall = await loudest({}, Math.ceil(end), startS + TIME_SLOT_S);
  expect(hall).toBeCloseTo(-45, -1);
  expect(
    await loudest({ boarding: false, listeningPlace: 'metro:A13', metro: false }, startS, startS + 120),
  ).toBeLessThan(-40);
  // A range of 120 s equals the metro interval, so it includes an arrival whatever the station's
  // offset is.
  expect(await loudest({ boarding: false, listeningPlace: 'metro:A13' }, startS, startS + 120)).toBeGreaterThan(-24);
  expect(await loudest({ boarding: false, ambience: true, musicLevel: 4 }, startS, startS + 5)).toBeGreaterThan(
    hall + 6,
  );
  // Both ranges start after the voice does at 2.8 s, so this also compares resampled speech across
  // a boundary. `slice` copies the second half, whereas a `subarray` would expose the whole
  // buffer.
  const whole = await mix({}, startS + 3, startS + 9);
  expect(
    Buffer.from((await mix({}, startS + 6, startS + 9)).buffer).equals(
      Buffer.from(whole.slice(whole.length / 2).buffer),
    ),
  ).toBe(true);
});
