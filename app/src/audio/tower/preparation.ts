import type { AirportCode } from '../../core/capabilities';
import { type ATCPreparationSettings, getATCPreparationSettings } from './preparation-setting';
import { type PreparedATCPlayer, prepareATCEntry } from './prepared-player';
import { ATC_STREAMS } from './streams';

export type ATCPreparationSession = {
  /** The player that is kept ready for createATCLivePlayer. Null if there is none. */
  readonly prepared: PreparedATCPlayer | null;
  readonly enabled: boolean;
  dispose(): void;
};

export type SessionOptions = {
  airport: AirportCode;
  settings?: ATCPreparationSettings;
  prepare?: typeof prepareATCEntry;
  /** Called before the prepared player is replaced or removed. */
  onReset?: () => void;
};

/** Keeps a player ready for the tower's radio while the switch in the settings is on. */
export function createATCPreparationSession({
  airport,
  settings = getATCPreparationSettings(),
  prepare = prepareATCEntry,
  onReset,
}: SessionOptions): ATCPreparationSession | null {
  if (!ATC_STREAMS[airport]) return null;
  let preparedPlayer: PreparedATCPlayer | null = null;
  let enabled: boolean | undefined;
  /** Number of the current prepared player. A result for an earlier one is ignored. */
  let playerNumber = 0;
  let isDisposed = false;

  function discardPreparedPlayer(): void {
    playerNumber++;
    onReset?.();
    preparedPlayer?.dispose();
    preparedPlayer = null;
  }

  async function preparePlayer(): Promise<void> {
    const ownNumber = playerNumber;
    let isReady = false;
    settings.report('loading');
    try {
      preparedPlayer = prepare({ airport });
      if (preparedPlayer) isReady = await preparedPlayer.ready;
    } catch (cause) {
      console.warn("The tower's player could not be prepared", cause);
    }
    if (ownNumber === playerNumber) settings.report(isReady ? 'ready' : 'failed');
  }

  const unsubscribe = settings.subscribe((state) => {
    if (state.enabled === enabled) return;
    enabled = state.enabled;
    discardPreparedPlayer();
    if (enabled) void preparePlayer();
    else settings.report('off');
  });

  return {
    get prepared() {
      return preparedPlayer;
    },
    get enabled() {
      return enabled === true && !isDisposed;
    },
    dispose() {
      if (isDisposed) return;
      isDisposed = true;
      unsubscribe();
      discardPreparedPlayer();
    },
  };
}

/**
 * Blocks input to everything but the loading screen until the player for the tower's radio is ready or has failed.
 * Resolves with whether it is ready.
 */
export async function waitForATCPreparation(
  prepared: Pick<PreparedATCPlayer, 'root' | 'ready'>,
  page: Document = document,
): Promise<boolean> {
  const loadingScreen = page.getElementById('loading');
  const previousPointerEvents = loadingScreen?.style.pointerEvents ?? '';
  const inertElements = ([...page.body.children] as HTMLElement[]).filter((child) => {
    const staysActive = child === loadingScreen || child === prepared.root;
    return !staysActive && !child.inert && !child.matches('script, style, link');
  });
  for (const child of inertElements) child.inert = true;
  if (loadingScreen) loadingScreen.style.pointerEvents = 'auto';
  try {
    return await prepared.ready;
  } finally {
    for (const child of inertElements) child.inert = false;
    if (loadingScreen) loadingScreen.style.pointerEvents = previousPointerEvents;
  }
}
