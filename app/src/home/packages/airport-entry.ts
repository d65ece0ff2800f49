export type AirportEntryOptions = {
  /** Shows an overlay over the page. The token identifies this attempt. */
  show: (icao: string, token: string) => unknown;
  hide: (token: string) => unknown;
  /** Installs the airport's package if necessary. `current` returns false once the attempt is cancelled. */
  prepare: (icao: string, options: { current: () => boolean }) => Promise<boolean>;
  /** Identifies what the page shows. When this changes, the attempt is cancelled. */
  owner?: () => string;
  /** Resolves when the browser has painted the overlay. */
  paint?: () => Promise<unknown>;
};

export type AirportEntry = {
  /** Resolves with true if the airport's page may be opened. */
  (icao: string): Promise<boolean>;
  /** Cancels the current attempt, or only the one with this token. Returns whether there was one. */
  cancel(token?: string): boolean;
  checkOwner(): void;
};

type EntryRecord = { token: string; owner: string; cancelled: boolean; abort: () => void };

/** Resolves after the next paint. */
const waitForPaint = () =>
  new Promise<void>((painted) => requestAnimationFrame(() => requestAnimationFrame(() => painted())));

/**
 * Prepares one airport at a time for opening, while an overlay covers the page. If the user cancels, the overlay is
 * hidden at once. A download may still be running then, and stops when `current` returns false.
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
    const cancelled = new Promise<false>((settle) => {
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

    try {
      const isReady = await Promise.race([prepareEntry(), cancelled]).finally(() => hideOverlay(entry.token));
      return isReady === true && isCurrent(entry);
    } finally {
      currentEntry = undefined;
      isRunning = false;
    }
  }

  /** Only logs a failure, because the airport can be opened anyway. */
  async function hideOverlay(token: string): Promise<void> {
    try {
      await hide(token);
    } catch (cause) {
      console.warn('The overlay could not be hidden', cause);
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
