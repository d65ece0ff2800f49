import { createPrivateKey, createPublicKey, generateKeyPairSync, type KeyObject } from 'node:crypto';
import { existsSync, linkSync, mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';

/**
 * Names of the two keys for signing map packages. The app trusts both, so that the second can replace the first without
 * a new version of the app.
 */
const KEY_NAMES = ['desktop-a', 'desktop-b'] as const;

/** `keyId` is the name of the key that signs map packages at present. `trustedKeys` has the public keys by name. */
export type PublicKeys = { keyId: string; trustedKeys: Record<string, string> };

/**
 * Returns the public P-256 keys for checking the signatures of map packages, in base64 (SubjectPublicKeyInfo). Creates
 * the private keys at the first call.
 */
export function loadPublicKeys(folder: string): PublicKeys {
  mkdirSync(folder, { recursive: true });
  const trustedKeys: Record<string, string> = {};
  for (const name of KEY_NAMES) {
    const privateKey = loadOrCreateKey(join(folder, `${name}.pem`));
    trustedKeys[name] = createPublicKey(privateKey).export({ type: 'spki', format: 'der' }).toString('base64');
  }
  return { keyId: KEY_NAMES[0], trustedKeys };
}

/** Returns the private key in a file. If the file is missing or incomplete, creates a new key. */
function loadOrCreateKey(file: string): KeyObject {
  if (!existsSync(file)) createKey(file);
  const storedKey = parseKey(readFileSync(file));
  if (storedKey) return storedKey;
  rmSync(file); // the file is incomplete, for example because the computer was switched off while it was written
  createKey(file);
  return createPrivateKey(readFileSync(file));
}

function parseKey(pem: Buffer): KeyObject | undefined {
  try {
    return createPrivateKey(pem);
  } catch {
    return undefined;
  }
}

/** Writes a new private key to a file, unless another host has created the file in the meantime. */
function createKey(file: string): void {
  const { privateKey } = generateKeyPairSync('ec', { namedCurve: 'P-256' });
  // Write the key to a temporary file first. Otherwise another host that starts at the same time could read an
  // incomplete key.
  const temporaryFile = `${file}.${process.pid}`;
  try {
    writeFileSync(temporaryFile, privateKey.export({ type: 'pkcs8', format: 'pem' }), { mode: 0o600 });
    linkSync(temporaryFile, file);
  } catch (error) {
    const hasOtherHostCreatedIt = (error as NodeJS.ErrnoException).code === 'EEXIST'; // both hosts use that key
    if (!hasOtherHostCreatedIt) throw error;
  } finally {
    rmSync(temporaryFile, { force: true });
  }
}
