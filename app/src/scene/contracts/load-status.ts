/*
 * Limits how long work may take, and tells the page how far the scene has loaded. The functions
 * returned by `createSceneLoadStatus` change one shared progress record, and `report` then writes
 * it to the page and sends it as an event. Going online or offline repeats the report with the
 * current state. A failure is final: later calls change nothing, and the network listeners are
 * removed.
 */
import { yieldToMain } from '../../runtime/page/yield-to-main';

export type TimeoutOptions = { timeout?: number; message?: string };

/** Rejects with `message` if the work takes longer than `timeout` milliseconds. The work itself is not cancelled. */
export async function withTimeout<Value>(
  work: Value | PromiseLike<Value>,
  { timeout = 12_000, message = '載入逾時，請重試' }: TimeoutOptions = {},
): Promise<Value> {
  // Promise executors run synchronously, so the timer is set before the race starts.
  let timer: ReturnType<typeof setTimeout> | undefined;
  const timedOut = new Promise<never>((_resolve, reject) => {
    timer = setTimeout(() => reject(new Error(message)), timeout);
  });
  try {
    return await Promise.race([work, timedOut]);
  } finally {
    // Runs whether the work succeeds, fails or times out, so no timer outlives the call.
    clearTimeout(timer);
  }
}

export type SceneLoadState = 'loading' | 'ready' | 'error';
/** Stages of loading, in order. `terrain` and `roads` belong to the surroundings. */
export type ScenePhase = 'data' | 'scene' | 'surroundings' | 'terrain' | 'roads' | 'render';
/** Detail of the window event "airport-scene-load". */
export type SceneLoadDetail = {
  state: SceneLoadState;
  phase: ScenePhase;
  message: string;
  offline: boolean;
  cached: boolean;
  limited: boolean;
};

/**
 * Labels for counted work. A `kind` without an entry here gets the general label in
 * `reportProgress`.
 */
const COUNT_LABELS: Record<string, string> = {
  'building-meshes': '整理地景模型',
  'filter-buildings': '整理建物輪廓',
};

/**
 * Either a text, or a count from which the text is made. `message?: undefined` in the second form
 * lets a check of `message` tell them apart.
 */
export type SceneProgress =
  { message: string; phase?: ScenePhase } | { message?: undefined; done: number; total: number; kind?: string };

export type SceneLoadStatusOptions = {
  document?: Document;
  events?: EventTarget;
  online?: () => boolean;
  yieldControl?: () => Promise<unknown>;
};
export type SceneLoadStatus = ReturnType<typeof createSceneLoadStatus>;

/**
 * Publishes how far the scene has loaded: on the loading screen, in data attributes of the body and as window events.
 */
export function createSceneLoadStatus({
  document = globalThis.document,
  events = window,
  online = () => navigator.onLine !== false,
  yieldControl = yieldToMain,
}: SceneLoadStatusOptions = {}) {
  const { body } = document;
  const statusLine = document.getElementById('scene-load-status') ?? body.appendChild(createStatusLine(document));
  const progress = { phase: 'data' as ScenePhase, message: '讀取機場地圖資料…', cached: false, limited: false };
  let ready = false;
  let failed = false;

  function report(state: SceneLoadState = 'loading'): void {
    // After a failure only the error report itself may pass, so the error message stays in place.
    if (failed && state !== 'error') return;
    const { phase, message, cached, limited } = progress;
    const offline = !online();
    body.dataset['sceneLoadState'] = state;
    body.dataset['sceneLoadPhase'] = phase;
    body.dataset['sceneLoadMessage'] = message;
    body.dataset['sceneOffline'] = String(offline);
    // Once the scene is ready, the loading screen keeps its last text; later messages go only to
    // the body's attributes and the event.
    if (!ready) {
      const messageElement = document.getElementById('loading-message');
      if (messageElement) messageElement.textContent = message;
    }
    // Being offline takes precedence over the note on stored data: offline, cached and limited
    // together give only the first and third notes.
    const notes = [
      offline && '離線模式・即時資訊暫停',
      !offline && cached && '使用已儲存的地圖資料',
      limited && '部分周邊地景未載入',
    ];
    statusLine.textContent = notes.filter(Boolean).join(' · ');
    const hidden = !ready || statusLine.textContent === '';
    // written only if it changes, because each write makes the page measure its panels again
    if (statusLine.hidden !== hidden) statusLine.hidden = hidden;
    const detail: SceneLoadDetail = { state, phase, message, offline, cached, limited };
    events.dispatchEvent(new CustomEvent('airport-scene-load', { detail }));
  }
  const reportCurrentState = () => report(ready ? 'ready' : 'loading');

  // Reports the stage first and then waits for `yieldControl`, so the caller's heavy work starts
  // only after that. After a failure it returns at once without throwing, so the caller is not
  // stopped.
  async function enterPhase(phase: ScenePhase, message: string): Promise<void> {
    if (failed) return;
    Object.assign(progress, { phase, message });
    report();
    await yieldControl();
  }

  function reportProgress(step: SceneProgress): void {
    if (failed) return;
    if (step.message !== undefined) {
      progress.phase = step.phase ?? progress.phase;
      progress.message = step.message;
    } else {
      // A total of 0 leaves the previous message in place instead of showing a count such as 0／0.
      if (!step.total) return;
      const label = COUNT_LABELS[step.kind ?? ''] ?? '建立周邊建物';
      progress.message = `${label} ${step.done.toLocaleString()}／${step.total.toLocaleString()}`;
    }
    report();
  }

  /** Records that stored data are used (`cached`), or that surroundings are missing (`limited`). */
  function setProgressFlag(flag: 'cached' | 'limited'): void {
    if (failed) return;
    // Flags are only ever set, never cleared. One set during loading is kept, and its note appears
    // once the scene is ready.
    progress[flag] = true;
    reportCurrentState();
  }

  function markReady(): void {
    if (failed) return;
    // Must precede the report, which keeps the status line hidden until `ready` is true.
    ready = true;
    progress.message = '場景已準備完成';
    report('ready');
  }

  // Only the first error counts. An error with an empty message, or a thrown value that is not an
  // `Error`, gets the general text.
  function fail(error: unknown): void {
    if (failed) return;
    failed = true;
    progress.message = (error instanceof Error && error.message) || '場景資料無法載入';
    report('error');
    // Comes after the report, which may have just shown the line if the scene was ready before.
    statusLine.hidden = true;
    dispose();
  }

  // Stops reports on network changes. The status line and the body's attributes remain.
  function dispose(): void {
    events.removeEventListener('online', reportCurrentState);
    events.removeEventListener('offline', reportCurrentState);
  }

  events.addEventListener('online', reportCurrentState);
  events.addEventListener('offline', reportCurrentState);
  const loadingScreen = document.getElementById('loading');
  if (loadingScreen) loadingScreen.dataset['booted'] = 'true';
  report();

  return {
    stage: enterPhase,
    progress: reportProgress,
    usedCache: () => setProgressFlag('cached'),
    missingSurroundings: () => setProgressFlag('limited'),
    ready: markReady,
    fail,
    dispose,
    // A getter, so that callers read the present value and not the one from creation.
    get limited() {
      return progress.limited;
    },
  };
}

/**
 * Starts hidden; `report` shows it when there is a note. With the role `status`, screen readers
 * can announce changes of its text.
 */
function createStatusLine(document: Document): HTMLElement {
  const statusLine = document.createElement('div');
  statusLine.id = 'scene-load-status';
  statusLine.className = 'scene-load-status glass';
  statusLine.setAttribute('role', 'status');
  statusLine.hidden = true;
  return statusLine;
}
