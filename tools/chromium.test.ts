import { homedir } from 'node:os';
import { join } from 'node:path';
import { afterEach, expect, test, vi } from 'vitest';

const files = new Set<string>();
vi.mock('node:fs', () => ({ existsSync: (path: string) => files.has(path) }));
const { platform } = process;

afterEach(() => {
  vi.unstubAllEnvs();
  Object.defineProperty(process, 'platform', { value: platform });
  files.clear();
});

test.each([
  ['win32', '/programs/Microsoft/Edge/Application/msedge.exe', 'install Chrome or Edge'],
  ['darwin', join(homedir(), 'Applications/Chromium.app/Contents/MacOS/Chromium'), 'in Applications'],
  ['linux', '/usr/games/google-chrome', 'apt install chromium'],
])(
  'on %s a browser is found at %s, and an error says how to get one if there is none',
  async (system, browserPath, howToInstall) => {
    Object.defineProperty(process, 'platform', { value: system });
    vi.stubEnv('ProgramFiles(x86)', '/programs');
    vi.stubEnv('PATH', '/usr/bin:/usr/games');
    vi.stubEnv('QUILLBAY_CHROMIUM', '');
    vi.resetModules();
    const { chromiumPath } = await import('./chromium');

    expect(chromiumPath).toThrow(howToInstall);
    files.add(browserPath);
    expect(chromiumPath()).toBe(browserPath);
    vi.stubEnv('QUILLBAY_CHROMIUM', '/nowhere');
    expect(chromiumPath).toThrow('/nowhere');
  },
);
