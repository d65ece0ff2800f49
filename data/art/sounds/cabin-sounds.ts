/*
 * Lists the cabin's two sounds as data, which `makeSounds` synthesises and writes to each `path`.
 */
import type { Sound } from './synthesiser';

/**
 * `lengthS` includes time for the last note to fade: the chime's starts at 1.22 s and has 2.58 s
 * left.
 */
export const cabinSounds: readonly Sound[] = [
  {
    path: 'audio/airplane-beep.mp3', // the "fasten seat belts" tone of a cabin
    lengthS: 2.6,
    notes: [
      { atS: 0.02, hz: 587.33, decayS: 0.9, gain: 1 },
      { atS: 0.5, hz: 440, decayS: 1.2, gain: 0.9 },
    ],
  },
  {
    path: 'audio/boarding-chime.mp3',
    lengthS: 3.8,
    notes: [
      { atS: 0.02, hz: 523.25, decayS: 1.1, gain: 0.9 },
      { atS: 0.42, hz: 659.26, decayS: 1.1, gain: 0.9 },
      { atS: 0.82, hz: 783.99, decayS: 1.2, gain: 0.9 },
      { atS: 1.22, hz: 1046.5, decayS: 1.8, gain: 1 },
    ],
  },
];
