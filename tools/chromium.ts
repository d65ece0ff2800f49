import { execFileSync } from 'node:child_process';
import { existsSync } from 'node:fs';
import { homedir } from 'node:os';
import { delimiter, join } from 'node:path';
import { type Browser, chromium } from 'playwright-core';

const DEBIAN_PACKAGES = ['chromium', 'fonts-noto-cjk']; // the font is needed because the pages are in Chinese
const LINUX_COMMANDS = ['chromium', 'chromium-browser', 'google-chrome', 'google-chrome-stable'];

type BrowserLocations = { folders: readonly (string | undefined)[]; programs: readonly string[]; howToInstall: string };

/** Where to find browsers on systems that do not add them to PATH. */
const BROWSER_LOCATIONS: Partial<Record<NodeJS.Platform, BrowserLocations>> = {
  win32: {
    folders: [process.env['ProgramFiles'], process.env['ProgramFiles(x86)'], process.env['LOCALAPPDATA']],
    programs: [
      'Google/Chrome/Application/chrome.exe',
      'Microsoft/Edge/Application/msedge.exe',
      'Chromium/Application/chrome.exe',
    ],
    howToInstall: 'install Chrome or Edge',
  },
  darwin: {
    folders: ['/Applications', join(homedir(), 'Applications')],
    programs: ['Google Chrome', 'Microsoft Edge', 'Chromium'].map((name) => `${name}.app/Contents/MacOS/${name}`),
    howToInstall: 'install Chrome, Edge or Chromium in Applications',
  },
};

const isRoot = process.getuid?.() === 0;

/**
 * Path of the browser for checks and screenshots: the one in QUILLBAY_CHROMIUM, otherwise the first installed one.
 * Throws if there is none.
 */
export function chromiumPath(): string {
  const path = findChromium();
  if (!path) throw createMissingChromiumError();
  return path;
}

function createMissingChromiumError(): Error {
  const howToInstall =
    BROWSER_LOCATIONS[process.platform]?.howToInstall ??
    `install it (Debian: apt install ${DEBIAN_PACKAGES.join(' ')})`;
  return new Error(`Chromium is missing: ${howToInstall}, or set QUILLBAY_CHROMIUM to the path of a browser.`);
}

function findChromium(): string | undefined {
  const configuredPath = process.env['QUILLBAY_CHROMIUM'];
  if (configuredPath && !existsSync(configuredPath))
    throw new Error(`QUILLBAY_CHROMIUM is set to ${configuredPath}, which does not exist.`);
  if (configuredPath) return configuredPath;
  const { folders = [], programs = [] } = BROWSER_LOCATIONS[process.platform] ?? {};
  const candidates = folders.flatMap((folder) => (folder ? programs.map((program) => join(folder, program)) : []));
  return candidates.find(existsSync) ?? LINUX_COMMANDS.map(findOnPath).find(Boolean);
}

function findOnPath(program: string): string | undefined {
  const folders = process.env['PATH']?.split(delimiter) ?? [];
  return folders.map((folder) => join(folder, program)).find(existsSync);
}

/**
 * Makes sure that a browser and a Chinese font are installed. On Debian it installs what is missing, if it runs as
 * root.
 */
export function ensureChromium(): void {
  const lacksFont = findOnPath('fc-list') && !listChineseFonts();
  if (findChromium() && !lacksFont) return;
  if (isRoot && findOnPath('apt-get')) {
    console.log(`Installing ${DEBIAN_PACKAGES.join(' and ')} …`);
    const env = { ...process.env, DEBIAN_FRONTEND: 'noninteractive' };
    execFileSync('apt-get', ['update', '-q'], { stdio: 'inherit', env });
    execFileSync('apt-get', ['install', '-y', '-q', '--no-install-recommends', ...DEBIAN_PACKAGES], {
      stdio: 'inherit',
      env,
    });
  }
  if (!findChromium()) throw createMissingChromiumError();
  if (lacksFont && !isRoot)
    console.log('No Chinese font is installed, so screenshots show boxes for its characters (Debian: fonts-noto-cjk).');
}

const listChineseFonts = () => execFileSync('fc-list', [':lang=zh-tw'], { encoding: 'utf8' }).trim();

/** Starts headless Chromium, which draws WebGL in software and sends no requests of its own. */
export async function launchChromium(): Promise<Browser> {
  return chromium.launch({
    executablePath: chromiumPath(),
    chromiumSandbox: !isRoot, // Chromium's sandbox does not work for root
    args: [
      '--use-angle=swiftshader',
      '--enable-unsafe-swiftshader',
      '--ignore-gpu-blocklist',
      '--disable-background-networking',
      '--disable-component-update',
      '--disable-sync',
      '--disable-quic',
    ],
  });
}
