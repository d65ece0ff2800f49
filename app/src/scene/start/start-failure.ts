import type { SceneStart } from './start-airport-scene';

/** Ends a start that failed: the error panel says what to do, and the page learns that there is no scene. */
export function showSceneFailure(
  error: unknown,
  { status, towerPreparation }: SceneStart,
  { document = globalThis.document, events = window }: { document?: Document; events?: EventTarget } = {},
): void {
  towerPreparation?.dispose();
  console.error('The airport scene did not start', error);
  const reason = error instanceof Error ? error.message : String(error);
  const message = reason.includes('WebGL') ? '瀏覽器無法啟用 WebGL。請開啟硬體加速後重新載入。' : reason;
  status?.fail(new Error(message, { cause: error }));
  const { body } = document;
  body.dataset['sceneLoadState'] = 'error';
  body.dataset['sceneLoadMessage'] = message;
  const screen = document.getElementById('loading');
  if (screen) screen.hidden = true;
  const text = document.getElementById('error-message');
  if (text) text.textContent = message;
  const panel = document.getElementById('error-panel');
  if (panel) panel.hidden = false;
  events.dispatchEvent(new CustomEvent('airport-scene-load', { detail: { state: 'error', message } }));
  events.dispatchEvent(new CustomEvent('airport-scene-error', { detail: { message } }));
}
