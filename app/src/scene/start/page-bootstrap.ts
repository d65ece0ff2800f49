/*
 * Runs the start sequence of an airport page and decides when its loading screen closes. The
 * overlay and the readiness listeners are set up first, then the steps run one at a time up to the
 * request for the scene. The end of that request does not close the loading screen: an event on
 * the shared `events` target does. A failed step is shown to the user and sent out as
 * `airport-scene-error`, which comes back through the same listeners. They must therefore be
 * registered before a step can fail.
 */
import { escapeHtml } from '../../core/text';
import type { AppConfig } from '../../runtime/app-config';
import type { ListenerHandle } from '../../runtime/native/native-bridge';
import type { MapPackageStatus, MapPackagesPlugin } from '../../runtime/packages/map-packages';
import { withTimeout } from '../contracts/load-status';
import { showErrorPanel } from './error-panel';

const SCENE_TIMEOUT = '場景程式載入逾時，請重試。';

/** The functions that start an airport page, in the order of their calls. The page's entry module provides them. */
export type AirportPageSteps = {
  syncSystemBars(): void;
  wrapDetailShell(): { dispose(): void } | undefined;
  returnToHome(): void;
  waitForLoadingArt(): Promise<void>;
  installBackNavigation(): Promise<void>;
  markLoadingStatuses(): void;
  loadAppConfig(): Promise<AppConfig>;
  installSceneRuntime(airport: string, config: AppConfig): Promise<unknown>;
  /** Binds the controls that need the runtime, for example for settings, music and tool panels. */
  bindPageControls(airport: string, config: AppConfig): void;
  rendererContractFor(airport: string, config: AppConfig): string;
  installSelectSheets(): void;
  startMemberPreferenceSync(): unknown;
  loadEntrySound(): Promise<unknown>;
  loadScene(): Promise<unknown>;
  signalLaunchFinished(): Promise<void>;
};

export type AirportPageOptions = {
  steps: AirportPageSteps;
  maps: Pick<MapPackagesPlugin, 'addListener' | 'entryLoading' | 'inspect' | 'markOpened' | 'rollback'>;
  document?: Document;
  events?: EventTarget;
};

/**
 * Starts an airport page and loads its scene module. Every step that waits has a timeout and an error message of its
 * own, and every failure opens the error panel. Never rejects.
 */
export async function bootAirportPage({
  steps,
  maps,
  document = globalThis.document,
  events = window,
}: AirportPageOptions): Promise<void> {
  steps.syncSystemBars();
  const { body, documentElement: root } = document;
  const airport = body.dataset['airport'] ?? '';
  const shell = steps.wrapDetailShell();
  // The overlay starts before the first awaited step, so the user can already go back while the
  // checks below run.
  const overlay = bindEntryLoadingOverlay({ maps, onBack: steps.returnToHome });
  const disposePage = () => {
    shell?.dispose();
    overlay.dispose();
  };
  // Leaving the page also removes the overlay. If loading has already finished, the overlay's
  // `dispose` returns without doing anything.
  events.addEventListener('pagehide', disposePage, { once: true });
  // Not awaited, so the steps below do not depend on when the loading art is ready.
  void steps.waitForLoadingArt();

  // Separates failures of the preparation from failures of the scene. The error callback reads it
  // when the outcome is handled, not when the callback is created.
  let isSceneRequested = false;
  /** Closes the loading screen. `recordOutcome` stores whether the installed map package works. */
  const finishLoading = (recordOutcome: (request: { airport: string }) => Promise<unknown>) => {
    overlay.dispose();
    void steps.signalLaunchFinished();
    // A failure to record the outcome is only logged, because the loading screen is already closed
    // by then and the page can still be used.
    recordOutcome({ airport }).catch((cause) =>
      console.warn('Could not record whether this version of the map works', cause),
    );
  };
  trackSceneReadiness({
    document,
    events,
    onReady: () => finishLoading((request) => maps.markOpened(request)),
    // An error before the scene was even requested cannot come from the map package, so the package is not rolled back.
    onError: () => finishLoading(async (request) => isSceneRequested && maps.rollback(request)),
  });

  // Reads a failure that was noted on the body element. This also finds one that was noted before
  // the event listeners existed. An empty message is replaced by the default, and any state other
  // than `error` gives null.
  const readSceneFailure = (defaultMessage: string) =>
    body.dataset['sceneLoadState'] === 'error' ? new Error(body.dataset['sceneLoadMessage'] || defaultMessage) : null;

  try {
    const earlierFailure = readSceneFailure('場景程式載入失敗，請重試。');
    if (earlierFailure) throw earlierFailure;
    const screen = document.getElementById('loading');
    if (screen) screen.dataset['booted'] = 'true';
    const messageElement = document.getElementById('loading-message');
    if (messageElement) messageElement.textContent = '檢查離線地圖與交通工具…';

    // The six waits in this block are limited to 10, 10, 40, 15, 10 and 20 seconds, so the
    // sequence spends at most about 105 seconds waiting before it reports a failure.
    await withTimeout(steps.installBackNavigation(), { timeout: 10_000, message: '頁面初始化逾時，請重新載入。' });
    steps.markLoadingStatuses();
    const config = await withTimeout(steps.loadAppConfig(), {
      timeout: 10_000,
      message: 'App 設定載入逾時，請重新載入。',
    });
    await withTimeout(steps.installSceneRuntime(airport, config), {
      timeout: 40_000,
      message: '本機地圖檢查逾時，請重試或返回下載管理。',
    });
    steps.bindPageControls(airport, config);
    const installed = await withTimeout(maps.inspect({ airport }), {
      timeout: 15_000,
      message: '本機地圖檢查逾時，請重試。',
    });
    // Throws before the version is written to the root element, so `appPackage` only names a
    // package that is ready and fits the renderer.
    checkPackage(installed, steps.rendererContractFor(airport, config));
    root.dataset['appPackage'] = installed.packageVersion;
    steps.installSelectSheets();
    steps.startMemberPreferenceSync();
    await withTimeout(steps.loadEntrySound(), { timeout: 10_000, message: SCENE_TIMEOUT });
    // Checked again because the scene may have been marked as failed during the waits above.
    // Without this check, a scene that was already given up would still be requested.
    const laterFailure = readSceneFailure('場景載入已中止。');
    if (laterFailure) throw laterFailure;
    // Set before the wait, so that a failed or late scene module leads to a rollback of the
    // package. A timeout in `loadAppConfig`, for example, leaves it false and the package stays as
    // it is.
    isSceneRequested = true;
    await withTimeout(steps.loadScene(), { timeout: 20_000, message: SCENE_TIMEOUT });
  } catch (cause) {
    console.error('The airport page did not start', cause);
    showFailure(
      document,
      cause instanceof Error && cause.message ? cause.message : '場景程式載入失敗，請重試。',
      events,
    );
    // After a first failure this runs twice: here, and shortly afterwards in `finishLoading`,
    // which the event from `showFailure` starts. If an outcome was reported earlier, the listeners
    // are gone and only this call follows the failure.
    void steps.signalLaunchFinished();
  }
}

/**
 * Rejects a package that is not ready before it compares contracts. The messages are meant for the
 * user, while `cause` keeps the actual status or contract for the console.
 */
function checkPackage(installed: MapPackageStatus, contract: string): void {
  if (installed.status !== 'ready') throw new Error('地圖尚未下載完成', { cause: installed.status });
  if (installed.rendererContract !== contract)
    throw new Error('請返回更多 → 下載管理，更新機場地圖後再開啟。', { cause: installed.rendererContract });
}

/**
 * Falls back to a plain notice with a link to the airport list if the error panel could not be
 * shown. The event is sent in both cases, because it closes the loading screen.
 */
function showFailure(document: Document, message: string, events: EventTarget): void {
  if (!showErrorPanel(message, document)) {
    const notice = document.createElement('div');
    notice.className = 'app-error';
    notice.setAttribute('role', 'alert');
    // The message can come from any thrown error and is parsed as HTML here, so a character such
    // as `<` must be escaped to appear as text.
    notice.innerHTML = `<p>${escapeHtml(message)}</p><a href="/">返回機場列表</a>`;
    document.body.append(notice);
  }
  events.dispatchEvent(new CustomEvent('airport-scene-error', { detail: { message } }));
}

export type SceneReadinessOptions = {
  document?: Document;
  events?: EventTarget;
  onReady?: (detail: unknown) => void;
  onError?: (detail: unknown) => void;
};

/**
 * Calls `onReady` or `onError` when the first event reports that the scene is ready or has failed. Ignores later
 * events.
 */
function trackSceneReadiness({
  document = globalThis.document,
  events = window,
  onReady,
  onError,
}: SceneReadinessOptions) {
  // Changes once, from null to the first outcome, and is never reset.
  let reportedOutcome: 'ready' | 'error' | null = null;

  function reportOutcome(outcome: 'ready' | 'error', { detail }: CustomEvent): void {
    if (reportedOutcome) return;
    reportedOutcome = outcome;
    dispose();
    document.documentElement.dataset['sceneReady'] = outcome === 'ready' ? 'true' : 'error';
    // Runs the callback after the event has been dispatched. An exception or a rejected promise
    // from it is logged here and does not reach the code that sent the event.
    Promise.resolve()
      .then(() => (outcome === 'ready' ? onReady : onError)?.(detail))
      .catch((cause) => console.error(cause));
  }
  const onReadyEvent = (event: Event) => reportOutcome('ready', event as CustomEvent);
  const onErrorEvent = (event: Event) => reportOutcome('error', event as CustomEvent);
  const onLoadEvent = (event: Event) => {
    // This event also carries states other than `error`. Those, and events without detail, leave
    // the outcome open.
    if ((event as CustomEvent<{ state?: string } | null>).detail?.state === 'error') onErrorEvent(event);
  };

  function dispose(): void {
    events.removeEventListener('airport-scene-ready', onReadyEvent);
    events.removeEventListener('airport-scene-error', onErrorEvent);
    events.removeEventListener('airport-scene-load', onLoadEvent);
  }
  events.addEventListener('airport-scene-ready', onReadyEvent);
  events.addEventListener('airport-scene-error', onErrorEvent);
  events.addEventListener('airport-scene-load', onLoadEvent);

  return {
    dispose,
    get terminal() {
      return reportedOutcome;
    },
  };
}

export type EntryOverlayOptions = {
  maps: Pick<MapPackagesPlugin, 'addListener' | 'entryLoading'>;
  onBack: () => void;
  token?: string;
};

/** Shows the native app's loading overlay. Its back button works while the page is still loading. */
function bindEntryLoadingOverlay({ maps, onBack, token = `scene-loading-${Date.now()}` }: EntryOverlayOptions): {
  ready: Promise<void>;
  dispose(): void;
} {
  // Becomes false once and stays false. The asynchronous start below checks it after each wait,
  // because `dispose` may have run in the meantime.
  let isActive = true;
  let backListener: ListenerHandle | undefined;
  const logError = (cause: unknown) => console.debug('The native loading overlay is not available', cause);

  const showOverlay = () => maps.entryLoading({ visible: true, backOnly: true, dark: true, token });
  const hideOverlay = () => maps.entryLoading({ visible: false, token }).catch(logError);
  const removeBackListener = () => {
    backListener?.remove().catch(logError);
    backListener = undefined;
  };
  // Can be called repeatedly: the back button, the end of loading and `pagehide` all lead here,
  // and only the first call has an effect.
  function dispose(): void {
    if (!isActive) return;
    isActive = false;
    removeBackListener();
    void hideOverlay();
  }

  const ready = (async () => {
    // The listener is added before the overlay is shown, so a press of the back button cannot come
    // too early to be heard.
    backListener = await maps.addListener('entryLoadingAction', (action) => {
      // The token ties the action to this overlay, so an action that belongs to another one is
      // ignored.
      const isBackPressed = action.cancelled && action.token === token;
      if (!isActive || !isBackPressed) return;
      dispose();
      onBack();
    });
    // If `dispose` ran while the listener was being added, it had no handle to remove yet, so the
    // listener is removed here.
    if (!isActive) return removeBackListener();
    await showOverlay();
    if (!isActive) await hideOverlay(); // the page was ready before the overlay appeared
  })().catch(logError);

  return { ready, dispose };
}
