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

const VEHICLES = 'VEHICLES';

export function createPackageInstaller({ host, device, emit, wait = delay }: PackageInstallerOptions) {
  let running: { cancelled: boolean; canCancel: boolean } | undefined;

  async function installPackage(
    airport: string,
    version: string | undefined,
    job: { cancelled: boolean; canCancel: boolean },
  ) {
    const address = `map-packages/${encodeURIComponent(airport)}`;
    const plan = await host.call<DownloadPlan | null>(
      `${address}/plan${version ? `?version=${encodeURIComponent(version)}` : ''}`,
    );
    if (!plan) return; // only the vehicle models can have no plan, if this host does not offer them
    const totalBytes = plan.files.reduce((sum, file) => sum + file.bytes, 0);
    let receivedBytes = plan.files.reduce((sum, file) => sum + (file.staged ? file.bytes : 0), 0);
    const report = (phase: PackageProgress['phase']) => emit({ airport, phase, receivedBytes, totalBytes });

    if (!plan.installed) {
      report('downloading');
      for (const { path, bytes, staged } of plan.files) {
        if (staged) continue; // the file is there from an earlier download that was stopped
        await wait(bytes / BYTES_PER_MS);
        checkCancelled(job);
        await host.call(`${address}/files`, { method: 'POST', body: { version: plan.packageVersion, path } });
        receivedBytes += bytes;
        report('downloading');
      }
      checkCancelled(job);
      job.canCancel = false;
      report('verifying');
      await host.call(`${address}/verify`, { method: 'POST', body: { version: plan.packageVersion } });
      report('installing');
      await host.call(`${address}/install`, { method: 'POST', body: { version: plan.packageVersion } });
      job.canCancel = true;
    }
    report('ready');
  }

  function checkCancelled(job: { cancelled: boolean }): void {
    if (job.cancelled) throw nativeError('已取消下載，已下載的部分會保留。', 'CANCELLED');
    if (device.state.network === 'offline') throw nativeError('網路已中斷，連線後可繼續下載。', 'OFFLINE');
  }

  /**
   * Installs a version of an airport's package, after updating the vehicle models that all airports share. Only one
   * installation can run at a time.
   */
  async function install(airport: string, version: string, allowMetered: boolean): Promise<void> {
    if (running) throw nativeError('另一個下載正在進行，請稍後再試。', 'BUSY');
    if (device.state.network === 'metered' && !allowMetered)
      throw nativeError('目前使用計量連線，確認後才能下載。', 'METERED');
    const job = { cancelled: false, canCancel: true };
    running = job;
    try {
      checkCancelled(job);
      if (airport !== VEHICLES) {
        // throws an error if the airport or the version does not exist, before anything is downloaded
        await host.call(`map-packages/${encodeURIComponent(airport)}/plan?version=${encodeURIComponent(version)}`);
        await installPackage(VEHICLES, undefined, job);
      }
      await installPackage(airport, version, job);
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
