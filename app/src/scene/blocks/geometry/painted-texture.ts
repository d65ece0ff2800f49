import { CanvasTexture, SRGBColorSpace } from 'three';

/**
 * A sign or lettering drawn on a canvas, with text centred on the place that is given. Null where nothing can be drawn,
 * as in a model's export: whatever would wear it is then left out.
 */
export function paintTexture(
  widthPx: number,
  heightPx: number,
  paint: (context: CanvasRenderingContext2D, width: number, height: number) => void,
): CanvasTexture | null {
  if (typeof document === 'undefined') return null;
  const canvas = document.createElement('canvas');
  canvas.width = Math.ceil(widthPx);
  canvas.height = Math.ceil(heightPx);
  const context = canvas.getContext('2d');
  if (!context) return null;
  context.textAlign = 'center';
  context.textBaseline = 'middle';
  paint(context, canvas.width, canvas.height);
  const texture = new CanvasTexture(canvas);
  texture.colorSpace = SRGBColorSpace;
  texture.anisotropy = 8;
  return texture;
}
