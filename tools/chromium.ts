import { execFileSync } from 'node:child_process';
import { existsSync } from 'node:fs';
import { type Browser, chromium } from 'playwright-core';

const NAMES = ['chromium', 'chromium-browser', 'google-chrome', 'google-chrome-stable'];

/** The browser that checks and pictures use: the setting QUILLBAY_CHROMIUM, else the first one on PATH. */
export function findChromium(): string | undefined {
  const chosen = process.env['QUILLBAY_CHROMIUM'];
  if (chosen) return existsSync(chosen) ? chosen : undefined;
  for (const name of NAMES) {
    try {
      return execFileSync('which', [name], { encoding: 'utf8' }).trim();
    } catch {
      // not this one: the next name is tried
    }
  }
  return undefined;
}

/** Headless Chromium that draws WebGL in software and asks nothing of the network. */
export async function launchChromium(): Promise<Browser> {
  const executablePath = findChromium();
  if (!executablePath)
    throw new Error('Chromium is missing: install it (Debian: apt install chromium) or set QUILLBAY_CHROMIUM');
  return chromium.launch({
    executablePath,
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
