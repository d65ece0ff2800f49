import { nativeError } from './plugin';

/**
 * Maximum time to wait for the scene to draw a frame. The canvas can only be read in the frame in which it was drawn.
 */
const MAX_WAIT_MS = 10_000;
/** The app's name on the picture. Its size and margin are shares of the picture's height. */
const LABEL = { text: 'Quillbay', sizeShare: 0.032, minSizePx: 14, marginShare: 0.03 };

/** Returns a picture of the airport scene with the app's name in a corner. */
export async function captureScene(page: Window): Promise<Blob> {
  const scene = page.document.querySelector<HTMLCanvasElement>('canvas#viewport, #viewport canvas');
  if (!scene?.width || !scene.height) throw nativeError('找不到機場畫面，請稍後重新截圖。', 'NO_SCENE');
  const copy = page.document.createElement('canvas');
  copy.width = scene.width;
  copy.height = scene.height;
  const drawing = copy.getContext('2d');
  if (!drawing) throw nativeError('無法準備截圖，請重新截圖。', 'NO_CANVAS');

  const giveUpAt = performance.now() + MAX_WAIT_MS;
  while (performance.now() < giveUpAt) {
    // this callback runs right after the scene's own callback, which draws the frame
    await new Promise((onFrame) => page.requestAnimationFrame(onFrame));
    drawing.drawImage(scene, 0, 0);
    const isFrameMissing = isMiddleColumnUniform(drawing, copy);
    if (!isFrameMissing) {
      addLabel(drawing, copy);
      return toPng(copy);
    }
  }
  throw nativeError('機場畫面沒有更新，請稍後重新截圖。', 'EMPTY_SCENE');
}

/**
 * Whether the middle column of a canvas has only one colour. If so, the scene was not copied to the canvas: its own
 * canvas is blank in frames in which it was not drawn.
 */
function isMiddleColumnUniform(drawing: CanvasRenderingContext2D, { width, height }: HTMLCanvasElement): boolean {
  const { data } = drawing.getImageData(Math.floor(width / 2), 0, 1, height); // red, green, blue and alpha by pixel
  for (let pixel = 0; pixel < data.length; pixel += 4) {
    const matchesFirstPixel = data[pixel] === data[0] && data[pixel + 1] === data[1] && data[pixel + 2] === data[2];
    if (!matchesFirstPixel) return false;
  }
  return true;
}

/** Writes the app's name in the lower right corner. */
function addLabel(drawing: CanvasRenderingContext2D, { width, height }: HTMLCanvasElement): void {
  const size = Math.max(LABEL.minSizePx, Math.round(height * LABEL.sizeShare));
  const margin = Math.round(height * LABEL.marginShare);
  drawing.font = `600 ${size}px system-ui, sans-serif`;
  drawing.textAlign = 'right';
  drawing.shadowColor = 'rgb(0 0 0 / 55%)';
  drawing.shadowBlur = size / 3;
  drawing.fillStyle = 'rgb(255 255 255 / 92%)';
  drawing.fillText(LABEL.text, width - margin, height - margin);
}

async function toPng(canvas: HTMLCanvasElement): Promise<Blob> {
  const picture = await new Promise<Blob | null>((resolve) => canvas.toBlob(resolve, 'image/png'));
  if (!picture) throw nativeError('無法準備截圖，請重新截圖。', 'NO_CANVAS');
  return picture;
}
