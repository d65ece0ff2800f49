import { nativeError } from './plugin';

/**
 * Maximum time to wait for the scene to draw a frame. The canvas can only be read in the frame in which it was drawn.
 */
const MAX_WAIT_MS = 10_000;
const MARK = { text: 'Quillbay', heightShare: 0.032, marginShare: 0.03 };

/** Returns a picture of the airport scene with the app's name in a corner. */
export async function captureScene(page: Window): Promise<Blob> {
  const scene = page.document.querySelector<HTMLCanvasElement>('canvas#viewport, #viewport canvas');
  if (!scene?.width || !scene.height) throw nativeError('找不到機場畫面，請稍後重新截圖。', 'NO_SCENE');
  const copy = page.document.createElement('canvas');
  copy.width = scene.width;
  copy.height = scene.height;
  const drawing = copy.getContext('2d');
  if (!drawing) throw nativeError('無法準備截圖，請重新截圖。', 'NO_CANVAS');

  const end = performance.now() + MAX_WAIT_MS;
  while (performance.now() < end) {
    // this callback runs right after the scene's own callback, which draws the frame
    await new Promise((painted) => page.requestAnimationFrame(painted));
    drawing.drawImage(scene, 0, 0);
    if (isDrawn(drawing, copy)) return addLabel(copy, drawing);
  }
  throw nativeError('機場畫面沒有更新，請稍後重新截圖。', 'EMPTY_SCENE');
}

/** Whether the scene has been drawn on the canvas. An empty canvas has only one colour. */
function isDrawn(drawing: CanvasRenderingContext2D, { width, height }: HTMLCanvasElement): boolean {
  const column = drawing.getImageData(width >> 1, 0, 1, height).data;
  for (let at = 4; at < column.length; at += 4)
    if (column[at] !== column[0] || column[at + 1] !== column[1] || column[at + 2] !== column[2]) return true;
  return false;
}

async function addLabel(copy: HTMLCanvasElement, drawing: CanvasRenderingContext2D): Promise<Blob> {
  const size = Math.max(14, Math.round(copy.height * MARK.heightShare));
  const margin = Math.round(copy.height * MARK.marginShare);
  drawing.font = `600 ${size}px system-ui, sans-serif`;
  drawing.textAlign = 'right';
  drawing.shadowColor = 'rgb(0 0 0 / 55%)';
  drawing.shadowBlur = size / 3;
  drawing.fillStyle = 'rgb(255 255 255 / 92%)';
  drawing.fillText(MARK.text, copy.width - margin, copy.height - margin);
  const picture = await new Promise<Blob | null>((done) => copy.toBlob(done, 'image/png'));
  if (!picture) throw nativeError('無法準備截圖，請重新截圖。', 'NO_CANVAS');
  return picture;
}
