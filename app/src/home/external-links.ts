// Not built yet: links that leave the app. They follow the browser's own way.
import type { AppConfig } from '../runtime/app-config';

/** The click listener of the document. */
export const routeExternalLinks =
  (_config: AppConfig) =>
  (_event: MouseEvent): void => {};
