import { isPovLivePlaying } from '../../audio/pov/state';
import { createForegroundInterval, isAppForeground, isPageVisible } from '../../runtime/page/page-visibility';

const BAR_UPDATE_MS = 5000;

/** Whether the page should request data. A hidden browser tab still needs data for its boarding calls. */
export function shouldRequestData(): boolean {
  const isNativeAppInBackground = !isAppForeground();
  if (isNativeAppInBackground) return false;
  const areBoardingCallsInLiveStream = isPovLivePlaying();
  const makesBoardingCalls = !areBoardingCallsInLiveStream;
  return isPageVisible() || makesBoardingCalls;
}

/**
 * Boarding calls start when the operations bar is updated. While the browser tab is hidden, no frames update the bar,
 * so this function does it every 5 s. On a phone, the timer pauses while the app is in the background.
 */
export function updateOperationsBarInHiddenTab(updateBar: () => void): void {
  createForegroundInterval(() => {
    const isHiddenTab = !isPageVisible();
    if (isHiddenTab && shouldRequestData()) updateBar();
  }, BAR_UPDATE_MS);
}
