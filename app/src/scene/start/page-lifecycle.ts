import { watchViewportResize } from '../../runtime/page/page-utilities';
import { onVisibilityChange } from '../../runtime/page/page-visibility';
import { measureViewport } from '../../runtime/page/viewport-size';
import type { FrameLoop } from '../frame/loop';
import type { QualityGovernor } from '../frame/quality-governor';
import { watchForLostGraphics } from './lost-graphics';
import type { SceneContext } from './scene-context';

/** Updates the scene when its page is hidden, becomes visible, is resized or is left. */
export function bindPageLifecycle(
  context: SceneContext,
  governor: Pick<QualityGovernor, 'resize'>,
  frameLoop: Pick<FrameLoop, 'resume'>,
): void {
  const { renderer, camera, viewport, intro, overview, selection, session, featureIndex } = context;
  const canvas = renderer.domElement;
  let boardStationId: string | undefined;

  onVisibilityChange((isVisible, hiddenS) => {
    if (isVisible) {
      const station = featureIndex.get(boardStationId ?? '');
      if (station && session.selection?.id === boardStationId) context.openStationBoard?.(station);
      return frameLoop.resume(hiddenS);
    }
    boardStationId = session.railBoard?.id;
    selection.closeNationalRailBoard();
    intro.finish();
  });
  window.addEventListener(
    'pagehide',
    () => {
      selection.closeNationalRailBoard();
      intro.cancel();
    },
    { once: true },
  );

  watchForLostGraphics(canvas);
  watchViewportResize(canvas, () => {
    const { width, height } = measureViewport(canvas);
    if (width === viewport.width && height === viewport.height) return;
    Object.assign(viewport, { width, height });
    intro.finish(); // its movement was computed for the previous window size
    // Otherwise, an intro that was interrupted earlier would later restore the camera limits from before the resize.
    const releaseCameraLimits = true;
    intro.cancel(releaseCameraLimits);
    governor.resize();
    renderer.setSize(width, height, false);
    camera.aspect = width / height;
    camera.updateProjectionMatrix();
    overview.resize(performance.now());
  });
}
