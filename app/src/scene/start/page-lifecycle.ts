import { isAppForeground } from '../../runtime/native/foreground';
import { watchViewportResize } from '../../runtime/page/page-utilities';
import { measureViewport } from '../../runtime/page/viewport-size';
import type { FrameLoop } from '../frame/loop';
import type { QualityGovernor } from '../frame/quality-governor';
import type { SceneContext } from './scene-context';

/** What the scene itself does when its page is hidden, shown again, resized or left. */
export function bindPageLifecycle(
  context: SceneContext,
  governor: Pick<QualityGovernor, 'resize'>,
  frameLoop: Pick<FrameLoop, 'restartClock'>,
): void {
  const { renderer, camera, viewport, intro, overview, selection } = context;
  const canvas = renderer.domElement;

  document.addEventListener('visibilitychange', () => {
    if (document.hidden) {
      selection.closeNationalRailBoard();
      intro.finish();
    } else {
      frameLoop.restartClock();
    }
  });
  document.addEventListener('airport-app-visibility', () => {
    if (isAppForeground()) frameLoop.restartClock();
    else selection.closeNationalRailBoard();
  });
  window.addEventListener(
    'pagehide',
    () => {
      selection.closeNationalRailBoard();
      intro.cancel();
    },
    { once: true },
  );

  watchViewportResize(canvas, () => {
    const { width, height } = measureViewport(canvas);
    if (width === viewport.width && height === viewport.height) return;
    Object.assign(viewport, { width, height });
    intro.cancel(true);
    governor.resize();
    renderer.setSize(width, height, false);
    camera.aspect = width / height;
    camera.updateProjectionMatrix();
    overview.resize(performance.now());
  });
}
