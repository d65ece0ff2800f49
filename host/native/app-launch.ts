import { type NativePlugin, nativeError } from './plugin';

const KEY = 'host:launch';

/**
 * Each browser tab counts as one launch of the app. `finished` is set when the tab's first page is ready, so that later
 * pages in the tab do not count as another launch.
 */
export function createAppLaunch(session: Storage): NativePlugin {
  /** Pages call the random id of a launch its `generation`. */
  type Launch = { generation: string; finished: boolean };

  function readOrCreateLaunch(): Launch {
    const stored = session.getItem(KEY);
    if (stored) return JSON.parse(stored);
    const randomId = crypto.randomUUID();
    const newLaunch: Launch = { generation: randomId, finished: false };
    session.setItem(KEY, JSON.stringify(newLaunch));
    return newLaunch;
  }

  return {
    name: 'AppLaunch',
    methods: {
      state: () => ({ generation: readOrCreateLaunch().generation }),
      ready({ generation }) {
        const launch = readOrCreateLaunch();
        const accepted = generation === launch.generation && !launch.finished;
        if (accepted) session.setItem(KEY, JSON.stringify({ ...launch, finished: true }));
        return { accepted };
      },
      /**
       * The page reports whether a dialog or panel covers it (`blocked`), so that a phone can delay its own messages. A
       * desktop shows no such messages, so this only checks the arguments.
       */
      context({ blocked, sequence }) {
        if (typeof blocked !== 'boolean' || !Number.isInteger(sequence))
          throw nativeError('A launch context names "blocked" and "sequence"', 'INVALID_ARGUMENT');
      },
    },
  };
}
