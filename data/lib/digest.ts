import { createHash } from 'node:crypto';

/** Returns a hash of the data from which a table was made. */
export const digestOf = (content: unknown): string =>
  createHash('sha256').update(JSON.stringify(content)).digest('hex');
