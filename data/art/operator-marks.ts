import sharp from 'sharp';
import type { OperatorCode } from '../../app/src/journeys/transit/identity';
import { writeStatic } from './files';

const SIZE_PX = 80; // shown at 20 px, on screens with up to four times the density

// Our own badges for the operators, not copies of their logos. The letters are strokes in a box of 10 × 14, so that no
// font is needed.
const LETTERS = {
  A: 'M0 14L5 0L10 14M2 9.5H8',
  C: 'M9.5 2.5C7 -1.5 0 -1 0 7S7 15.5 9.5 11.5',
  H: 'M0.5 0V14M9.5 0V14M0.5 7H9.5',
  K: 'M0.5 0V14M9.5 0L1 8.5M4 6L10 14',
  N: 'M0.5 14V0L9.5 14V0',
  P: 'M0.5 14V0H5.5C11 0 11 8 5.5 8H0.5',
  R: 'M0.5 14V0H5.5C10.5 0 10.5 7.5 5.5 7.5H0.5M5 7.5L10 14',
  S: 'M9 2C6.5 -1.2 0.5 -0.5 0.5 3.6C0.5 8 9.5 5.8 9.5 10.4C9.5 14.5 3 15.2 0.3 11.8',
  T: 'M0 0H10M5 0V14',
};

const MARKS: Record<OperatorCode, { letters: (keyof typeof LETTERS)[]; color: string }> = {
  TRTC: { letters: ['T', 'P'], color: '#0079a9' },
  TRA: { letters: ['T', 'R'], color: '#1c3f86' },
  THSR: { letters: ['H', 'S'], color: '#d4560f' },
  TYMC: { letters: ['A'], color: '#8246af' },
  KRTC: { letters: ['K'], color: '#0a8496' },
  TMRT: { letters: ['T', 'C'], color: '#4c8c1e' },
  NTMC: { letters: ['N', 'T'], color: '#a87600' },
};

const LETTER_WIDTH = 10;
const LETTER_PITCH = 15; // from the start of one letter to the start of the next

export async function drawOperatorMarks(log: (line: string) => void): Promise<void> {
  for (const [code, { letters, color }] of Object.entries(MARKS)) {
    const scale = letters.length > 1 ? 1.1 : 1.45;
    const width = LETTER_WIDTH + LETTER_PITCH * (letters.length - 1);
    const strokes = letters.map(
      (letter, index) => `<path d="${LETTERS[letter]}" transform="translate(${index * LETTER_PITCH} 0)"/>`,
    );
    const drawing = `<svg xmlns="http://www.w3.org/2000/svg" width="${SIZE_PX}" height="${SIZE_PX}" viewBox="-20 -20 40 40">
      <rect x="-20" y="-20" width="40" height="40" rx="10" fill="${color}"/>
      <g transform="scale(${scale}) translate(${-width / 2} -7)" fill="none" stroke="#fff" stroke-width="3" stroke-linecap="round" stroke-linejoin="round">${strokes.join('')}</g></svg>`;
    writeStatic(`transport-logos/${code}.png`, await sharp(Buffer.from(drawing)).png({ palette: true }).toBuffer());
  }
  log('operators: seven marks');
}
