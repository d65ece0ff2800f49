import { createHash } from 'node:crypto';

/**
 * Returns the SHA-256 hash of `content` as JSON. Tables in the scenes' code store the hash of their source data, so
 * that a test notices when they are out of date.
 */
export const digestOf = (content: unknown): string =>
  createHash('sha256').update(JSON.stringify(content)).digest('hex');
