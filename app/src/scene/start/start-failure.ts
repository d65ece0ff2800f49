import { NO_GRAPHICS, showErrorPanel } from './error-panel';
import type { SceneStart } from './start-airport-scene';

/** Cleans up after the scene could not be started: shows the error panel, and tells the page that there is no scene. */
export function showSceneFailure(
  error: unknown,
  { status, towerSoundPreparation }: SceneStart,
  { document = globalThis.document, events = window }: { document?: Document; events?: EventTarget } = {},
): void {
  towerSoundPreparation?.dispose();
  console.error('The airport scene did not start', error);
  const reason = error instanceof Error ? error.message : String(error);
  const message = reason.includes('WebGL') ? NO_GRAPHICS : reason;
  status?.fail(new Error(message, { cause: error }));
  showErrorPanel(message, document);
  // `status.fail` sends this event as well, but there is no `status` if the start has failed early.
  events.dispatchEvent(new CustomEvent('airport-scene-load', { detail: { state: 'error', message } }));
  events.dispatchEvent(new CustomEvent('airport-scene-error', { detail: { message } }));
}
