import { nativeError, type StandIn } from './stand-in';

const KEY = 'host:launch';

/** A launch of the app is a browser tab: its first page that is ready ends the launch, later pages belong to it. */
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
      /** A phone's shell holds notices back while a page is blocked; a desktop shows none of its own. */
      context({ blocked, sequence }) {
        if (typeof blocked !== 'boolean' || !Number.isInteger(sequence))
          throw nativeError('A launch context names "blocked" and "sequence"', 'INVALID_ARGUMENT');
      },
    },
  };
}
