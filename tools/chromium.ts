import { execFileSync } from 'node:child_process';
import { existsSync } from 'node:fs';
import { type Browser, chromium } from 'playwright-core';

const NAMES = ['chromium', 'chromium-browser', 'google-chrome', 'google-chrome-stable'];
const PACKAGES = ['chromium', 'fonts-noto-cjk']; // the font: pages are in Chinese
const HOW_TO_GET = `install it (Debian: apt install ${PACKAGES.join(' ')}) or name it in QUILLBAY_CHROMIUM`;

const isRoot = process.getuid?.() === 0;

/** The browser that checks and pictures use: the setting QUILLBAY_CHROMIUM, else the first one on PATH. */
function findChromium(): string | undefined {
  const chosen = process.env['QUILLBAY_CHROMIUM'];
  if (chosen) return existsSync(chosen) ? chosen : undefined;
  for (const name of NAMES) {
    const path = output('which', name);
    if (path) return path;
  }
  return undefined;
}

/** Makes sure that there is a browser with a Chinese font. Root gets what is missing from Debian. */
export function provideChromium(): void {
  const hasFont = output('fc-list', ':lang=zh-tw') !== '';
  if (findChromium() && hasFont) return;
  if (isRoot && output('which', 'apt-get')) {
    console.log(`Installing ${PACKAGES.join(' and ')} …`);
    const env = { ...process.env, DEBIAN_FRONTEND: 'noninteractive' };
    execFileSync('apt-get', ['update', '-q'], { stdio: 'inherit', env });
    execFileSync('apt-get', ['install', '-y', '-q', '--no-install-recommends', ...PACKAGES], { stdio: 'inherit', env });
  }
  if (!findChromium()) throw new Error(`Chromium is missing: ${HOW_TO_GET}.`);
  if (!hasFont && !isRoot) console.log('No Chinese font is installed: pictures show boxes (Debian: fonts-noto-cjk).');
}

/** Headless Chromium that draws WebGL in software and asks nothing of the network. */
export async function launchChromium(): Promise<Browser> {
  const executablePath = findChromium();
  if (!executablePath) throw new Error(`Chromium is missing: ${HOW_TO_GET}.`);
  return chromium.launch({
    executablePath,
    chromiumSandbox: !isRoot, // root cannot have one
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

/** What a program prints, empty when it fails or is missing. */
function output(command: string, ...words: string[]): string {
  try {
    return execFileSync(command, words, { encoding: 'utf8', stdio: ['ignore', 'pipe', 'ignore'] }).trim();
  } catch {
    return '';
  }
}
