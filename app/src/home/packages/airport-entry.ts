export type AirportEntryOptions = {
  /** Shows the loading overlay. The token identifies this attempt to open the airport, and is also given to `hide`. */
  show: (icao: string, token: string) => unknown;
  hide: (token: string) => unknown;
  /** Installs the airport's package if necessary. `current` returns false once the attempt is cancelled. */
  prepare: (icao: string, options: { current: () => boolean }) => Promise<boolean>;
  /** Returns a text that identifies the page that the user sees. When it changes, the attempt is cancelled. */
  owner?: () => string;
  /** Resolves when the browser has painted the overlay. */
  paint?: () => Promise<unknown>;
};

export type AirportEntry = {
  /**
   * Prepares an airport's page. Resolves with true if the page can be opened now, and with false if the attempt failed
   * or was cancelled.
   */
  (icao: string): Promise<boolean>;
  /**
   * Cancels the current attempt. If a token is given, cancels only the attempt with that token. Returns whether an
   * attempt was cancelled.
   */
  cancel(token?: string): boolean;
  /** Cancels the current attempt if the page now shows something else. */
  checkOwner(): void;
};

/** One attempt to open an airport's page. */
type EntryAttempt = {
  token: string;
  /** Identifies the page that the user saw when the attempt began. */
  owner: string;
  cancelled: boolean;
  falseWhenCancelled: Promise<false>;
  resolveCancellation: () => void;
};

/** Resolves after the next paint. */
const waitForNextPaint = () =>
  new Promise<void>((painted) => requestAnimationFrame(() => requestAnimationFrame(() => painted())));

/**
 * Prepares one airport at a time for opening, while an overlay covers the page. If the user cancels, the overlay is
 * hidden at once. `prepare` receives a function `current`, which then returns false, so that a download can stop.
 */
export function createAirportEntryController({
  show,
  hide,
  prepare,
  owner: getShownPage = () => '',
  paint: waitForPaint = waitForNextPaint,
}: AirportEntryOptions): AirportEntry {
  let currentAttempt: EntryAttempt | undefined;
  let attemptCount = 0;

  const isCurrent = (attempt: EntryAttempt) =>
    attempt === currentAttempt && !attempt.cancelled && getShownPage() === attempt.owner;

  function createEntryAttempt(): EntryAttempt {
    let resolveCancellation = () => {};
    const falseWhenCancelled = new Promise<false>((resolve) => {
      resolveCancellation = () => resolve(false);
    });
    attemptCount += 1;
    const token = `airport-entry-${Date.now()}-${attemptCount}`;
    return { token, owner: getShownPage(), cancelled: false, falseWhenCancelled, resolveCancellation };
  }

  async function prepareEntry(icao: string): Promise<boolean> {
    if (currentAttempt) return false;
    const attempt = createEntryAttempt();
    currentAttempt = attempt;
    try {
      const preparation = Promise.race([showOverlayAndPrepare(icao, attempt), attempt.falseWhenCancelled]);
      const isReady = await preparation.finally(() => hideOverlay(attempt.token));
      return isReady === true && isCurrent(attempt);
    } finally {
      currentAttempt = undefined;
    }
  }

  async function showOverlayAndPrepare(icao: string, attempt: EntryAttempt): Promise<boolean> {
    await show(icao, attempt.token);
    await waitForPaint();
    return isCurrent(attempt) && prepare(icao, { current: () => isCurrent(attempt) });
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
    if (!currentAttempt || (token !== undefined && token !== currentAttempt.token)) return false;
    currentAttempt.cancelled = true;
    currentAttempt.resolveCancellation();
    void hideOverlay(currentAttempt.token);
    return true;
  }

  function checkOwner(): void {
    if (currentAttempt && !isCurrent(currentAttempt)) cancel();
  }

  return Object.assign(prepareEntry, { cancel, checkOwner });
}
