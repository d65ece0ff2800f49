/*
 * Imitates the browser's audio, so that the player can be tested without real files. A clip's URL
 * passes through `readAudio` as if it were the file's content, `decodeAudioData` reduces it to the
 * file's name, and `start` records that name. The switches are read at each call, so a test can
 * flip them midway.
 */
import { createSoundSettings } from '../../../runtime/settings/sound-settings-store';

/** Creates a fake audio context for tests. `started` lists the names of the clips that have started. */
export function createTestSound() {
  const sound = {
    started: [] as string[],
    sounding: 0,
    /** Whether the browser allows sound, and whether files can be loaded. */
    allowed: true,
    readable: true,
    endClip: () => {},
  };
  const node = { connect() {}, disconnect() {} };
  const context = {
    state: 'suspended',
    // Resolves even while sound is blocked, so the player notices the block by the context's
    // state.
    resume: async () => Object.assign(context, { state: sound.allowed ? 'running' : 'suspended' }),
    suspend: async () => Object.assign(context, { state: 'suspended' }),
    close: async () => {},
    decodeAudioData: async (url: string) => /([\w-]+)\.mp3/.exec(url)![1],
    createGain: () => ({ ...node, gain: {} }),
    createBufferSource() {
      const source = {
        ...node,
        buffer: '',
        onended: null as (() => void) | null,
        start() {
          sound.started.push(source.buffer);
          sound.sounding++;
          // Reads `onended` late: the player clears it when it stops a clip, and ending that clip
          // then has no effect.
          sound.endClip = () => source.onended?.();
        },
        stop: () => sound.sounding--,
      };
      return source;
    },
  };
  localStorage.clear();
  const surroundings = {
    settings: createSoundSettings(),
    makeContext: () => context as unknown as AudioContext,
    async readAudio(url: string) {
      if (!sound.readable) throw new Error('audio unavailable');
      return url as unknown as ArrayBuffer;
    },
  };
  return Object.assign(sound, { surroundings, settings: surroundings.settings });
}
