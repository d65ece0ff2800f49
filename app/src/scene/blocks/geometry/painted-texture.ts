import { CanvasTexture, SRGBColorSpace } from 'three';

/**
 * Creates a texture by drawing on a canvas, for signs and lettering. Text is centred on its position. Null without a
 * browser, as in the export of models: leave out the mesh then.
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
