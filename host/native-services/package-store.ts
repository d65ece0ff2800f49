import { createHash } from 'node:crypto';
import { createReadStream } from 'node:fs';
import { copyFile, mkdir, readdir, readFile, rename, rm, stat, writeFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { pipeline } from 'node:stream/promises';
import { AIRPORT_CODES } from '../../app/src/core/capabilities';
import { MANIFEST, type PackageFile, type PackageManifest, readManifest, totalBytes } from './package-manifest';
import { Refusal } from './refusal';

/** Name of the package with the vehicle models that all airports share. */
export const VEHICLES = 'VEHICLES';

/** `version` is the installed version. `opened` is the last version with which an airport scene has started. */
type InstallRecord = { version?: string; opened?: string };

export type Installed = { folder: string; manifest: PackageManifest; isComplete: boolean };

/**
 * Creates the store for map packages. `published` is the folder of the packages that can be installed. `device` is the
 * folder of the installed ones. It has a folder for each package, with `versions/`, `staged/` (downloaded but not yet
 * installed) and a record of the current version.
 */
export function createPackageStore({ published, device }: { published: string; device: string }) {
  function checkAirport(airport: string): string {
    if (airport !== VEHICLES && !(AIRPORT_CODES as readonly string[]).includes(airport))
      throw new Refusal(404, '不支援的機場。', 'UNKNOWN_AIRPORT');
    return airport;
  }

  const folderOf = (airport: string) => join(device, checkAirport(airport));
  const readOffered = (airport: string) => readManifest(join(published, checkAirport(airport)), airport);

  async function readRecord(airport: string): Promise<InstallRecord> {
    const file = join(folderOf(airport), 'record.json');
    try {
      return JSON.parse(await readFile(file, 'utf8'));
    } catch {
      return {};
    }
  }

  async function writeRecord(airport: string, next: InstallRecord): Promise<void> {
    const file = join(folderOf(airport), 'record.json');
    await writeFile(`${file}.new`, JSON.stringify(next));
    await rename(`${file}.new`, file);
  }

  async function openPackage(folder: string, airport: string): Promise<Installed | undefined> {
    const manifest = await readManifest(folder, airport);
    if (!manifest) return undefined;
    const present = await Promise.all(manifest.files.map((file) => hasSize(join(folder, file.path), file)));
    return { folder, manifest, isComplete: !present.includes(false) };
  }

  /** Returns the installed package. With `publishedCounts`, returns the published package as if it were installed. */
  async function readInstalled(airport: string, publishedCounts = false): Promise<Installed | undefined> {
    if (publishedCounts) return openPackage(join(published, checkAirport(airport)), airport);
    const { version } = await readRecord(airport);
    return version ? openPackage(join(folderOf(airport), 'versions', version), airport) : undefined;
  }

  async function readRequested(airport: string, version: unknown): Promise<PackageManifest> {
    const manifest = await readOffered(airport);
    if (!manifest) throw new Refusal(404, '目前沒有這座機場的下載資料，請稍後重試。', 'NOT_PUBLISHED');
    if (version !== manifest.packageVersion)
      throw new Refusal(409, '地圖版本已更新，請重新檢查更新後再下載。', 'OUTDATED_VERSION');
    return manifest;
  }

  const stagingFolder = (airport: string, version: string) => join(folderOf(airport), 'staged', version);

  async function listStagedFiles(airport: string, manifest: PackageManifest) {
    const folder = stagingFolder(airport, manifest.packageVersion);
    return Promise.all(
      manifest.files.map(async (file) => ({
        path: file.path,
        bytes: file.bytes,
        staged: await hasSize(join(folder, file.path), file),
      })),
    );
  }

  /** Returns the files of a version, the latest by default, and whether each is already downloaded. */
  async function planDownload(airport: string, version?: string) {
    const manifest = version === undefined ? await readOffered(airport) : await readRequested(airport, version);
    if (!manifest) return null;
    const current = await readInstalled(airport);
    const isInstalled = Boolean(current?.isComplete) && sameContent(current?.manifest, manifest);
    return {
      packageVersion: manifest.packageVersion,
      installed: isInstalled,
      files: isInstalled ? [] : await listStagedFiles(airport, manifest),
    };
  }

  /** Copies one file to the staging folder. The copy has a temporary name until it is complete. */
  async function downloadFile(airport: string, version: unknown, path: unknown): Promise<void> {
    const manifest = await readRequested(airport, version);
    const file = manifest.files.find((one) => one.path === path);
    if (!file) throw new Refusal(404, `地圖資料沒有這個檔案：${path}`, 'FILE_NOT_FOUND');
    const target = join(stagingFolder(airport, manifest.packageVersion), file.path);
    await mkdir(dirname(target), { recursive: true });
    const partialFile = `${target}.part`;
    try {
      await copyFile(join(published, airport, file.path), partialFile);
      await rename(partialFile, target);
    } catch (error) {
      await rm(partialFile, { force: true });
      if ((error as NodeJS.ErrnoException).code !== 'ENOENT') throw error;
      throw new Refusal(502, '下載來源缺少檔案，請稍後重試。', 'SOURCE_INCOMPLETE');
    }
  }

  /**
   * Compares all downloaded files with their digests. If they match, writes the manifest, without which the package
   * cannot be installed.
   */
  async function verify(airport: string, version: unknown): Promise<void> {
    const manifest = await readRequested(airport, version);
    const folder = stagingFolder(airport, manifest.packageVersion);
    for (const file of manifest.files) {
      if ((await digest(join(folder, file.path))) === file.sha256) continue;
      await rm(join(folder, file.path), { force: true }); // the next attempt downloads it again
      throw new Refusal(422, '檔案檢查未通過，請重試下載。', 'DIGEST_MISMATCH');
    }
    await mkdir(folder, { recursive: true });
    await writeFile(join(folder, MANIFEST), JSON.stringify(manifest));
  }

  async function install(airport: string, version: unknown): Promise<void> {
    const { packageVersion } = await readRequested(airport, version);
    const folder = stagingFolder(airport, packageVersion);
    if (!(await openPackage(folder, airport))?.isComplete)
      throw new Refusal(409, '下載尚未完成，請繼續下載。', 'INCOMPLETE');
    const target = join(folderOf(airport), 'versions', packageVersion);
    await mkdir(dirname(target), { recursive: true });
    await rm(target, { recursive: true, force: true }); // an earlier copy of the same version may be damaged
    await rename(folder, target);
    const { opened } = await readRecord(airport);
    await writeRecord(airport, { version: packageVersion, ...(opened ? { opened } : {}) });
    await rm(join(folderOf(airport), 'staged'), { recursive: true, force: true });
    await removeOtherVersions(airport, [packageVersion, opened]);
  }

  async function removeOtherVersions(airport: string, wanted: readonly (string | undefined)[]): Promise<void> {
    const folder = join(folderOf(airport), 'versions');
    for (const version of await readdir(folder))
      if (!wanted.includes(version)) await rm(join(folder, version), { recursive: true, force: true });
  }

  async function markOpened(airport: string): Promise<void> {
    const { version } = await readRecord(airport);
    if (!version) return; // without an installed version, the page has used the published package
    await writeRecord(airport, { version, opened: version });
    await removeOtherVersions(airport, [version]);
  }

  /**
   * Returns to the last version that has started a scene. Does nothing if there is none, or if it is the current
   * version.
   */
  async function rollback(airport: string): Promise<void> {
    const { version, opened } = await readRecord(airport);
    if (!version || !opened || opened === version) return;
    if (!(await openPackage(join(folderOf(airport), 'versions', opened), airport))?.isComplete) return;
    await writeRecord(airport, { version: opened, opened });
    await removeOtherVersions(airport, [opened]);
  }

  /** Removes an airport's package. If it was the last one, also removes the vehicle models that all airports share. */
  async function remove(airport: string): Promise<void> {
    await rm(folderOf(airport), { recursive: true, force: true });
    const remaining = await Promise.all(AIRPORT_CODES.map((other) => readInstalled(other)));
    if (!remaining.some(Boolean)) await rm(folderOf(VEHICLES), { recursive: true, force: true });
  }

  async function measureUsage(airport: string): Promise<{ storedBytes: number; stagedBytes: number }> {
    const manifest = await readOffered(airport);
    const stagedFiles = manifest ? await listStagedFiles(airport, manifest) : [];
    const versions = await readdir(join(folderOf(airport), 'versions')).catch(() => []);
    const manifests = await Promise.all(
      versions.map((version) => readManifest(join(folderOf(airport), 'versions', version), airport)),
    );
    return {
      storedBytes: manifests.reduce((sum, one) => sum + totalBytes(one), 0),
      stagedBytes: stagedFiles.reduce((sum, file) => sum + (file.staged ? file.bytes : 0), 0),
    };
  }

  return {
    offered: readOffered,
    installed: readInstalled,
    plan: planDownload,
    fetchFile: downloadFile,
    verify,
    install,
    markOpened,
    rollback,
    remove,
    usage: measureUsage,
  };
}

const hasSize = async (path: string, { bytes }: PackageFile): Promise<boolean> =>
  (await stat(path).catch(() => undefined))?.size === bytes;

const sameContent = (a: PackageManifest | undefined, b: PackageManifest): boolean =>
  a?.packageVersion === b.packageVersion && JSON.stringify(a.files) === JSON.stringify(b.files);

async function digest(path: string): Promise<string | undefined> {
  const hash = createHash('sha256');
  try {
    await pipeline(createReadStream(path), hash);
  } catch {
    return undefined;
  }
  return hash.digest('hex');
}
