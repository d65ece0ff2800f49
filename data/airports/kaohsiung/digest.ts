import { createHash } from 'node:crypto';

/** Tells a reader of a table from which data it was made. */
export const digestOf = (content: unknown): string =>
  createHash('sha256').update(JSON.stringify(content)).digest('hex');
