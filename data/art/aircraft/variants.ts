/*
 * Assigns to each illustration key the model to render and the changes that turn it into that
 * aircraft. The record type makes the compiler demand an entry for every key, so a new
 * illustration needs a line here. Several keys can share one model without changes, such as the
 * four that use B752F; their pictures then differ at most in the height of the frame.
 */
import type { IllustrationKey } from '../../../app/src/aircraft-card-art/table';

/**
 * `lengthM` is the final length, not an addition; without it the fuselage keeps the model's
 * length. The renderer passes on the difference: for a model of 60 m, 61.21 adds 1.21 m, about
 * 0.67 m of it ahead of the wing and 0.54 m behind. A smaller value shortens the fuselage. The
 * names in `extra` must also be keys of `addExtra`, which is indexed with them.
 */
export type Variant = {
  /** Designator of the aircraft model that is rendered. */
  type: string;
  /** Fuselage length in metres, if it differs from the model's. */
  lengthM?: number;
  /** A part that the model lacks. */
  extra?: 'tailEngine' | 'highWing';
};

// The lengths are from the manufacturers' airport planning documents.
export const variants: Readonly<Record<IllustrationKey, Variant>> = {
  '737-700': { type: 'B737', lengthM: 33.63 },
  '737-800': { type: 'B738' },
  '737-MAX-8': { type: 'B38M' },
  '737-MAX-9': { type: 'B39M' },
  '747-400': { type: 'B744' },
  '747-400F': { type: 'B744F' },
  '747-400LCF-Dreamlifter': { type: 'BLCF' },
  '747-8F': { type: 'B748F' },
  '747-8I': { type: 'B748' },
  '767-300F': { type: 'B763F' },
  '777-300ER': { type: 'B77W' },
  '777F': { type: 'B77F' },
  '787-8': { type: 'B788', lengthM: 56.72 },
  '787-9': { type: 'B789' },
  'A300-600ST-Beluga': { type: 'A3ST' },
  A319: { type: 'A319', lengthM: 33.84 },
  A320ceo: { type: 'A320' },
  A320neo: { type: 'A20N' },
  A321ceo: { type: 'A321', lengthM: 44.51 },
  A321neo: { type: 'A21N', lengthM: 44.51 },
  'A330-200': { type: 'A332', lengthM: 58.82 },
  'A330-300': { type: 'A333' },
  'A330-743L-BelugaXL': { type: 'A337' },
  'A330-900neo': { type: 'A339' },
  'A340-200': { type: 'A342', lengthM: 59.4 },
  'A340-300': { type: 'A343' },
  'A340-500': { type: 'A345', lengthM: 67.93 },
  'A340-600': { type: 'A346' },
  'A350-1000': { type: 'A35K', lengthM: 73.79 },
  'A350-900': { type: 'A359' },
  'ATR-72-600': { type: 'AT76' },
  'An-124-Ruslan': { type: 'B744F', lengthM: 69.1, extra: 'highWing' },
  'C-130H-Hercules': { type: 'C130' },
  'DHC-6-Twin-Otter': { type: 'DHC6' },
  E190: { type: 'E190' },
  'MD-11F': { type: 'B77F', lengthM: 61.21, extra: 'tailEngine' },
  'A380-800': { type: 'A388' },
  '757-200': { type: 'B752' },
  '757-300': { type: 'B753', lengthM: 54.43 },
  '757-200PF': { type: 'B752F' },
  '757-200SF': { type: 'B752F' },
  '757-200PCF': { type: 'B752F' },
  '757-200M': { type: 'B752F' },
  '767-200': { type: 'B762', lengthM: 48.51 },
  '767-200ER': { type: 'B762', lengthM: 48.51 },
  '767-300': { type: 'B763' },
  '767-300ER': { type: 'B763' },
  '767-400ER': { type: 'B764', lengthM: 61.37 },
  '767-200BDSF': { type: 'B763F', lengthM: 48.51 },
  '767-300BDSF': { type: 'B763F' },
  '767-300BCF': { type: 'B763F' },
};
