import { CanvasTexture, Mesh, type MeshStandardMaterial, type Object3D, SRGBColorSpace } from 'three';

// The fin drawings lean (see data/art/fins.ts); a fin's texture runs from the leading to the trailing edge in each row.
const BOX = { width: 100, height: 80 };
const OUTLINE = { top: 3, foot: 78, leading: [66, 2], trailing: [98, 72] } as const;
const TEXTURE_PX = 256;

const textures = new Map<string, Promise<CanvasTexture>>();

/** Paints a model's fin with an airline's drawing. */
export async function paintFin(model: Object3D, address: string): Promise<void> {
  const fin = model.getObjectByName('Airline vertical tail');
  if (!(fin instanceof Mesh) || !Array.isArray(fin.material)) return;
  let texture = textures.get(address);
  if (!texture) textures.set(address, (texture = drawTexture(address)));
  const [left, right] = fin.material as MeshStandardMaterial[];
  for (const face of [left, right]) {
    face!.map = await texture;
    face!.color.set(0xffffff);
  }
}

async function drawTexture(address: string): Promise<CanvasTexture> {
  const image = new Image();
  image.src = address;
  await image.decode();
  const scale = image.naturalWidth / BOX.width;
  const canvas = document.createElement('canvas');
  canvas.width = canvas.height = TEXTURE_PX;
  const context = canvas.getContext('2d')!;
  for (let row = 0; row < TEXTURE_PX; row++) {
    const down = row / (TEXTURE_PX - 1);
    const y = OUTLINE.top + down * (OUTLINE.foot - OUTLINE.top) - 0.5;
    const [from, to] = [OUTLINE.leading, OUTLINE.trailing].map(([top, foot]) => top + down * (foot - top));
    const margin = 3; // inside the soft edges
    context.drawImage(
      image,
      (from! + margin) * scale,
      y * scale,
      (to! - from! - 2 * margin) * scale,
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
