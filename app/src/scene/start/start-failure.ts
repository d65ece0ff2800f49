import { NO_GRAPHICS, showErrorPanel } from './error-panel';
import type { SceneStart } from './start-airport-scene';

/** Ends a start that has failed: shows the error panel, and reports to the page that there is no scene. */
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
  events.dispatchEvent(new CustomEvent('airport-scene-load', { detail: { state: 'error', message } }));
  events.dispatchEvent(new CustomEvent('airport-scene-error', { detail: { message } }));
}
