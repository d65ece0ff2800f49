import { nativeError, type StandIn } from './stand-in';

const KEY = 'host:launch';

/**
 * Each browser tab counts as one launch of the app. The launch ends when the first page is ready. Later pages belong to
 * it.
 */
export function createAppLaunch(session: Storage): StandIn {
  type Launch = { generation: string; finished: boolean };

  function launch(): Launch {
    const stored = session.getItem(KEY);
    if (stored) return JSON.parse(stored);
    const fresh = { generation: crypto.randomUUID(), finished: false };
    session.setItem(KEY, JSON.stringify(fresh));
    return fresh;
  }

  return {
    name: 'AppLaunch',
    methods: {
      state: () => ({ generation: launch().generation }),
      ready({ generation }) {
        const current = launch();
        const accepted = generation === current.generation && !current.finished;
        if (accepted) session.setItem(KEY, JSON.stringify({ ...current, finished: true }));
        return { accepted };
      },
      /** On phones, notices wait while a page is blocked. A desktop shows no such notices. */
      context({ blocked, sequence }) {
        if (typeof blocked !== 'boolean' || !Number.isInteger(sequence))
          throw nativeError('A launch context names "blocked" and "sequence"', 'INVALID_ARGUMENT');
      },
    },
  };
}
