export type AirportEntryOptions = {
  /** Covers the page; the token names the entry. */
  show: (icao: string, token: string) => unknown;
  hide: (token: string) => unknown;
  /** Makes the airport's package ready; `current` tells whether the entry still matters. */
  prepare: (icao: string, options: { current: () => boolean }) => Promise<boolean>;
  /** Names where the user is; an entry ends when the answer changes. */
  owner?: () => string;
  /** Settles once the overlay has been painted. */
  paint?: () => Promise<unknown>;
};

export type AirportEntry = {
  /** True when the caller may go to the airport's page. */
  (icao: string): Promise<boolean>;
  /** True when it cancelled the running entry, or the one with this token. */
  cancel(token?: string): boolean;
  checkOwner(): void;
};

type EntryRecord = { token: string; owner: string; cancelled: boolean; abort: () => void };

/** Until the browser has drawn what the page holds now. */
const waitForPaint = () =>
  new Promise<void>((painted) => requestAnimationFrame(() => requestAnimationFrame(() => painted())));

/**
 * Makes one airport at a time ready to be opened, behind an overlay. Calling the entry off answers at once; what was
 * begun for it learns through `current` that nobody waits any more.
 */
export function createAirportEntryController({
  show,
  hide,
  prepare,
  owner = () => '',
  paint = waitForPaint,
}: AirportEntryOptions): AirportEntry {
  let isRunning = false;
  let currentEntry: EntryRecord | undefined;
  let entryCount = 0;

  const isCurrent = (entry: EntryRecord) => entry === currentEntry && !entry.cancelled && owner() === entry.owner;

  async function enter(icao: string): Promise<boolean> {
    if (isRunning) return false;
    isRunning = true;
    let abort = () => {};
    const aborted = new Promise<false>((settle) => {
      abort = () => settle(false);
    });
    entryCount += 1;
    const entry = { token: `airport-entry-${Date.now()}-${entryCount}`, owner: owner(), cancelled: false, abort };
    currentEntry = entry;

    async function prepareEntry(): Promise<boolean> {
      await show(icao, entry.token);
      await paint();
      return isCurrent(entry) && prepare(icao, { current: () => isCurrent(entry) });
    }

    let isReady = false;
    try {
      isReady = await Promise.race([prepareEntry(), aborted]);
    } finally {
      await hideOverlay(entry.token);
      isReady = isReady === true && isCurrent(entry);
      currentEntry = undefined;
      isRunning = false;
    }
    return isReady;
  }

  /** An overlay that refuses to go decides nothing about the entry. */
  async function hideOverlay(token: string): Promise<void> {
    try {
      await hide(token);
    } catch (cause) {
      console.warn('The overlay of an airport entry stayed', cause);
    }
  }

  function cancel(token?: string): boolean {
    if (!currentEntry || (token !== undefined && token !== currentEntry.token)) return false;
    const entry = currentEntry;
    entry.cancelled = true;
    entry.abort();
    void hideOverlay(entry.token);
    return true;
  }

  function checkOwner(): void {
    if (currentEntry && !isCurrent(currentEntry)) cancel(currentEntry.token);
  }

  return Object.assign(enter, { cancel, checkOwner });
}
