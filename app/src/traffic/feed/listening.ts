import { isPovLivePlaying } from '../../audio/pov/state';
import { createForegroundInterval, isAppForeground, isPageVisible } from '../../runtime/page/page-visibility';

const BAR_UPDATE_MS = 5000;

/**
 * Whether the page should request data. A hidden browser tab still does, for its boarding calls, unless it plays live
 * sound.
 */
export const shouldRequestData = (): boolean => isAppForeground() && (isPageVisible() || !isPovLivePlaying());

/**
 * Updates the operations bar while the page is hidden and draws no frames, because the bar starts the boarding calls.
 */
export function updateOperationsBarWhilePageHidden(drawOperationsBar: () => void): void {
  createForegroundInterval(() => {
    if (!isPageVisible() && shouldRequestData()) drawOperationsBar();
  }, BAR_UPDATE_MS);
}
