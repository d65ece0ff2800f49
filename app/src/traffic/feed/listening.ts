import { isPovLivePlaying } from '../../audio/pov/state';
import { createForegroundInterval, isAppForeground, isPageVisible } from '../../runtime/page/page-visibility';

const BAR_MS = 5000;

/** A hidden browser tab goes on calling for boarding, unless it plays the live sound: then it rests but for that. */
export const isWorthAsking = (): boolean => isAppForeground() && (isPageVisible() || !isPovLivePlaying());

/** Where no frame is drawn, the bar of operations makes the calls; it ends with the page. */
export function drawBarUnseen(drawBar: () => void): void {
  createForegroundInterval(() => {
    if (!isPageVisible() && isWorthAsking()) drawBar();
  }, BAR_MS);
}
