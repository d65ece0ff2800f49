import { registerPlugin } from './native-bridge';

type LaunchState = { generation: unknown };
export type AppLaunch = {
  state(): Promise<LaunchState>;
  ready(launch: LaunchState): Promise<{ accepted?: boolean }>;
  context(context: LaunchState & { blocked: boolean; sequence: number }): Promise<unknown>;
};

export type LaunchSignalOptions = {
  launch?: AppLaunch;
  document?: Document;
  events?: EventTarget;
  nextFrame?: () => Promise<unknown>;
};

/** Tells the native shell when this page has really painted, and whether something covers it. */
export function createLaunchSignals({
  launch = registerPlugin<AppLaunch>('AppLaunch'),
  document = globalThis.document,
  events = window,
  nextFrame = () => new Promise(requestAnimationFrame),
}: LaunchSignalOptions = {}) {
  const root = document.documentElement;
  let state: Promise<LaunchState | null> | undefined;
  let finished = false;
  let blocked: boolean | undefined;
  let sequence = 0;

  /** Asked once a page; a shell that does not answer counts as none. */
  function launchState(): Promise<LaunchState | null> {
    state ??= launch.state().catch(() => null);
    return state;
  }

  async function signalLaunchFinished(): Promise<void> {
    if (finished) return;
    finished = true;
    try {
      const current = await launchState();
      if (!current) return;
      await document.fonts?.ready;
      await homeTransitionEntered(root);
      await nextFrame();
      await nextFrame();
      const { accepted } = await launch.ready({ generation: current.generation });
      if (accepted === true) events.dispatchEvent(new Event('airport-app-launch-finished'));
    } catch (cause) {
      console.warn('Launch readiness could not be delivered', cause);
    }
  }

  function reportLaunchContext(): void {
    const now =
      document.querySelector('dialog[open]') !== null ||
      root.dataset['homeTransition'] === 'leaving' ||
      root.hasAttribute('data-app-tool-panel-open');
    if (now === blocked) return;
    blocked = now;
    const context = { blocked: now, sequence: ++sequence };
    launchState()
      .then((current) => current && launch.context({ ...context, generation: current.generation }))
      .catch(() => undefined); // the shell then keeps what it knew
  }

  /** Reports at once and whenever a dialog, the way to an airport or a tool panel opens or closes. */
  function watchLaunchContext(): () => void {
    const observer = new MutationObserver(reportLaunchContext);
    observer.observe(document.body, { subtree: true, attributes: true, attributeFilter: ['open'] });
    observer.observe(root, { attributes: true, attributeFilter: ['data-home-transition', 'data-app-tool-panel-open'] });
    reportLaunchContext();
    return () => observer.disconnect();
  }

  return { signalLaunchFinished, reportLaunchContext, watchLaunchContext };
}

/** While the island map moves in, the page is not yet what the user will see. */
function homeTransitionEntered(root: HTMLElement): Promise<void> {
  const entering = () => root.dataset['homeTransition'] === 'entering';
  if (!entering()) return Promise.resolve();
  return new Promise((done) => {
    const observer = new MutationObserver(() => {
      if (entering()) return;
      observer.disconnect();
      done();
    });
    observer.observe(root, { attributes: true, attributeFilter: ['data-home-transition'] });
  });
}

let pageSignals: ReturnType<typeof createLaunchSignals> | undefined;
const ofThisPage = () => {
  pageSignals ??= createLaunchSignals();
  return pageSignals;
};

/** Only the first call of a page counts. */
export const signalLaunchFinished = (): Promise<void> => ofThisPage().signalLaunchFinished();
export const watchLaunchContext = (): (() => void) => ofThisPage().watchLaunchContext();
