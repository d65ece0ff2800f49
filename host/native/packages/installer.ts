import type { Device } from '../device';
import type { HostClient } from '../host-client';
import { nativeError } from '../plugin';

type PackageProgress = {
  airport: string;
  phase: 'downloading' | 'verifying' | 'installing' | 'ready';
  receivedBytes: number;
  totalBytes: number;
};

type PackageInstallerOptions = {
  host: HostClient;
  device: Device;
  emit: (progress: PackageProgress) => void;
  wait?: (ms: number) => Promise<void>;
};

/** An installation that is running. It cannot be cancelled while the host checks and installs the files. */
type Installation = { cancelled: boolean; canCancel: boolean };

/**
 * What has to be downloaded for a version: its files, and whether each is already there. If `installed` is true,
 * `files` is empty.
 */
type DownloadPlan = {
  packageVersion: string;
  installed: boolean;
  files: { path: string; bytes: number; staged: boolean }[];
};

/**
 * Simulated download speed. Without it, the files would be copied so fast that users could not see or stop a download.
 */
const BYTES_PER_MS = 25_000;

const sumBytes = (files: DownloadPlan['files']): number => files.reduce((sum, { bytes }) => sum + bytes, 0);

/** Id of the package with the vehicle models that all airports share. The ids of the others are airport codes. */
const VEHICLE_PACKAGE = 'VEHICLES';

/** Returns the URL path of a package, relative to that of the host's services. */
export const packagePath = (packageId: unknown): string =>
  `map-packages/${encodeURIComponent(String(packageId ?? ''))}`;

export function createPackageInstaller({ host, device, emit, wait = delay }: PackageInstallerOptions) {
  let running: Installation | undefined;

  function assertCanDownload(installation: Installation): void {
    if (installation.cancelled) throw nativeError('已取消下載，已下載的部分會保留。', 'CANCELLED');
    if (device.state.network === 'offline') throw nativeError('網路已中斷，連線後可繼續下載。', 'OFFLINE');
  }

  /** Returns the plan for an airport's package. Throws an error if there is no package, or not in this version. */
  const fetchPlan = (airport: string, version: string) =>
    host.call<DownloadPlan>(`${packagePath(airport)}/plan?version=${encodeURIComponent(version)}`);

  /** Downloads, checks and installs the files of a plan, and reports the progress. */
  async function installPlan(packageId: string, plan: DownloadPlan, installation: Installation): Promise<void> {
    const { packageVersion: version, files } = plan;
    const totalBytes = sumBytes(files);
    const missingFiles = files.filter(({ staged }) => !staged); // the others are from a download that was stopped
    let receivedBytes = totalBytes - sumBytes(missingFiles);
    const report = (phase: PackageProgress['phase']) => emit({ airport: packageId, phase, receivedBytes, totalBytes });
    const postStep = (step: 'files' | 'verify' | 'install', body: object) =>
      host.call(`${packagePath(packageId)}/${step}`, { method: 'POST', body });

    async function downloadMissingFiles(): Promise<void> {
      report('downloading');
      for (const { path, bytes } of missingFiles) {
        const simulatedDownloadMs = bytes / BYTES_PER_MS;
        await wait(simulatedDownloadMs);
        assertCanDownload(installation);
        await postStep('files', { version, path });
        receivedBytes += bytes;
        report('downloading');
      }
      assertCanDownload(installation); // the user may have cancelled during the last file
    }

    async function verifyAndInstall(): Promise<void> {
      installation.canCancel = false;
      report('verifying');
      await postStep('verify', { version });
      report('installing');
      await postStep('install', { version });
      installation.canCancel = true;
    }

    if (!plan.installed) {
      await downloadMissingFiles();
      await verifyAndInstall();
    }
    report('ready');
  }

  /** Installs the latest vehicle models, which the scenes of all airports need. */
  async function installVehicleModels(installation: Installation): Promise<void> {
    const plan = await host.call<DownloadPlan | null>(`${packagePath(VEHICLE_PACKAGE)}/plan`);
    if (!plan) return; // this host offers none
    await installPlan(VEHICLE_PACKAGE, plan, installation);
  }

  /**
   * Installs the vehicle models that all airports share, and then a version of an airport's package. Only one
   * installation can run at a time.
   */
  async function install(airport: string, version: string, allowMetered: boolean): Promise<void> {
    if (running) throw nativeError('另一個下載正在進行，請稍後再試。', 'BUSY');
    if (device.state.network === 'metered' && !allowMetered)
      throw nativeError('目前使用計量連線，確認後才能下載。', 'METERED');
    const installation = { cancelled: false, canCancel: true };
    running = installation;
    try {
      assertCanDownload(installation);
      const plan = await fetchPlan(airport, version); // before the vehicle models, because it may fail
      await installVehicleModels(installation);
      await installPlan(airport, plan, installation);
    } finally {
      running = undefined;
    }
  }

  function cancel(): void {
    if (running && !running.canCancel) throw nativeError('正在安裝，請等待完成。', 'INSTALLING');
    if (running) running.cancelled = true;
  }

  return { install, cancel, isBusy: () => running !== undefined };
}

const delay = (ms: number) => new Promise<void>((done) => setTimeout(done, ms));
