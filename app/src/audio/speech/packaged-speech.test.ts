/*
 * Tests the way from single WAV clips to a finished announcement. The first tests call the WAV
 * reader and the joining code directly, and the later ones go through createPackageAudio() with a
 * fake package, fetcher and server. Most cases use one tiny clip with the bytes 1, 2, 3, 4, so the
 * expected output can be worked out by hand.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import { assembleAnnouncementWav, PLAN_CONTRACT } from './assembly';
import { createPackageAudio } from './packaged-speech';
import { readSpeechPcm, SPEECH_FORMAT, writeSpeechWav } from './wav';

/**
 * Two frames of two bytes each, so the whole file has 44 + 4 = 48 bytes.
 */
const clip = writeSpeechWav(Uint8Array.of(1, 2, 3, 4));
const fileOf = (id: string, bytes = clip.length) => ({ id, bytes, sha256: 's', mime: 'audio/wav' });
const catalog = { airport: 'RCTP', version: 'v', files: [{ ...fileOf('a'), resource: '/static/audio/a.mp3' }] };
const part = (more = {}) => ({ id: 'a', sha256: 's', ...more });
const planOf = (parts: object[]) => ({
  contract: PLAN_CONTRACT,
  airport: 'RCTP',
  version: 'v',
  ...SPEECH_FORMAT,
  parts,
});
const join = (parts: object[]) => assembleAnnouncementWav(planOf(parts), catalog, async () => clip);

beforeEach(() => void vi.spyOn(console, 'warn').mockImplementation(() => {}));

test('a WAV file is read whatever the order of its chunks, and padding bytes are skipped', () => {
  const [format, data] = [clip.subarray(12, 36), clip.subarray(36)];
  const odd = Buffer.from('LIST\x01\0\0\0x\0');
  const read = (...chunks: Uint8Array[]) => [...readSpeechPcm(Buffer.concat([clip.subarray(0, 12), ...chunks]))];
  expect(read(odd, data, format)).toEqual([1, 2, 3, 4]);
  expect(() => read(format, data, data)).toThrow('Invalid speech PCM');
  expect(() => read(format, odd, data.subarray(0, 10))).toThrow('Truncated speech WAV');
  // Byte 12 is the low byte of the sample rate: it follows the 8-byte chunk header and 4 bytes of
  // the body.
  expect(() => read(format.with(12, 0), data)).toThrow('Unsupported speech PCM');
  // One extra chunk would not do. The RIFF size copied from the clip asks for 48 bytes, and 12 +
  // 24 + 10 = 46 would fail earlier, as an invalid WAV.
  expect(() => read(format, odd, odd)).toThrow('Missing speech PCM');
});

test('clips are trimmed and followed by silence, for at most five minutes in total', async () => {
  const joined = await join([part({ trimStartFrames: 1, silenceAfterFrames: 1 }), part({ silenceAfterFrames: 1 })]);
  expect([...readSpeechPcm(joined)]).toEqual([3, 4, 0, 0, 1, 2, 3, 4, 0, 0]);
  // Trimming both frames leaves only silence: 30 × 240,000 = 7,200,000 frames, or 14,400,000
  // bytes, which is exactly the limit. The extra part below adds one frame and goes over it.
  const longest = Array(30).fill(part({ trimStartFrames: 2, silenceAfterFrames: 240_000 }));
  expect((await join(longest)).length).toBe(44 + 14_400_000);
  await expect(join([...longest, part({ trimStartFrames: 1 })])).rejects.toThrow('Speech too long');
});

test.each([
  ['Incompatible speech plan', []],
  ['Incompatible speech plan', Array(257).fill(part())],
  ['Missing or invalid speech part', [part({ sha256: 'other' })]],
  ['Missing or invalid speech part', [part({ silenceAfterFrames: 240_001 })]],
  ['Invalid speech trim', [part({ trimStartFrames: 3 })]],
])('rejects a wrong plan: %s', (reason, parts) => expect(join(parts)).rejects.toThrow(reason));

async function open({ files = catalog.files as object[], bytes = clip } = {}) {
  const fetcher = vi.fn(async (_url: unknown) => new Response(bytes));
  const post = vi.fn(async (_request: object) => ({ status: 200, data: planOf([part(), part()]), headers: {} }));
  const audio = await createPackageAudio({
    maps: {
      audioAssets: async () => ({ ready: true, catalog: { ...catalog, files } }),
      audioResourceUrl: async ({ id }) => ({ uri: `/local/${id}` }),
    },
    airport: 'RCTP',
    config: { apiBaseUrl: 'https://api.test' },
    fetcher,
    http: { post },
  });
  return { audio, fetcher, post };
}

test('an announcement is joined on the device; a failure gives null, and only an abort rejects', async () => {
  const { audio, fetcher, post } = await open();
  expect(await audio.url('/static/audio/a.mp3?v=2')).toBe('/local/a');
  expect(await audio.url('/static/audio/b.mp3')).toBe('/static/audio/b.mp3');
  expect((await audio.announcement('{"version":"old"}'))!.headers.get('X-Voice-Engine')).toBe('segments|local-cache');
  expect(post.mock.lastCall![0]).toMatchObject({ data: { airport: 'RCTP', version: 'v', include_chime: false } });
  // Both parts of the plan name the same clip, so the second one comes from the cache.
  expect(fetcher).toHaveBeenCalledOnce();

  for (const body of ['{"airport":"RCSS"}', '{']) expect(await audio.announcement(body)).toBeNull();
  // The catalog states 50 bytes but the fetcher delivers 48, so the clip is refused.
  expect(await (await open({ files: [fileOf('a', 50)] })).audio.announcement()).toBeNull();
  const request = new AbortController();
  // The request is already waiting for the plan when it is aborted. The check after that wait
  // turns the abort into a rejection.
  const asked = audio.announcement('{}', request.signal);
  request.abort();
  await expect(asked).rejects.toMatchObject({ name: 'AbortError', message: 'Aborted' });
});

test('the cache drops the least recently used clip', async () => {
  const bytes = writeSpeechWav(new Uint8Array(6 * 1024 * 1024)); // two of them fit into the cache
  const { audio, fetcher, post } = await open({ bytes, files: [...'abc'].map((id) => fileOf(id, bytes.length)) });
  // The second "a" makes "b" the oldest, so "c" pushes out "b". The last "b" must then be fetched
  // again, which gives the fetches a, b, c, b.
  for (const id of 'abacab') {
    post.mockResolvedValue({ status: 200, data: planOf([part({ id })]), headers: {} });
    await audio.announcement();
  }
  expect(fetcher.mock.calls.map(([url]) => String(url).at(-1)).join('')).toBe('abcb');
});
