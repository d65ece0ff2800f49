import { execFileSync } from 'node:child_process';
import { existsSync } from 'node:fs';
import { homedir } from 'node:os';
import { delimiter, join } from 'node:path';
import { type Browser, chromium } from 'playwright-core';

const PACKAGES = ['chromium', 'fonts-noto-cjk']; // the font is needed because the pages are in Chinese
const PROGRAMS = ['chromium', 'chromium-browser', 'google-chrome', 'google-chrome-stable'];

type Installed = { folders: readonly (string | undefined)[]; programs: readonly string[]; howToGet: string };

/** Where to find browsers on systems that do not add them to PATH. */
const INSTALLED: Partial<Record<NodeJS.Platform, Installed>> = {
  win32: {
    folders: [process.env['ProgramFiles'], process.env['ProgramFiles(x86)'], process.env['LOCALAPPDATA']],
    programs: [
      'Google/Chrome/Application/chrome.exe',
      'Microsoft/Edge/Application/msedge.exe',
      'Chromium/Application/chrome.exe',
    ],
    howToGet: 'install Chrome or Edge',
  },
  darwin: {
    folders: ['/Applications', join(homedir(), 'Applications')],
    programs: ['Google Chrome', 'Microsoft Edge', 'Chromium'].map((name) => `${name}.app/Contents/MacOS/${name}`),
    howToGet: 'install Chrome, Edge or Chromium in Applications',
  },
};

const isRoot = process.getuid?.() === 0;

/**
 * Path of the browser for checks and screenshots: the one in QUILLBAY_CHROMIUM, otherwise the first installed one.
 * Throws if there is none.
 */
export function chromiumPath(): string {
  const path = findChromium();
  if (path) return path;
  const howToGet = INSTALLED[process.platform]?.howToGet ?? `install it (Debian: apt install ${PACKAGES.join(' ')})`;
  throw new Error(`Chromium is missing: ${howToGet}, or name a browser in QUILLBAY_CHROMIUM.`);
}

function findChromium(): string | undefined {
  const chosen = process.env['QUILLBAY_CHROMIUM'];
  if (chosen && !existsSync(chosen)) throw new Error(`QUILLBAY_CHROMIUM names ${chosen}, which does not exist.`);
  if (chosen) return chosen;
  const { folders = [], programs = [] } = INSTALLED[process.platform] ?? {};
  const places = folders.flatMap((folder) => (folder ? programs.map((program) => join(folder, program)) : []));
  return places.find(existsSync) ?? PROGRAMS.map(findOnPath).find(Boolean);
}

function findOnPath(program: string): string | undefined {
  const folders = process.env['PATH']?.split(delimiter) ?? [];
  return folders.map((folder) => join(folder, program)).find(existsSync);
}

/** Makes sure that a browser and a Chinese font are installed. Run as root on Debian, it installs what is missing. */
export function provideChromium(): void {
  const lacksFont = findOnPath('fc-list') && !listChineseFonts();
  if (findChromium() && !lacksFont) return;
  if (isRoot && findOnPath('apt-get')) {
    console.log(`Installing ${PACKAGES.join(' and ')} …`);
    const env = { ...process.env, DEBIAN_FRONTEND: 'noninteractive' };
    execFileSync('apt-get', ['update', '-q'], { stdio: 'inherit', env });
    execFileSync('apt-get', ['install', '-y', '-q', '--no-install-recommends', ...PACKAGES], { stdio: 'inherit', env });
  }
  chromiumPath();
  if (lacksFont && !isRoot) console.log('No Chinese font is installed: pictures show boxes (Debian: fonts-noto-cjk).');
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
