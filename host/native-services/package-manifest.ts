import { readFile } from 'node:fs/promises';
import { join } from 'node:path';

export type PackageFile = {
  path: string;
  /** Path of the API request whose response this file replaces in the app. */
  apiPath?: string;
  bytes: number;
  sha256: string;
  /**
   * Only for sounds. Announcements refer to the sound by its `id`. `resource` is the path of the same sound on the
   * website. The app plays this downloaded file instead.
   */
  audio?: { id: string; resource?: string; mime: string };
};

export type PackageManifest = {
  /** The package's name: the code of its airport, or "VEHICLES". */
  icao: string;
  packageVersion: string;
  rendererContract: string;
  files: PackageFile[];
};

export const MANIFEST = 'manifest.json';

const SAFE_NAME = /^[\w][\w.-]{0,79}$/;

/** Returns the manifest in a folder, or undefined if there is none or any part of it is invalid. */
export async function readManifest(folder: string, packageName: string): Promise<PackageManifest | undefined> {
  let manifest: PackageManifest;
  try {
    manifest = JSON.parse(await readFile(join(folder, MANIFEST), 'utf8'));
  } catch {
    return undefined;
  }
  const isValid =
    manifest?.icao === packageName &&
    SAFE_NAME.test(manifest.packageVersion) &&
    typeof manifest.rendererContract === 'string' &&
    Array.isArray(manifest.files) &&
    manifest.files.every(isValidFile);
  return isValid ? manifest : undefined;
}

/** Whether an entry is valid. Its path becomes a file name on this computer, so it must not lead out of the folder. */
function isValidFile(file: PackageFile): boolean {
  return (
    typeof file?.path === 'string' &&
    file.path !== MANIFEST &&
    file.path.split('/').every((name) => SAFE_NAME.test(name)) &&
    Number.isSafeInteger(file.bytes) &&
    /^[0-9a-f]{64}$/.test(file.sha256)
  );
}

export const totalBytes = ({ files }: PackageManifest): number => files.reduce((sum, { bytes }) => sum + bytes, 0);
