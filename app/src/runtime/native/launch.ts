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

/** Reports to the native shell when the page has painted its first frame, and whether a dialog or panel covers it. */
export function createLaunchSignals({
  launch = registerPlugin<AppLaunch>('AppLaunch'),
  document = globalThis.document,
  events = window,
  nextFrame = () => new Promise(requestAnimationFrame),
}: LaunchSignalOptions = {}) {
  const root = document.documentElement;
  let launchStateRequest: Promise<LaunchState | null> | undefined;
  let isSignalled = false;
  let wasCovered: boolean | undefined;
  let sequence = 0;

  /** Requests the launch state once per page. Resolves with null if the shell has none. */
  function requestLaunchState(): Promise<LaunchState | null> {
    launchStateRequest ??= launch.state().catch(() => null);
    return launchStateRequest;
  }

  async function signalLaunchFinished(): Promise<void> {
    if (isSignalled) return;
    isSignalled = true;
    try {
      const launchState = await requestLaunchState();
      if (!launchState) return;
      await document.fonts?.ready;
      await waitForHomeTransition(root);
      await nextFrame();
      await nextFrame();
      const { accepted } = await launch.ready({ generation: launchState.generation });
      if (accepted === true) events.dispatchEvent(new Event('airport-app-launch-finished'));
    } catch (cause) {
      console.warn('Cannot report the end of the launch to the native shell', cause);
    }
  }

  const isPageCovered = (): boolean =>
    document.querySelector('dialog[open]') !== null ||
    root.dataset['homeTransition'] === 'leaving' ||
    root.hasAttribute('data-app-tool-panel-open');

  /** Tells the native shell whether something covers the page, if that has changed. */
  function reportLaunchContext(): void {
    const isCovered = isPageCovered();
    if (isCovered === wasCovered) return;
    wasCovered = isCovered;
    sequence += 1;
    sendContext({ blocked: isCovered, sequence }).catch(() => undefined); // the shell then keeps the previous context
  }

  async function sendContext(context: { blocked: boolean; sequence: number }): Promise<void> {
    const launchState = await requestLaunchState();
    if (launchState) await launch.context({ ...context, generation: launchState.generation });
  }

  /**
   * Tells the native shell whether a dialog, a panel or the transition to an airport covers the page, now and after
   * each change. Returns a function that stops this.
   */
  function watchWhetherPageIsCovered(): () => void {
    const observer = new MutationObserver(reportLaunchContext);
    observer.observe(document.body, { subtree: true, attributes: true, attributeFilter: ['open'] });
    observer.observe(root, { attributes: true, attributeFilter: ['data-home-transition', 'data-app-tool-panel-open'] });
    reportLaunchContext();
    return () => observer.disconnect();
  }

  return { signalLaunchFinished, reportLaunchContext, watchWhetherPageIsCovered };
}

/** Resolves when the home page's opening transition has ended. */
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

/**
 * Reports to the native shell that the page has painted its first frame. Only the first call on a page has an effect.
 */
export const signalLaunchFinished = (): Promise<void> => getPageSignals().signalLaunchFinished();
export const watchWhetherPageIsCovered = (): (() => void) => getPageSignals().watchWhetherPageIsCovered();
