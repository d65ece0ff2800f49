import type { MapUpdateRow } from '../home/packages/manager';
import type { MemberClient, MemberState } from '../runtime/member/client';
import { deviceClock } from '../runtime/page/device-clock';
import { isPageVisible } from '../runtime/page/page-visibility';
import { isLiveAllowed } from '../runtime/requests/app-fetch';
import { readStored } from '../runtime/settings/storage';
import type { JourneyChanges, JourneysPlugin } from './journey-plugin';
import { emptyJourneyState, type JourneyState } from './journey-state';

const MIN_CHECK_INTERVAL_MS = 120_000;
const FAILED = '目前無法完成操作，請稍後重試。';
const GUEST = '';
/** Used as the owner if a member is signed in, but their e-mail address is unknown. Equals no real address. */
const UNKNOWN_MEMBER = 'member';

export type JourneySyncOptions = {
  plugin: JourneysPlugin;
  members: Pick<MemberClient, 'state' | 'subscribe'>;
  notify(text: string): void;
  /** Redraws everything that shows trips. */
  redraw(): void;
  /** Called before another user's trips are loaded. Must close everything that shows a trip of the previous one. */
  onOwnerChange(): void;
  /** Called after each response, when it has been drawn. */
  onState(state: JourneyState): void;
};

/** Holds the current user's trips as the native app last returned them. Ignores responses for previous users. */
export function createJourneySync({ plugin, members, notify, redraw, onOwnerChange, onState }: JourneySyncOptions) {
  let state = emptyJourneyState();
  let hasLoadedTrips = false;
  let disposed = false;
  let owner = GUEST;
  /** Calls that began at a lower count are for an earlier owner. They are neither sent nor applied. */
  let ownerChangeCount = 0;
  /** The owner whose trips were last requested from the native app. Undefined before the first request. */
  let requestedOwner: string | undefined;
  /** Whether that request has failed. The next `loadTripsFor` then repeats it. */
  let hasRequestFailed = false;
  /** Whether the native app has switched to the current owner. Until then, it must not change any trips. */
  let isNativeAppReady = false;
  let lastOperation: Promise<unknown> = Promise.resolve();
  let mapVersionsJson = '';
  let mapVersions: readonly MapUpdateRow[] | undefined;
  let lastCheckAt = Number.NEGATIVE_INFINITY;
  let unsubscribe = () => {};
  let markMemberServiceResponded = () => {};
  /** Resolves when the member service has responded. Until then, it is unknown whose trips a change belongs to. */
  const memberServiceResponded = new Promise<void>((resolve) => (markMemberServiceResponded = resolve));
  let pendingCheck: { ownerChangeCount: number; done: Promise<void> } | undefined;

  const isOwnerUnchangedSince = (earlierChangeCount: number) => !disposed && earlierChangeCount === ownerChangeCount;
  const isNetworkAllowed = () => readStored('airport-app-online') !== 'false';

  /** Applies a response of the native app, unless the owner has changed since the request. */
  function applyState(response: JourneyState, changeCountAtRequest: number): void {
    if (!isOwnerUnchangedSince(changeCountAtRequest)) return;
    state = { ...emptyJourneyState(), ...response };
    // The native app can return a member's trips while the member service does not know that a member is signed in.
    const isUnknownMember = state.accountScoped && owner === GUEST;
    if (isUnknownMember) owner = UNKNOWN_MEMBER;
    hasLoadedTrips = true;
    redraw();
    onState(state);
  }

  /**
   * Runs an operation on the native app when all earlier ones have ended. Shows a failure to the user, and also
   * rejects. Rejects without a message if the user changes before the end.
   */
  function enqueue(operation: () => Promise<void>, { switchesOwner = false } = {}): Promise<void> {
    const changeCountAtRequest = ownerChangeCount;
    const assertSameOwner = () => {
      if (!isOwnerUnchangedSince(changeCountAtRequest)) throw new Error('The user has changed in the meantime');
    };
    const done = lastOperation.then(async () => {
      assertSameOwner();
      if (!isNativeAppReady && !switchesOwner) throw new Error('The native app has not switched to this user');
      try {
        await operation();
      } catch (cause) {
        if (isOwnerUnchangedSince(changeCountAtRequest)) notify((cause as Error | undefined)?.message || FAILED);
        throw cause;
      }
      assertSameOwner();
    });
    lastOperation = done.catch(() => undefined);
    return done;
  }

  /** Calls the native app and applies its response. Shows a failure to the user, and also rejects. */
  function request(call: () => Promise<JourneyState>): Promise<void> {
    const changeCountAtRequest = ownerChangeCount;
    return enqueue(async () => applyState(await call(), changeCountAtRequest));
  }

  /** Like `request`, but never rejects. For calls that the user did not trigger. */
  const requestQuietly = (call: () => Promise<JourneyState>): Promise<void> =>
    request(call).catch((cause) => console.warn('The trips stay as they were', cause));

  // ── The owner of the trips ──

  /** Forgets the previous owner's trips. Until the new ones have been loaded, there are none. */
  function resetForOwner(newOwner: string): void {
    owner = newOwner;
    requestedOwner = newOwner;
    hasRequestFailed = false;
    ownerChangeCount += 1;
    hasLoadedTrips = false;
    isNativeAppReady = false;
    lastCheckAt = Number.NEGATIVE_INFINITY;
    state = emptyJourneyState();
  }

  function setOwner(newOwner: string): void {
    const isFirstOwner = requestedOwner === undefined && !hasLoadedTrips;
    resetForOwner(newOwner);
    if (!isFirstOwner) onOwnerChange();
    redraw();

    const changeCountAtRequest = ownerChangeCount;
    enqueue(() => switchNativeAppTo(newOwner), { switchesOwner: true }).then(
      () => checkFlights({ force: true }),
      (cause) => {
        if (!isOwnerUnchangedSince(changeCountAtRequest)) return;
        console.warn('The trips of this owner did not arrive', cause);
        hasRequestFailed = true;
      },
    );
  }

  /**
   * Makes the native app switch to an owner, and sends it the network permission and the versions of the maps. Applies
   * each response. Ends early if the owner changes again.
   */
  async function switchNativeAppTo(newOwner: string): Promise<void> {
    const changeCountAtRequest = ownerChangeCount;
    const response = await plugin.scope({ owner: newOwner });
    if (!isOwnerUnchangedSince(changeCountAtRequest)) return;
    isNativeAppReady = true;
    applyState(response, changeCountAtRequest);

    const versions = mapVersions; // `setMapVersions` sends later changes by itself.
    const calls = [
      () => plugin.state(),
      () => plugin.update({ action: 'settings', data: { network: isNetworkAllowed() } }),
    ];
    if (versions) calls.push(() => sendMapVersions(versions));
    for (const call of calls)
      if (isOwnerUnchangedSince(changeCountAtRequest)) applyState(await call(), changeCountAtRequest);
  }

  /** Loads the trips of the signed-in member or the guest, unless they are already loaded or on their way. */
  function loadTripsFor({ ready: hasServiceResponded, available: isServiceAvailable, member }: MemberState): void {
    if (!hasServiceResponded || disposed) return;
    markMemberServiceResponded();
    // Without the member service, the owner stays the same.
    const ownerToShow = isServiceAvailable ? (member?.email ?? GUEST) : requestedOwner;
    if (ownerToShow === undefined) {
      if (!hasLoadedTrips) showTripsOfLastOwner();
      return;
    }
    if (ownerToShow !== requestedOwner || hasRequestFailed) setOwner(ownerToShow);
  }

  /**
   * Requests the trips without telling the native app an owner, so that it returns those of the last one. Used if the
   * member service is not available, because it is then unknown whose trips to show.
   */
  function showTripsOfLastOwner(): void {
    isNativeAppReady = true;
    void requestQuietly(() => plugin.state());
  }

  // ── Updates ──

  /**
   * Asks the native app to check the flights for changes: at most every two minutes unless forced, and only while the
   * page is visible.
   */
  function checkFlights({ force = false } = {}): Promise<void> {
    if (!hasLoadedTrips || disposed || !isLiveAllowed()) return Promise.resolve();
    if (pendingCheck?.ownerChangeCount === ownerChangeCount) return pendingCheck.done;
    if (!force && deviceClock.now() - lastCheckAt < MIN_CHECK_INTERVAL_MS) return Promise.resolve();
    lastCheckAt = deviceClock.now();
    const thisCheck = {
      ownerChangeCount,
      done: requestQuietly(() => plugin.refresh()).finally(() => {
        if (pendingCheck === thisCheck) pendingCheck = undefined;
      }),
    };
    pendingCheck = thisCheck;
    return thisCheck.done;
  }

  /**
   * Loads the trips again, because the native app also changes them, for example after a reminder. If the first request
   * has failed, repeats that.
   */
  async function reloadTrips(): Promise<void> {
    if (!isPageVisible() || disposed) return;
    if (!hasLoadedTrips) return loadTripsFor(members.state);
    await requestQuietly(() => plugin.state());
    await checkFlights();
  }

  /** Makes a change and returns the new state. */
  async function update<Action extends keyof JourneyChanges>(
    action: Action,
    data: JourneyChanges[Action],
  ): Promise<JourneyState> {
    if (!members.state.ready) await memberServiceResponded;
    await request(() => plugin.update({ action, data }));
    return state;
  }

  const sendMapVersions = (versions: readonly MapUpdateRow[]) => plugin.mapUpdates({ rows: versions });

  function setMapVersions(versions: readonly MapUpdateRow[]): void {
    const json = JSON.stringify(versions);
    if (json === mapVersionsJson || disposed) return;
    mapVersionsJson = json;
    mapVersions = versions;
    redraw();
    if (hasLoadedTrips) void requestQuietly(() => sendMapVersions(versions));
  }

  /** Tells the native app whether it may use the network. If so, the flights are checked at once. */
  async function saveNetworkPermission(): Promise<void> {
    const data = { network: isNetworkAllowed() };
    await requestQuietly(() => plugin.update({ action: 'settings', data }));
    await checkFlights({ force: true });
  }

  return {
    /** Loads the signed-in user's trips, now and after each change of user. */
    connect(): void {
      unsubscribe = members.subscribe(loadTripsFor);
    },
    get state() {
      return state;
    },
    get ready() {
      return hasLoadedTrips;
    },
    get owner() {
      return owner;
    },
    get mapVersions(): readonly MapUpdateRow[] {
      return mapVersions ?? [];
    },
    request,
    requestQuietly,
    update,
    checkFlights,
    reloadTrips,
    setMapVersions,
    saveNetworkPermission,
    dispose(): void {
      disposed = true;
      unsubscribe();
    },
  };
}

export type JourneySync = ReturnType<typeof createJourneySync>;
