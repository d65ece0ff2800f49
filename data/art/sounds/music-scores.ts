/**
 * A piece of music. Each bar has a chord, from its lowest tone upwards, and a melody with one entry for each beat: a
 * tone such as "F#4", "-" to hold the previous tone, or "." for a rest.
 */
export type Score = {
  id: string;
  title: string;
  beatS: number;
  bars: readonly (readonly [chord: string, melody: string])[];
};

// Our own compositions. Each has a theme, a middle part and the theme again, and ends on the tonic chord.
// biome-ignore format: four bars to a line
export const SCORES: readonly Score[] = [
  {
    id: 'morning-apron', title: '晨光機坪', beatS: 0.86,
    bars: [
      ['C3 G3 B3 E4', 'E5 - G5 D5'], ['A2 E3 G3 C4', 'C5 - - E5'], ['F2 C3 A3 E4', 'A5 - G5 E5'], ['G2 D3 B3 D4', 'D5 - - .'],
      ['C3 G3 B3 E4', 'E5 - G5 B5'], ['A2 E3 G3 C4', 'A5 - E5 C5'], ['D3 A3 C4 F4', 'D5 F5 E5 C5'], ['G2 D3 B3 D4', 'B4 - D5 .'],
      ['F2 C3 A3 E4', 'A4 C5 E5 A5'], ['E3 G3 B3 D4', 'G5 - - B4'], ['D3 A3 C4 F4', 'A4 D5 F5 A5'], ['G2 D3 B3 D4', 'G5 - F5 D5'],
      ['C3 G3 B3 E4', 'E5 - G5 D5'], ['F2 C3 A3 E4', 'C5 - A4 C5'], ['G2 D3 B3 F4', 'D5 - B4 -'], ['C3 G3 C4 E4', 'C5 - - -'],
    ],
  },
  {
    id: 'over-the-strait', title: '海峽上空', beatS: 0.92,
    bars: [
      ['F2 C3 A3', 'C5 - A4'], ['D3 F3 C4', 'F5 - E5'], ['A#2 F3 D4', 'D5 - F5'], ['C3 G3 E4', 'C5 - .'],
      ['F2 C3 A3', 'C5 F5 G5'], ['A2 E3 C4', 'A5 - E5'], ['A#2 F3 D4', 'F5 D5 A#4'], ['C3 G3 E4', 'G4 - .'],
      ['D3 F3 A3', 'A4 D5 F5'], ['A2 E3 C4', 'E5 - C5'], ['G2 D3 A#3', 'A#4 D5 G5'], ['C3 G3 A#3', 'E5 - G5'],
      ['F2 C3 A3', 'A5 - F5'], ['D3 F3 C4', 'F5 - E5'], ['A#2 F3 D4', 'D5 - F5'], ['A2 F3 C4', 'C5 - A4'],
      ['G2 D3 A#3', 'A#4 - D5'], ['C3 G3 A#3', 'C5 - E5'], ['A#2 F3 D4', 'F5 - D5'], ['F2 C3 A3', 'F5 - -'],
    ],
  },
  {
    id: 'runway-lights', title: '夜航燈火', beatS: 1,
    bars: [
      ['D3 A3 E4 F#4', '. F#5 E5 A4'], ['B2 F#3 A3 D4', 'B4 - D5 -'], ['G2 D3 B3 F#4', '. B4 D5 F#5'], ['A2 E3 A3 C#4', 'E5 - - .'],
      ['D3 A3 E4 F#4', '. F#5 A5 B5'], ['F#2 C#3 A3 E4', 'A5 - E5 -'], ['E3 G3 B3 D4', 'G5 F#5 E5 B4'], ['A2 E3 A3 C#4', 'C#5 - E5 .'],
      ['B2 F#3 A3 D4', 'F#5 - B5 A5'], ['G2 D3 B3 F#4', 'F#5 - D5 B4'], ['D3 A3 E4 F#4', '. F#5 E5 A4'], ['G2 D3 B3 F#4', 'B4 - D5 -'],
      ['A2 E3 G3 C#4', 'E5 - C#5 -'], ['D3 A3 D4 F#4', 'D5 - - -'],
    ],
  },
];
