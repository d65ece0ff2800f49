import { currentRuntime } from '../runtime/runtime-object';

/** The page is not hidden, and the app is in front. */
export const isSeen = (page: Document): boolean => !page.hidden && currentRuntime()?.foreground !== false;

/** Calls back when the browser or the app says that this may have changed. */
export function onSeenChange(page: Document, listener: () => void, signal: AbortSignal): void {
  for (const type of ['visibilitychange', 'airport-app-visibility']) page.addEventListener(type, listener, { signal });
}
