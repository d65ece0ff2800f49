import { CanvasTexture, Mesh, type MeshStandardMaterial, type Object3D, SRGBColorSpace } from 'three';
import { memoize } from '../../lib/once';

// The drawings of `data/art/fins.ts` show the fin with its slanted edges. In the texture of a model's fin, each row of
// pixels runs from the leading to the trailing edge, so the drawing's rows must be stretched.
const BOX = { width: 100, height: 80 };
const OUTLINE = { top: 3, foot: 78, leading: [66, 2], trailing: [98, 72] } as const;
const TEXTURE_PX = 256;

/** Puts an airline's fin drawing on an aircraft model. */
export async function paintFin(model: Object3D, url: string): Promise<void> {
  const fin = model.getObjectByName('Airline vertical tail');
  if (!(fin instanceof Mesh) || !Array.isArray(fin.material)) return;
  const texture = await textureOf(url);
  const [left, right] = fin.material as MeshStandardMaterial[];
  for (const face of [left, right]) {
    face!.map = texture;
    face!.color.set(0xffffff);
  }
}

const textureOf = memoize(drawTexture);

async function drawTexture(url: string): Promise<CanvasTexture> {
  const image = new Image();
  image.src = url;
  await image.decode();
  const scale = image.naturalWidth / BOX.width;
  const canvas = document.createElement('canvas');
  canvas.width = canvas.height = TEXTURE_PX;
  const context = canvas.getContext('2d')!;
  for (let row = 0; row < TEXTURE_PX; row++) {
    const share = row / (TEXTURE_PX - 1);
    const y = OUTLINE.top + share * (OUTLINE.foot - OUTLINE.top) - 0.5;
    const [fromX, toX] = [OUTLINE.leading, OUTLINE.trailing].map(([topX, footX]) => topX + share * (footX - topX));
    const margin = 3; // keeps clear of the drawing's antialiased edges
    context.drawImage(
      image,
      (fromX! + margin) * scale,
      y * scale,
      (toX! - fromX! - 2 * margin) * scale,
      scale,
      0,
      row,
      TEXTURE_PX,
      1,
    );
  }
  const texture = new CanvasTexture(canvas);
  texture.colorSpace = SRGBColorSpace;
  texture.anisotropy = 8;
  return texture;
}
