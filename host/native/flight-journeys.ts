import type { HostClient } from './host-client';
import { createPluginEvents, nativeError, type StandIn } from './stand-in';

/** What one owner has: a member by e-mail, the guest of this device under "". */
type OwnerRecord = {
  tracks: unknown[];
  events: unknown[];
  favorites: unknown[];
  recent: unknown[];
  notifications: boolean;
  background: boolean;
};
type JourneysRecord = { owner: string; owners: Record<string, OwnerRecord> };

const NOTHING: OwnerRecord = {
  tracks: [],
  events: [],
  favorites: [],
  recent: [],
  notifications: false,
  background: false,
};

/**
 * The user's trips, kept for each owner. Tracking flights and reminders are not built yet: the calls for them are
 * missing from `methods`, so pages hear that they are not implemented.
 */
export function createFlightJourneys({ host }: { host: HostClient }) {
  const events = createPluginEvents();
  let last: Promise<unknown> = Promise.resolve();

  /** Calls are answered one after the other, each with the record that the one before left. */
  function inTurn<Answer>(work: (record: JourneysRecord) => Answer | Promise<Answer>): Promise<Answer> {
    const answer = last.then(async () => {
      const stored = await host.call<JourneysRecord | null>('journeys');
      return work(stored ?? { owner: '', owners: {} });
    });
    last = answer.catch(() => undefined);
    return answer;
  }

  const recordOf = ({ owners }: JourneysRecord, owner: string): OwnerRecord => ({
    ...NOTHING,
    ...(Object.hasOwn(owners, owner) ? owners[owner] : undefined),
  });

  function stateOf(record: JourneysRecord) {
    const { owner } = record;
    return {
      ...recordOf(record, owner),
      permission: typeof Notification !== 'undefined' && Notification.permission === 'granted',
      accountScoped: owner !== '',
      guestTrackCount: recordOf(record, '').tracks.length,
    };
  }

  const plugin: StandIn = {
    name: 'FlightJourneys',
    events,
    methods: {
      scope({ owner }) {
        if (typeof owner !== 'string' || owner.length > 320)
          throw nativeError('An owner is an e-mail address, or "" for a guest', 'INVALID_ARGUMENT');
        return inTurn(async (record) => {
          const next = { ...record, owner };
          if (owner !== record.owner) await host.call('journeys', { method: 'PUT', body: next });
          return stateOf(next);
        });
      },
      state: () => inTurn(stateOf),
      /** A schedule brings the tracked flights up to date; without any there is nothing to change. */
      ingest({ payload }) {
        const { airport } = (payload ?? {}) as { airport?: unknown };
        if (typeof airport !== 'string') throw nativeError('A schedule names its airport', 'INVALID_ARGUMENT');
        return inTurn(stateOf);
      },
    },
  };

  return { plugin, tapNotification: () => events.emit('openJourney', {}) };
}
