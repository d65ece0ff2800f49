import type { MapUpdateRow } from '../home/packages/manager';
import type { MemberClient, MemberState } from '../runtime/member/client';
import { deviceClock } from '../runtime/page/device-clock';
import { isPageVisible } from '../runtime/page/page-visibility';
import { isLiveAllowed } from '../runtime/requests/app-fetch';
import { readStored } from '../runtime/settings/storage';
import type { JourneyChanges, JourneysPlugin } from './journey-plugin';
import { type JourneyState, noJourneys } from './journey-state';

const REFRESH_MS = 120_000;
const FAILED = '目前無法完成操作，請稍後重試。';
/** Used as the owner if a member is signed in, but their e-mail address is unknown. Equals no real address. */
const UNKNOWN_MEMBER = 'member';

export type JourneySyncOptions = {
  journeys: JourneysPlugin;
  members: Pick<MemberClient, 'state' | 'subscribe'>;
  notify(text: string): void;
  /** Redraws everything that shows trips. */
  redraw(): void;
  /** Called before another user's trips are loaded. Must close everything that shows a trip of the previous one. */
  onOwnerChange(): void;
  /** Called after each response, when it has been drawn. */
  onState(state: JourneyState): void;
};

type Apply = (response: JourneyState) => void;

/** Holds the current user's trips as the native app last returned them. Ignores responses for previous users. */
export function createJourneySync({ journeys, members, notify, redraw, onOwnerChange, onState }: JourneySyncOptions) {
  let state = noJourneys();
  let ready = false;
  let disposed = false;
  let owner = '';
  /** Increases with each change of user. Calls for an earlier user are neither sent nor applied. */
  let ownerVersion = 0;
  /**
   * The owner whose trips were requested from the native app. Undefined before the first request and after a failed
   * one.
   */
  let loadedOwner: string | undefined;
  /** The owner of the last request, whether or not it succeeded. */
  let requestedOwner: string | undefined;
  /** Whether the native app has switched to the current owner. */
  let isOwnerSet = false;
  let lastCall: Promise<unknown> = Promise.resolve();
  let mapRowsJson = '';
  let mapRows: readonly MapUpdateRow[] | undefined;
  let lastRefresh = Number.NEGATIVE_INFINITY;
  let unsubscribe = () => {};
  let markMemberKnown = () => {};
  /** Resolves when the member service has responded. Until then, it is unknown whose trips a change belongs to. */
  const memberKnown = new Promise<void>((resolve) => (markMemberKnown = resolve));
  let pendingRefresh: { ownerVersion: number; done: Promise<void> } | undefined;

  const isCurrent = (version: number) => !disposed && version === ownerVersion;
  const isNetworkAllowed = () => readStored('airport-app-online') !== 'false';

  function apply(response: JourneyState, version: number): void {
    if (!isCurrent(version)) return;
    state = { ...noJourneys(), ...response };
    if (state.accountScoped && !owner) owner = UNKNOWN_MEMBER;
    ready = true;
    redraw();
    onState(state);
  }

  /** Makes one plugin call after the other. Shows failures to the user, and also rejects. */
  function run(operation: (apply: Apply) => Promise<unknown>, needsOwner = true): Promise<void> {
    const version = ownerVersion;
    const checkOwner = () => {
      if (!isCurrent(version) || (needsOwner && !isOwnerSet))
        throw new Error('These are no longer the trips of the page');
    };
    const done = lastCall.then(async () => {
      checkOwner();
      try {
        await operation((response) => apply(response, version));
      } catch (cause) {
        if (isCurrent(version)) notify((cause as Error | undefined)?.message || FAILED);
        throw cause;
      }
      checkOwner();
    });
    lastCall = done.catch(() => undefined);
    return done;
  }

  /** Like `run`, but never rejects. For calls that the user did not trigger. */
  const runQuietly = (operation: (apply: Apply) => Promise<unknown>): Promise<void> =>
    run(operation).catch((cause) => console.warn('The trips stay as they were', cause));

  // ── The owner of the trips ──

  function setOwner(newOwner: string): void {
    // Open pages can stay if no trips were shown before.
    const isFirst = requestedOwner === undefined && !ready;
    loadedOwner = requestedOwner = owner = newOwner;
    ownerVersion += 1;
    ready = false;
    isOwnerSet = false;
    lastRefresh = Number.NEGATIVE_INFINITY;
    state = noJourneys();
    if (!isFirst) onOwnerChange();
    redraw();

    const version = ownerVersion;
    run(async (applyAnswer) => {
      const applyResult = async (call: () => Promise<JourneyState>) => {
        if (isCurrent(version)) applyAnswer(await call());
      };
      await applyResult(async () => {
        const response = await journeys.scope({ owner: newOwner });
        if (isCurrent(version)) isOwnerSet = true;
        return response;
      });
      const rows = mapRows; // Later changes of the maps are sent separately.
      await applyResult(() => journeys.state());
      await applyResult(() => journeys.update({ action: 'settings', data: { network: isNetworkAllowed() } }));
      if (rows) await applyResult(() => journeys.mapUpdates({ rows }));
    }, false).then(
      () => refresh(true),
      (cause) => {
        if (!isCurrent(version)) return;
        console.warn('The trips of this owner did not arrive', cause);
        loadedOwner = undefined; // Makes the next member report request the trips again.
      },
    );
  }

  function onMemberChange({ ready: isKnown, available: isServiceAvailable, member }: MemberState): void {
    if (!isKnown || disposed) return;
    markMemberKnown();
    const email = member?.email ?? '';
    const hasLastRequestFailed = requestedOwner !== undefined && loadedOwner === undefined;
    const hasNoTripsYet = requestedOwner === undefined && !ready;
    if (isServiceAvailable) {
      if (email !== loadedOwner) setOwner(email);
    } else if (hasLastRequestFailed) setOwner(requestedOwner!);
    else if (hasNoTripsYet) showTripsOfLastOwner();
  }

  /** Shows the trips that the native app had last, because the member service does not say whose trips to show. */
  function showTripsOfLastOwner(): void {
    isOwnerSet = true;
    void runQuietly(async (applyAnswer) => applyAnswer(await journeys.state()));
  }

  // ── Updates ──

  /**
   * Asks the native app to check the flights for changes: at most every two minutes unless forced, and only while the
   * page is visible.
   */
  function refresh(force = false): Promise<void> {
    if (!ready || disposed || !isLiveAllowed()) return Promise.resolve();
    if (pendingRefresh?.ownerVersion === ownerVersion) return pendingRefresh.done;
    if (!force && deviceClock.now() - lastRefresh < REFRESH_MS) return Promise.resolve();
    lastRefresh = deviceClock.now();
    const thisRefresh = {
      ownerVersion,
      done: runQuietly(async (applyAnswer) => applyAnswer(await journeys.refresh())).finally(() => {
        if (pendingRefresh === thisRefresh) pendingRefresh = undefined;
      }),
    };
    pendingRefresh = thisRefresh;
    return thisRefresh.done;
  }

  /**
   * Loads the trips again, because the native app also changes them, for example after a reminder. Repeats a first
   * request that has failed.
   */
  async function reload(): Promise<void> {
    if (!isPageVisible() || disposed) return;
    if (!ready) return onMemberChange(members.state);
    await runQuietly(async (applyAnswer) => applyAnswer(await journeys.state()));
    await refresh();
  }

  /** Makes a change and returns the new state. */
  async function update<Action extends keyof JourneyChanges>(
    action: Action,
    data: JourneyChanges[Action],
  ): Promise<JourneyState> {
    if (!members.state.ready) await memberKnown;
    await run(async (applyAnswer) => applyAnswer(await journeys.update({ action, data })));
    return state;
  }

  function setMaps(rows: readonly MapUpdateRow[]): void {
    const text = JSON.stringify(rows);
    if (text === mapRowsJson || disposed) return;
    mapRowsJson = text;
    mapRows = rows;
    redraw();
    if (ready) void runQuietly(async (applyAnswer) => applyAnswer(await journeys.mapUpdates({ rows })));
  }

  async function reportNetwork(): Promise<void> {
    const data = { network: isNetworkAllowed() };
    await runQuietly(async (applyAnswer) => applyAnswer(await journeys.update({ action: 'settings', data })));
    await refresh(true);
  }

  return {
    /** Loads the signed-in user's trips, now and after each change of user. */
    connect(): void {
      unsubscribe = members.subscribe(onMemberChange);
    },
    get state() {
      return state;
    },
    get ready() {
      return ready;
    },
    get owner() {
      return owner;
    },
    get mapRows(): readonly MapUpdateRow[] {
      return mapRows ?? [];
    },
    run,
    runQuietly,
    update,
    refresh,
    reload,
    setMaps,
    tellNetwork: reportNetwork,
    dispose(): void {
      disposed = true;
      unsubscribe();
    },
  };
}

export type JourneySync = ReturnType<typeof createJourneySync>;
