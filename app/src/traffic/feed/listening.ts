import { isPovLivePlaying } from '../../audio/pov/state';
import { createForegroundInterval, isAppForeground, isPageVisible } from '../../runtime/page/page-visibility';

const BAR_UPDATE_MS = 5000;

/**
 * Whether the page should request data. A hidden browser tab counts as in the foreground, and it still needs data for
 * its boarding calls. While it plays live sound, it makes no calls.
 */
export function shouldRequestData(): boolean {
  if (!isAppForeground()) return false;
  const makesBoardingCalls = !isPovLivePlaying();
  return isPageVisible() || makesBoardingCalls;
}

/**
 * Updates the operations bar every 5 s while the browser tab is hidden. No frames are drawn then, but the bar must go
 * on starting boarding calls. In the phone's app, the timer pauses in the background.
 */
export function updateOperationsBarWhilePageHidden(drawOperationsBar: () => void): void {
  createForegroundInterval(() => {
    const isHiddenTab = !isPageVisible();
    if (isHiddenTab && shouldRequestData()) drawOperationsBar();
  }, BAR_UPDATE_MS);
}
