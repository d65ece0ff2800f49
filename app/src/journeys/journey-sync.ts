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
/** Stands for a member whose e-mail is not known; it equals none. */
const UNKNOWN_MEMBER = 'member';

export type JourneySyncOptions = {
  journeys: JourneysPlugin;
  members: Pick<MemberClient, 'state' | 'subscribe'>;
  notify(text: string): void;
  /** What shows the trips is drawn anew. */
  redraw(): void;
  /** Somebody else's trips follow: whatever shows a trip of the owner before closes. */
  onOwnerChange(): void;
  /** An answer arrived and is drawn; some ask for more than that. */
  onState(state: JourneyState): void;
};

type Apply = (answer: JourneyState) => void;

/** Holds the native side's last answer for the current owner, and lets no answer for another one through. */
export function createJourneySync({ journeys, members, notify, redraw, onOwnerChange, onState }: JourneySyncOptions) {
  let state = noJourneys();
  let ready = false;
  let disposed = false;
  let owner = '';
  /** Counts the owners. What was asked for an earlier one is neither sent nor applied any more. */
  let epoch = 0;
  /** The owner that this page asked the native side for; none until the first, and after that failed. */
  let scoped: string | undefined;
  /** The owner that this page asked for last, whether or not that succeeded. */
  let named: string | undefined;
  /** The native side answers for the owner of this page. */
  let isOwnerSet = false;
  let tail: Promise<unknown> = Promise.resolve();
  let mapText = '';
  let mapRows: readonly MapUpdateRow[] | undefined;
  let lastRefresh = Number.NEGATIVE_INFINITY;
  let unsubscribe = () => {};
  let markMemberKnown = () => {};
  /** Until the member service has answered or failed, nobody knows whose trips a change belongs to. */
  const memberKnown = new Promise<void>((resolve) => (markMemberKnown = resolve));
  let refreshing: { epoch: number; done: Promise<void> } | undefined;

  const isCurrent = (asked: number) => !disposed && asked === epoch;
  const network = () => readStored('airport-app-online') !== 'false';

  function apply(answer: JourneyState, asked: number): void {
    if (!isCurrent(asked)) return;
    state = { ...noJourneys(), ...answer };
    if (state.accountScoped && !owner) owner = UNKNOWN_MEMBER;
    ready = true;
    redraw();
    onState(state);
  }

  /** Plugin calls run one after the other. A failure is shown here; the caller only learns that there was one. */
  function run(operation: (apply: Apply) => Promise<unknown>, needsOwner = true): Promise<void> {
    const asked = epoch;
    const checkOwner = () => {
      if (!isCurrent(asked) || (needsOwner && !isOwnerSet))
        throw new Error('These are no longer the trips of the page');
    };
    const done = tail.then(async () => {
      checkOwner();
      try {
        await operation((answer) => apply(answer, asked));
      } catch (cause) {
        if (isCurrent(asked)) notify((cause as Error | undefined)?.message || FAILED);
        throw cause;
      }
      checkOwner();
    });
    tail = done.catch(() => undefined);
    return done;
  }

  /** For what the page asks by itself: the failure was shown, and the last state stays. */
  const runQuietly = (operation: (apply: Apply) => Promise<unknown>): Promise<void> =>
    run(operation).catch((cause) => console.warn('The trips stay as they were', cause));

  // ── Whose trips ──

  function setOwner(next: string): void {
    const isFirst = named === undefined && !ready; // nobody's trips were shown: what lies open may stay
    scoped = named = owner = next;
    epoch += 1;
    ready = false;
    isOwnerSet = false;
    lastRefresh = Number.NEGATIVE_INFINITY;
    state = noJourneys();
    if (!isFirst) onOwnerChange();
    redraw();

    const asked = epoch;
    run(async (applyAnswer) => {
      const take = async (call: () => Promise<JourneyState>) => {
        if (isCurrent(asked)) applyAnswer(await call());
      };
      await take(async () => {
        const answer = await journeys.scope({ owner: next });
        if (isCurrent(asked)) isOwnerSet = true;
        return answer;
      });
      const rows = mapRows; // later ones are sent when they come
      await take(() => journeys.state());
      await take(() => journeys.update({ action: 'settings', data: { network: network() } }));
      if (rows) await take(() => journeys.mapUpdates({ rows }));
    }, false).then(
      () => refresh(true),
      (cause) => {
        if (!isCurrent(asked)) return;
        console.warn('The trips of this owner did not arrive', cause);
        scoped = undefined; // the next report asks again
      },
    );
  }

  function onMember({ ready: isKnown, available, member }: MemberState): void {
    if (!isKnown || disposed) return;
    markMemberKnown();
    if (available) {
      const next = member?.email ?? '';
      if (next !== scoped) setOwner(next);
    } else if (named === undefined) {
      if (ready) return;
      // Nobody can say who is signed in: the native side still knows whose trips it showed last.
      isOwnerSet = true;
      void runQuietly(async (applyAnswer) => applyAnswer(await journeys.state()));
    } else if (scoped === undefined) setOwner(named);
  }

  // ── Bringing up to date ──

  /** At most one in two minutes, unless forced, and none while nobody looks. */
  function refresh(force = false): Promise<void> {
    if (!ready || disposed || !isLiveAllowed()) return Promise.resolve();
    if (refreshing?.epoch === epoch) return refreshing.done;
    if (!force && deviceClock.now() - lastRefresh < REFRESH_MS) return Promise.resolve();
    lastRefresh = deviceClock.now();
    const current = {
      epoch,
      done: runQuietly(async (applyAnswer) => applyAnswer(await journeys.refresh())).finally(() => {
        if (refreshing === current) refreshing = undefined;
      }),
    };
    refreshing = current;
    return current.done;
  }

  /** Reads what the native side did by itself, such as reminding; or asks once more for trips that did not arrive. */
  async function reload(): Promise<void> {
    if (!isPageVisible() || disposed) return;
    if (!ready) return onMember(members.state);
    await runQuietly(async (applyAnswer) => applyAnswer(await journeys.state()));
    await refresh();
  }

  /** Resolves to the state after the change. */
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
    if (text === mapText || disposed) return;
    mapText = text;
    mapRows = rows;
    redraw();
    if (ready) void runQuietly(async (applyAnswer) => applyAnswer(await journeys.mapUpdates({ rows })));
  }

  async function tellNetwork(): Promise<void> {
    const data = { network: network() };
    await runQuietly(async (applyAnswer) => applyAnswer(await journeys.update({ action: 'settings', data })));
    await refresh(true);
  }

  return {
    /** Asks for the trips of whoever is signed in, now and after each change. */
    connect(): void {
      unsubscribe = members.subscribe(onMember);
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
    tellNetwork,
    dispose(): void {
      disposed = true;
      unsubscribe();
    },
  };
}

export type JourneySync = ReturnType<typeof createJourneySync>;
