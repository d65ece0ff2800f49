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
  let launchStateRequest: Promise<LaunchState | null> | undefined;
  let isSignalled = false;
  let lastBlocked: boolean | undefined;
  let sequence = 0;

  /** Asked once a page; a shell that does not answer counts as none. */
  function requestLaunchState(): Promise<LaunchState | null> {
    launchStateRequest ??= launch.state().catch(() => null);
    return launchStateRequest;
  }

  async function signalLaunchFinished(): Promise<void> {
    if (isSignalled) return;
    isSignalled = true;
    try {
      const current = await requestLaunchState();
      if (!current) return;
      await document.fonts?.ready;
      await waitForHomeTransition(root);
      await nextFrame();
      await nextFrame();
      const { accepted } = await launch.ready({ generation: current.generation });
      if (accepted === true) events.dispatchEvent(new Event('airport-app-launch-finished'));
    } catch (cause) {
      console.warn('Launch readiness could not be delivered', cause);
    }
  }

  function reportLaunchContext(): void {
    const isBlocked =
      document.querySelector('dialog[open]') !== null ||
      root.dataset['homeTransition'] === 'leaving' ||
      root.hasAttribute('data-app-tool-panel-open');
    if (isBlocked === lastBlocked) return;
    lastBlocked = isBlocked;
    const context = { blocked: isBlocked, sequence: ++sequence };
    requestLaunchState()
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
function waitForHomeTransition(root: HTMLElement): Promise<void> {
  const isEntering = () => root.dataset['homeTransition'] === 'entering';
  if (!isEntering()) return Promise.resolve();
  return new Promise((done) => {
    const observer = new MutationObserver(() => {
      if (isEntering()) return;
      observer.disconnect();
      done();
    });
    observer.observe(root, { attributes: true, attributeFilter: ['data-home-transition'] });
  });
}

let pageSignals: ReturnType<typeof createLaunchSignals> | undefined;
const getPageSignals = () => {
  pageSignals ??= createLaunchSignals();
  return pageSignals;
};

/** Only the first call of a page counts. */
export const signalLaunchFinished = (): Promise<void> => getPageSignals().signalLaunchFinished();
export const watchLaunchContext = (): (() => void) => getPageSignals().watchLaunchContext();
