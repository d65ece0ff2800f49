import { CanvasTexture, SRGBColorSpace } from 'three';

/**
 * A sign or lettering drawn on a canvas, with text centred on the place that is given. Null where nothing can be drawn,
 * as in a model's export: whatever would wear it is then left out.
 */
export function paintTexture(
  widthPx: number,
  heightPx: number,
  paint: (pen: CanvasRenderingContext2D, width: number, height: number) => void,
): CanvasTexture | null {
  if (typeof document === 'undefined') return null;
  const canvas = document.createElement('canvas');
  canvas.width = Math.ceil(widthPx);
  canvas.height = Math.ceil(heightPx);
  const pen = canvas.getContext('2d');
  if (!pen) return null;
  pen.textAlign = 'center';
  pen.textBaseline = 'middle';
  paint(pen, canvas.width, canvas.height);
  const texture = new CanvasTexture(canvas);
  texture.colorSpace = SRGBColorSpace;
  texture.anisotropy = 8;
  return texture;
}
