import { CanvasTexture, SRGBColorSpace } from 'three';

/**
 * Creates a texture by drawing on a canvas, for signs and lettering. Text is centred on its position. Returns null
 * where there is no browser, such as in the export of models. Callers then leave out the mesh.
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
