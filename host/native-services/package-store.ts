import { createHash } from 'node:crypto';
import { createReadStream } from 'node:fs';
import { copyFile, mkdir, readdir, readFile, rename, rm, stat, writeFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { pipeline } from 'node:stream/promises';
import { AIRPORT_CODES } from '../../app/src/core/capabilities';
import { MANIFEST, type PackageFile, type PackageManifest, readManifest, totalBytes } from './package-manifest';
import { Refusal } from './refusal';

/**
 * Name of the package with the vehicle models that all airports share. All other packages are named by their airport's
 * ICAO code.
 */
export const VEHICLES = 'VEHICLES';

/**
 * The record of a package on the device. `version` is the installed version. `opened` is the last version with which an
 * airport scene has started. It is kept, so that the app can return to it if the installed version does not start.
 */
type InstallRecord = { version?: string | undefined; opened?: string | undefined };

type PackageFolders = { publishedFolder: string; deviceFolder: string };

export type MapPackage = { folder: string; manifest: PackageManifest; isComplete: boolean };

/**
 * Creates the store for map packages. `publishedFolder` has the packages that can be installed. `deviceFolder` has the
 * installed ones: a folder for each package, with `versions/`, `staged/` (downloaded but not yet installed) and a
 * record of the current version.
 */
export function createPackageStore({ publishedFolder, deviceFolder }: PackageFolders) {
  function checkPackageName(packageName: string): string {
    if (packageName !== VEHICLES && !(AIRPORT_CODES as readonly string[]).includes(packageName))
      throw new Refusal('不支援的機場。', 404, 'UNKNOWN_AIRPORT');
    return packageName;
  }

  const publishedPackageFolder = (packageName: string) => join(publishedFolder, checkPackageName(packageName));
  const devicePackageFolder = (packageName: string) => join(deviceFolder, checkPackageName(packageName));
  const versionFolder = (packageName: string, version: string) =>
    join(devicePackageFolder(packageName), 'versions', version);
  const stagingFolder = (packageName: string, version: string) =>
    join(devicePackageFolder(packageName), 'staged', version);

  async function readRecord(packageName: string): Promise<InstallRecord> {
    const file = join(devicePackageFolder(packageName), 'record.json');
    try {
      return JSON.parse(await readFile(file, 'utf8'));
    } catch {
      return {};
    }
  }

  async function writeRecord(packageName: string, next: InstallRecord): Promise<void> {
    const file = join(devicePackageFolder(packageName), 'record.json');
    await writeFile(`${file}.new`, JSON.stringify(next));
    await rename(`${file}.new`, file);
  }

  const readPublishedManifest = (packageName: string) => readManifest(publishedPackageFolder(packageName), packageName);

  const readPublished = (packageName: string): Promise<MapPackage | undefined> =>
    readPackage(publishedPackageFolder(packageName), packageName);

  async function readInstalled(packageName: string): Promise<MapPackage | undefined> {
    const { version } = await readRecord(packageName);
    return version ? readPackage(versionFolder(packageName, version), packageName) : undefined;
  }

  /** Returns the published manifest. Throws an error if it has another version than the requested one. */
  async function readRequestedManifest(packageName: string, version: unknown): Promise<PackageManifest> {
    const manifest = await readPublishedManifest(packageName);
    if (!manifest) throw new Refusal('目前沒有這座機場的下載資料，請稍後重試。', 404, 'NOT_PUBLISHED');
    if (version !== manifest.packageVersion)
      throw new Refusal('地圖版本已更新，請重新檢查更新後再下載。', 409, 'OUTDATED_VERSION');
    return manifest;
  }

  /** Returns all files of a version. `staged` is true if a file is already downloaded. */
  async function listFilesWithDownloadState(packageName: string, manifest: PackageManifest) {
    const folder = stagingFolder(packageName, manifest.packageVersion);
    return Promise.all(
      manifest.files.map(async (file) => ({
        path: file.path,
        bytes: file.bytes,
        staged: await hasSize(join(folder, file.path), file),
      })),
    );
  }

  /** Returns the files to download for a version, the latest by default. */
  async function planDownload(packageName: string, version?: string) {
    const manifest =
      version === undefined
        ? await readPublishedManifest(packageName)
        : await readRequestedManifest(packageName, version);
    if (!manifest) return null;
    const installed = await readInstalled(packageName);
    const isInstalled = installed?.isComplete === true && hasSameContent(installed.manifest, manifest);
    return {
      packageVersion: manifest.packageVersion,
      installed: isInstalled,
      files: isInstalled ? [] : await listFilesWithDownloadState(packageName, manifest),
    };
  }

  /** Copies one file to the staging folder. The copy has a temporary name until it is complete. */
  async function downloadFile(packageName: string, version: unknown, path: unknown): Promise<void> {
    const manifest = await readRequestedManifest(packageName, version);
    const file = manifest.files.find((one) => one.path === path);
    if (!file) throw new Refusal(`地圖資料沒有這個檔案：${path}`, 404, 'FILE_NOT_FOUND');
    const target = join(stagingFolder(packageName, manifest.packageVersion), file.path);
    await mkdir(dirname(target), { recursive: true });
    const partialFile = `${target}.part`;
    try {
      await copyFile(join(publishedPackageFolder(packageName), file.path), partialFile);
      await rename(partialFile, target);
    } catch (error) {
      await rm(partialFile, { force: true });
      if ((error as NodeJS.ErrnoException).code !== 'ENOENT') throw error;
      throw new Refusal('下載來源缺少檔案，請稍後重試。', 502, 'SOURCE_INCOMPLETE');
    }
  }

  /**
   * Compares all downloaded files with their digests. If they match, writes the manifest, without which the package
   * cannot be installed.
   */
  async function verifyAndFinishDownload(packageName: string, version: unknown): Promise<void> {
    const manifest = await readRequestedManifest(packageName, version);
    const folder = stagingFolder(packageName, manifest.packageVersion);
    for (const { path, sha256 } of manifest.files) {
      if ((await digestOf(join(folder, path))) === sha256) continue;
      await rm(join(folder, path), { force: true }); // the next attempt downloads it again
      throw new Refusal('檔案檢查未通過，請重試下載。', 422, 'DIGEST_MISMATCH');
    }
    await mkdir(folder, { recursive: true }); // a package without files has no folder yet
    await writeFile(join(folder, MANIFEST), JSON.stringify(manifest));
  }

  /** Makes a downloaded version the installed one. Keeps the version that was opened last, for a rollback. */
  async function install(packageName: string, version: unknown): Promise<void> {
    const { packageVersion } = await readRequestedManifest(packageName, version);
    const download = await readPackage(stagingFolder(packageName, packageVersion), packageName);
    if (!download?.isComplete) throw new Refusal('下載尚未完成，請繼續下載。', 409, 'INCOMPLETE');

    const target = versionFolder(packageName, packageVersion);
    await mkdir(dirname(target), { recursive: true });
    await rm(target, { recursive: true, force: true }); // an earlier copy of the same version may be damaged
    await rename(download.folder, target);

    const { opened: lastOpenedVersion } = await readRecord(packageName);
    await writeRecord(packageName, { version: packageVersion, opened: lastOpenedVersion });
    await rm(join(devicePackageFolder(packageName), 'staged'), { recursive: true, force: true });
    await removeVersionsExcept(packageName, [packageVersion, lastOpenedVersion]);
  }

  async function removeVersionsExcept(
    packageName: string,
    keptVersions: readonly (string | undefined)[],
  ): Promise<void> {
    for (const version of await readdir(join(devicePackageFolder(packageName), 'versions'))) {
      if (keptVersions.includes(version)) continue;
      await rm(versionFolder(packageName, version), { recursive: true, force: true });
    }
  }

  /**
   * Called when a page has opened the 3D scene with the installed version. Records that, and deletes all other
   * versions, which were only kept for a rollback.
   */
  async function keepOnlyOpenedVersion(packageName: string): Promise<void> {
    const { version } = await readRecord(packageName);
    if (!version) return; // without an installed version, the page has used the published package
    await writeRecord(packageName, { version, opened: version });
    await removeVersionsExcept(packageName, [version]);
  }

  /**
   * Switches a package back to the last version with which a page has opened the 3D scene. Does nothing if there is
   * none, or if it is the installed version.
   */
  async function rollback(packageName: string): Promise<void> {
    const { version, opened: lastOpenedVersion } = await readRecord(packageName);
    if (!version || !lastOpenedVersion || lastOpenedVersion === version) return;
    const lastOpened = await readPackage(versionFolder(packageName, lastOpenedVersion), packageName);
    if (!lastOpened?.isComplete) return;
    await writeRecord(packageName, { version: lastOpenedVersion, opened: lastOpenedVersion });
    await removeVersionsExcept(packageName, [lastOpenedVersion]);
  }

  /** Removes a package. If no airport has one any more, also removes the vehicle models that all airports share. */
  async function remove(packageName: string): Promise<void> {
    await rm(devicePackageFolder(packageName), { recursive: true, force: true });
    const airportPackages = await Promise.all(AIRPORT_CODES.map(readInstalled));
    const isAnyInstalled = airportPackages.some((installed) => installed !== undefined);
    if (!isAnyInstalled) await rm(devicePackageFolder(VEHICLES), { recursive: true, force: true });
  }

  /**
   * Returns the size of all installed versions (`storedBytes`), and of the files that are downloaded but not yet
   * installed (`stagedBytes`).
   */
  async function measureUsage(packageName: string): Promise<{ storedBytes: number; stagedBytes: number }> {
    const versions = await readdir(join(devicePackageFolder(packageName), 'versions')).catch(() => []);
    let storedBytes = 0;
    for (const version of versions) {
      const manifest = await readManifest(versionFolder(packageName, version), packageName);
      if (manifest) storedBytes += totalBytes(manifest);
    }
    const publishedManifest = await readPublishedManifest(packageName);
    const files = publishedManifest ? await listFilesWithDownloadState(packageName, publishedManifest) : [];
    let stagedBytes = 0;
    for (const { staged, bytes } of files) if (staged) stagedBytes += bytes;
    return { storedBytes, stagedBytes };
  }

  return {
    readPublishedManifest,
    readPublished,
    readInstalled,
    planDownload,
    downloadFile,
    verifyAndFinishDownload,
    install,
    markOpened: keepOnlyOpenedVersion,
    rollback,
    remove,
    measureUsage,
  };
}

/** Returns the package in a folder, or undefined if there is no valid manifest. */
async function readPackage(folder: string, packageName: string): Promise<MapPackage | undefined> {
  const manifest = await readManifest(folder, packageName);
  if (!manifest) return undefined;
  const arePresent = await Promise.all(manifest.files.map((file) => hasSize(join(folder, file.path), file)));
  return { folder, manifest, isComplete: arePresent.every(Boolean) };
}

/** Whether a file exists and has the size that the manifest says. */
const hasSize = async (path: string, { bytes }: PackageFile): Promise<boolean> =>
  (await stat(path).catch(() => undefined))?.size === bytes;

const hasSameContent = (a: PackageManifest, b: PackageManifest): boolean =>
  a.packageVersion === b.packageVersion && JSON.stringify(a.files) === JSON.stringify(b.files);

/** Returns the SHA-256 digest of a file, or undefined if it cannot be read. */
async function digestOf(path: string): Promise<string | undefined> {
  const hash = createHash('sha256');
  try {
    await pipeline(createReadStream(path), hash);
  } catch {
    return undefined;
  }
  return hash.digest('hex');
}
