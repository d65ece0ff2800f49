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
  /** Cancels the current attempt if the page now shows something else. */
  checkOwner(): void;
};

type Attempt = {
  token: string;
  /** Identifies what the page showed when the attempt began. */
  owner: string;
  cancelled: boolean;
  /** Resolves with false when the attempt is cancelled. */
  cancellation: Promise<false>;
  resolveCancellation: () => void;
};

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
  owner: getShownPage = () => '',
  paint = waitForPaint,
}: AirportEntryOptions): AirportEntry {
  let currentAttempt: Attempt | undefined;
  let attemptCount = 0;

  const isCurrent = (attempt: Attempt) =>
    attempt === currentAttempt && !attempt.cancelled && getShownPage() === attempt.owner;

  function createAttempt(): Attempt {
    let resolveCancellation = () => {};
    const cancellation = new Promise<false>((resolve) => {
      resolveCancellation = () => resolve(false);
    });
    attemptCount += 1;
    const token = `airport-entry-${Date.now()}-${attemptCount}`;
    return { token, owner: getShownPage(), cancelled: false, cancellation, resolveCancellation };
  }

  async function enter(icao: string): Promise<boolean> {
    if (currentAttempt) return false;
    const attempt = createAttempt();
    currentAttempt = attempt;
    try {
      const isReady = await Promise.race([showAndPrepare(icao, attempt), attempt.cancellation]).finally(() =>
        hideOverlay(attempt.token),
      );
      return isReady === true && isCurrent(attempt);
    } finally {
      currentAttempt = undefined;
    }
  }

  async function showAndPrepare(icao: string, attempt: Attempt): Promise<boolean> {
    await show(icao, attempt.token);
    await paint();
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

  return Object.assign(enter, { cancel, checkOwner });
}
