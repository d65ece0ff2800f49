/*
 * Computes digests, and replaces a folder of sounds together with the JSON list that describes
 * them.
 */
import { createHash } from 'node:crypto';
import { mkdirSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { LIST_NAME } from '../../sounds/made-sounds';
import { ROOT } from '../files';

/**
 * Speech clips use the first 8 hex digits in their ids, so another algorithm would rename those
 * files.
 */
export const sha256 = (content: string | Uint8Array): string => createHash('sha256').update(content).digest('hex');

/** Replaces the sounds in a folder, and writes a list of them with their digests. */
export function writeSoundFolder(
  folder: string,
  extension: string,
  sounds: readonly { id: string; bytes: Uint8Array }[],
): void {
  // Removes sounds whose id is no longer in `sounds`; `force` tolerates a missing folder.
  rmSync(join(ROOT, folder), { recursive: true, force: true });
  mkdirSync(join(ROOT, folder), { recursive: true });
  for (const { id, bytes } of sounds) writeFileSync(join(ROOT, folder, `${id}.${extension}`), bytes);
  const list = sounds.map(({ bytes, ...record }) => ({ ...record, sha256: sha256(bytes) }));
  writeFileSync(join(ROOT, folder, LIST_NAME), `${JSON.stringify(list, null, 2)}\n`);
}
