import type { Note, Sound } from './synthesiser';

/**
 * The melody has one entry for each beat, and the bass one for every four beats: a tone such as "F#4", "-" to hold the
 * previous tone, or "." for a rest.
 */
type Tune = { beatS: number; melody: string; bass: string };

const SEMITONES = 'C.D.EF.G.A.B';
const A4 = { hz: 440, semitone: 57 }; // semitones from C0
const RING_OUT_S = 1.8;
const BASS_BEATS = 4;

// Our own tunes, each in a different key and rhythm. None is an operator's.
const TUNES: Record<string, Tune> = {
  'metro/taoyuan-arrival': {
    beatS: 0.27,
    melody: 'D5 A4 E5 F#5 A5 - F#5 - G5 D5 B4 E5 F#5 - - - D5 A4 E5 F#5 B5 - A5 - G5 E5 C#5 E5 D5 - - -',
    bass: 'D3 F#3 G3 A3 B3 G3 A3 D3',
  },
  'metro/kaohsiung-arrival': {
    beatS: 0.24,
    melody: 'A4 C5 F5 - G5 F5 D5 - A#4 D5 G5 - A5 G5 E5 - F5 A5 C6 - A#5 G5 E5 G5 F5 - - -',
    bass: 'F3 D3 G3 C3 F3 C3 F3',
  },
  'metro/kaohsiung-red-departure': {
    beatS: 0.2,
    melody: 'G4 B4 D5 A5 G5 - E5 F#5 G5 D5 B5 - G5 - - -',
    bass: 'G3 C4 D4 G3',
  },
  'metro/kaohsiung-orange-departure': {
    beatS: 0.22,
    melody: 'A5 E5 C#5 E5 F#5 - D5 B4 E5 G#5 B5 - A5 - - -',
    bass: 'A3 D3 E3 A3',
  },
  'metro/taipei-bl-arrival': {
    beatS: 0.21,
    melody: 'E5 . B4 E5 G#5 F#5 . C#5 A4 . E5 A5 G#5 - - - E5 . B4 E5 B5 A5 . F#5 G#5 E5 F#5 D#5 E5 - - -',
    bass: 'E3 F#3 A3 B3 C#4 A3 B3 E3',
  },
  'metro/taipei-r-arrival': {
    beatS: 0.33,
    melody: 'G4 - D#5 D5 C5 - G5 - G#5 G5 F5 C5 D5 - - - D#5 G5 A#5 F5 D#5 - - -',
    bass: 'D#3 C3 G#3 A#3 A#3 D#3',
  },
  'metro/taipei-g-arrival': {
    beatS: 0.25,
    melody: 'A5 G5 D5 - E5 G5 C5 - D5 E5 A4 C5 D5 - - - A5 C6 G5 - E5 A5 D5 E5 C5 - - -',
    bass: 'F3 C3 A3 G3 F3 G3 C3',
  },
  'metro/taipei-o-arrival': {
    beatS: 0.19,
    melody: 'F5 - - D5 A#4 - C5 D5 G5 - - D#5 C5 - - - F5 - - A5 A#5 - G5 D#5 D5 - C5 - A#4 - - -',
    bass: 'A#3 G3 D#3 F3 D3 D#3 F3 A#3',
  },
  'hsr-departure': { beatS: 0.3, melody: 'B4 F#5 D#5 B5 G#5 - E5 C#5 F#5 - A#5 - B5 - - -', bass: 'B3 E3 F#3 B3' },
};

/** Buzzers with one or two alternating tones, which cannot be mistaken for music. */
const WARNINGS: Record<string, { tonesHz: number[]; everyS: number; holdS: number; count: number }> = {
  'metro/taoyuan-door-closing': { tonesHz: [1175], everyS: 0.36, holdS: 0.19, count: 12 },
  'metro/taipei-departure': { tonesHz: [1319, 988], everyS: 0.16, holdS: 0.14, count: 24 },
};

/** Returns the frequency of a tone such as "F#4" in hertz. */
export function frequencyOf(tone: string): number {
  const octave = Number(tone.at(-1));
  const semitone = 12 * octave + SEMITONES.indexOf(tone[0]) + (tone.includes('#') ? 1 : 0);
  return A4.hz * 2 ** ((semitone - A4.semitone) / 12);
}

/** Converts a voice in the notation of `Tune` to notes. */
export function notesOf(voice: string, beatS: number, gain: number): Note[] {
  const beats = voice.split(' ');
  return beats.flatMap((beat, index) => {
    if (beat === '-' || beat === '.') return [];
    let lengthBeats = 1;
    while (beats[index + lengthBeats] === '-') lengthBeats++;
    return [{ atS: 0.02 + index * beatS, hz: frequencyOf(beat), decayS: 0.7 + lengthBeats * beatS, gain }];
  });
}

export const railSounds: readonly Sound[] = [
  ...Object.entries(TUNES).map(([name, { beatS, melody, bass }]) => ({
    path: `audio/${name}.mp3`,
    lengthS: melody.split(' ').length * beatS + RING_OUT_S,
    notes: [...notesOf(melody, beatS, 1), ...notesOf(bass, beatS * BASS_BEATS, 0.55)],
  })),
  ...Object.entries(WARNINGS).map(([name, { tonesHz, everyS, holdS, count }]) => ({
    path: `audio/${name}.mp3`,
    lengthS: count * everyS + 0.5,
    notes: Array.from({ length: count }, (_, index) => ({
      atS: 0.02 + index * everyS,
      hz: tonesHz[index % tonesHz.length],
      holdS,
      decayS: 0.03,
      gain: 1,
    })),
  })),
];
