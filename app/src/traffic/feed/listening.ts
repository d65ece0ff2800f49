import { isPovLivePlaying } from '../../audio/pov/state';
import { createForegroundInterval, isAppForeground, isPageVisible } from '../../runtime/page/page-visibility';

const BAR_UPDATE_MS = 5000;

/**
 * Whether the page should request data. A hidden browser tab still needs them for its boarding calls, except while it
 * plays live sound.
 */
export const shouldRequestData = (): boolean => isAppForeground() && (isPageVisible() || !isPovLivePlaying());

/**
 * Updates the operations bar every 5 s while the page is hidden. No frames are drawn then, but the bar must go on
 * starting boarding calls.
 */
export function updateOperationsBarWhilePageHidden(drawOperationsBar: () => void): void {
  createForegroundInterval(() => {
    if (!isPageVisible() && shouldRequestData()) drawOperationsBar();
  }, BAR_UPDATE_MS);
}
