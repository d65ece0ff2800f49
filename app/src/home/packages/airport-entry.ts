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
const nextPaint = () =>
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
  paint = nextPaint,
}: AirportEntryOptions): AirportEntry {
  let running = false;
  let record: EntryRecord | undefined;
  let count = 0;

  const isCurrent = (entry: EntryRecord) => entry === record && !entry.cancelled && owner() === entry.owner;

  async function enter(icao: string): Promise<boolean> {
    if (running) return false;
    running = true;
    let abort = () => {};
    const aborted = new Promise<false>((settle) => {
      abort = () => settle(false);
    });
    count += 1;
    const entry = { token: `airport-entry-${Date.now()}-${count}`, owner: owner(), cancelled: false, abort };
    record = entry;

    async function work(): Promise<boolean> {
      await show(icao, entry.token);
      await paint();
      return isCurrent(entry) && prepare(icao, { current: () => isCurrent(entry) });
    }

    let ready = false;
    try {
      ready = await Promise.race([work(), aborted]);
    } finally {
      await uncover(entry.token);
      ready = ready === true && isCurrent(entry);
      record = undefined;
      running = false;
    }
    return ready;
  }

  /** An overlay that refuses to go decides nothing about the entry. */
  async function uncover(token: string): Promise<void> {
    try {
      await hide(token);
    } catch (cause) {
      console.warn('The overlay of an airport entry stayed', cause);
    }
  }

  function cancel(token?: string): boolean {
    if (!record || (token !== undefined && token !== record.token)) return false;
    const entry = record;
    entry.cancelled = true;
    entry.abort();
    void uncover(entry.token);
    return true;
  }

  function checkOwner(): void {
    if (record && !isCurrent(record)) cancel(record.token);
  }

  return Object.assign(enter, { cancel, checkOwner });
}
