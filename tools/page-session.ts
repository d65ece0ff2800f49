import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { ParseArgsConfig, parseArgs } from 'node:util';
import type { Page } from 'playwright-core';
import { SOUNDS, WEATHERS } from '../host/server/clock';
import { readSimulationSettings, SIMULATION_OPTIONS } from '../host/server/clock-arguments';
import { startHost } from '../host/server/host';
import { exitWithError, readArguments, readSize, resultOrExit } from './arguments';
import { chromiumPath, launchChromium } from './chromium';
import { openPage, pagePath } from './open-page';

// After this time, a home page that has loaded is used even if it has not reported that it is ready.
const HOME_READY_TIMEOUT_MS = 15_000;

/** Options of all tools that open a page. `SESSION_HELP` describes them. */
const SESSION_OPTIONS = {
  size: { type: 'string', default: '412x915' },
  ...SIMULATION_OPTIONS,
  view: { type: 'string' },
  theme: { type: 'string' },
  preview: { type: 'boolean', default: false },
  timeout: { type: 'string', default: '120' },
  help: { type: 'boolean', short: 'h', default: false },
} as const;

export const SESSION_HELP = `<page>  home, RCTP, RCSS, RCKH, RCMQ, or a path such as "/#more/sources"

--size 412x915   size of the window in CSS pixels
--hour 21        time in Taipei for the page and its data (21.5 is 21:30)
--date 2028-01-01  date in Taipei; by default today
--speed 10       how many times faster the page's clock runs
--weather rain   ${WEATHERS.join(', ')}
--sound live     ${SOUNDS.join(', ')}
--unheard        Taichung's receivers report no aircraft, so its page simulates the scheduled flights
--view T1        where the airport's scene starts: the id of a feature in build/packages/RCTP/airport.json,
                 or the camera in metres: '{"camera":[0,900,900],"target":[0,0,0]}'
--theme dark     dark or light; by default the page decides
--preview        opens an airport's preview page, which shows simulated movements but no ground services
--timeout 120    seconds to wait until the page is ready`;

type Parsed<Options extends ParseArgsConfig['options']> = ReturnType<typeof parseArgs<{ options: Options }>>['values'];
type SessionValues = Parsed<typeof SESSION_OPTIONS>;

/**
 * Reads a tool's command line: the page to open, the options of all tools, and the tool's own `toolOptions`. With
 * `--help` or a wrong option, prints an explanation and ends the command before anything is built.
 */
export function readSessionArguments<const ToolOptions extends NonNullable<ParseArgsConfig['options']>>(
  help: string,
  toolOptions: ToolOptions,
  defaultPage?: string,
) {
  const options = { ...SESSION_OPTIONS, ...toolOptions };
  const { values, positionals } = readArguments({ allowPositionals: true, options });
  const sessionValues = values as SessionValues;
  const [name = defaultPage, ...extraPages] = positionals;
  if (sessionValues.help || !name) {
    console.log(help);
    process.exit(sessionValues.help ? 0 : 1);
  }
  if (extraPages.length) exitWithError(`Only one page at a time: use a separate command for ${extraPages.join(', ')}`);
  exitIfSessionCannotOpen(name, sessionValues);
  return { name, values: values as Parsed<typeof SESSION_OPTIONS & ToolOptions> };
}

/** Ends the command with an explanation if the page does not exist, a value is invalid, or the browser is missing. */
function exitIfSessionCannotOpen(name: string, values: SessionValues): void {
  resultOrExit(() => parsePageOptions(name, values));
  resultOrExit(chromiumPath);
}

/** Throws if there is no such page, or a value is invalid. */
function parsePageOptions(name: string, values: SessionValues) {
  const { theme } = values;
  if (theme !== undefined && theme !== 'dark' && theme !== 'light') throw new Error('A theme is dark or light');
  return {
    path: pagePath(name),
    size: readSize(values.size),
    theme,
    simulation: readSimulationSettings(values),
  } as const;
}

type SessionOptions = {
  name: string;
  values: SessionValues;
  usesBuiltPages: boolean;
  prepare?: (page: Page) => Promise<unknown>;
  /** Clock of the server and its pages. Returns milliseconds, and defaults to `Date.now()`. */
  now?: () => number;
};

/**
 * Starts the project's server (the host) without any stored data, and opens a page in a new browser. Several sessions
 * may run at the same time.
 */
export async function openSession({ name, values, usesBuiltPages, prepare, now }: SessionOptions) {
  const { path, size, theme, simulation } = parsePageOptions(name, values);

  const closeFunctions: (() => unknown)[] = [];
  async function close(): Promise<void> {
    for (const closeResource of closeFunctions.splice(0).reverse()) await closeResource();
  }
  try {
    const temporaryFolder = mkdtempSync(join(tmpdir(), 'quillbay-'));
    closeFunctions.push(() => rmSync(temporaryFolder, { recursive: true, force: true }));
    const host = await startHost({
      pages: usesBuiltPages ? 'built' : 'source',
      cacheDir: join(temporaryFolder, 'vite'),
      stateFolder: join(temporaryFolder, 'state'),
      simulation,
      view: values.view,
      now,
    });
    closeFunctions.push(host.close);
    const browser = await launchChromium();
    closeFunctions.push(() => browser.close());
    const openAddress = async (
      address: string,
      pageOptions: Pick<Parameters<typeof openPage>[0], 'prepare' | 'homeReadyTimeoutMs'>,
    ) => {
      const opened = await openPage({
        browser,
        url: new URL(address, host.url).href,
        size,
        theme,
        preview: values.preview,
        timeoutMs: Number(values.timeout) * 1000,
        ...pageOptions,
      });
      closeFunctions.push(opened.close);
      return opened;
    };
    const opened = await openAddress(path, { homeReadyTimeoutMs: HOME_READY_TIMEOUT_MS, prepare });
    /** Opens another page in the same browser, with the same host and clock. */
    const openAnotherPage = (pageName: string, preparePage?: (page: Page) => Promise<unknown>) =>
      openAddress(pagePath(pageName), { prepare: preparePage });
    return { ...opened, openAnotherPage, clock: host.simulation, close };
  } catch (error) {
    await close();
    throw error;
  }
}
