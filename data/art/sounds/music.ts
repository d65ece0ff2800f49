import { MUSIC_FOLDER } from '../../sounds/made-sounds';
import { encodeMp3 } from './make-sounds';
import { SCORES, type Score } from './music-scores';
import { frequencyOf, notesOf } from './rail-sounds';
import { writeSoundFolder } from './sound-folder';
import { type Note, RATE_HZ, synthesise } from './synthesiser';

// Loudness of the voices. `melody` and `bass` are the tune and the lowest tone of each chord. The other tones of the
// chord sound twice: one after another, and held together.
const GAINS = { melody: 1, bass: 0.5, arpeggio: 0.24, sustained: 0.05 };
/**
 * Which tone of the chord is played at each half beat, counted from the highest tone. There is none at the first half
 * beat.
 */
const ARPEGGIO = [undefined, 2, 1, 0, 1, 2, 1, 0];
const SUSTAINED = { swellS: 0.9, detuning: 1.002 };
const REVERB = { delaysS: [0.0797, 0.1013, 0.1271, 0.1499], feedback: 0.62, damping: 0.3, share: 0.11 };
const RING_OUT_S = 3.5;
const FIRST_BAR_AT_S = 0.02;

export async function makeMusic(log: (line: string) => void): Promise<void> {
  const pieces = SCORES.map((score) => ({ id: score.id, title: score.title, bytes: encodeMp3(renderScore(score)) }));
  writeSoundFolder(MUSIC_FOLDER, 'mp3', pieces);
  for (const { id, bytes } of pieces) log(`${id}: ${Math.round(bytes.length / 1000)} kB`);
}

function renderScore({ bars, beatS }: Score): Float32Array {
  const chords = bars.map(([chord]) => chord.split(' ').map(frequencyOf)); // from the lowest tone upwards
  const melodies = bars.map(([, barMelody]) => barMelody);
  const beatsPerBar = melodies[0].split(' ').length;
  const barS = beatsPerBar * beatS;
  const accompaniment = chords.flatMap((tonesHz, bar): Note[] => {
    const barAtS = FIRST_BAR_AT_S + bar * barS;
    const bass: Note = { atS: barAtS, hz: tonesHz[0], decayS: 1.4 * barS, gain: GAINS.bass };
    const isLastBar = bar === bars.length - 1;
    return [bass, ...createArpeggio(tonesHz, barAtS, beatS, isLastBar ? 4 : 2 * beatsPerBar)];
  });
  const melody = notesOf(melodies.join(' '), beatS, GAINS.melody);
  const samples = synthesise({ lengthS: bars.length * barS + RING_OUT_S, notes: [...melody, ...accompaniment] });
  for (const [bar, tonesHz] of chords.entries()) {
    for (const hz of tonesHz.slice(1)) addSustainedTone(samples, hz, bar * barS, barS);
  }
  return fadeOut(addReverb(samples));
}

/** Plays the tones of a chord one after another, as `ARPEGGIO` orders them. */
const createArpeggio = (tonesHz: readonly number[], atS: number, beatS: number, halfBeats: number): Note[] =>
  ARPEGGIO.slice(0, halfBeats).flatMap((toneFromTop, halfBeat): Note[] => {
    if (toneFromTop === undefined) return [];
    const hz = tonesHz[tonesHz.length - 1 - toneFromTop];
    return [{ atS: atS + (halfBeat * beatS) / 2, hz, decayS: 3 * beatS, gain: GAINS.arpeggio }];
  });

/** Adds a soft tone that fades in at the start of its bar and fades out during the next one. */
function addSustainedTone(samples: Float32Array, hz: number, atS: number, lengthS: number): void {
  const first = Math.round(atS * RATE_HZ);
  for (let i = 0; i < (lengthS + SUSTAINED.swellS) * RATE_HZ; i++) {
    const t = i / RATE_HZ;
    const volume = Math.min(1, t / SUSTAINED.swellS, (lengthS + SUSTAINED.swellS - t) / SUSTAINED.swellS);
    const phase = 2 * Math.PI * hz * t;
    samples[first + i] += GAINS.sustained * volume * (Math.sin(phase) + Math.sin(phase * SUSTAINED.detuning));
  }
}

/** Adds reverberation. Each echo has weaker high frequencies than the one before. */
function addReverb(dry: Float32Array): Float32Array {
  const wet = dry.slice();
  for (const delayS of REVERB.delaysS) {
    const delayLine = new Float32Array(Math.round(delayS * RATE_HZ));
    let echo = 0;
    for (let i = 0; i < dry.length; i++) {
      const position = i % delayLine.length;
      echo += REVERB.damping * (delayLine[position] - echo);
      delayLine[position] = dry[i] + REVERB.feedback * echo;
      wet[i] += REVERB.share * echo;
    }
  }
  return wet;
}

const fadeOut = (samples: Float32Array): Float32Array =>
  samples.map((sample, i) => sample * Math.min(1, (samples.length - i) / (RING_OUT_S * RATE_HZ)) ** 2);
