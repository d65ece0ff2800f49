import { CanvasTexture, SRGBColorSpace } from 'three';
import { createCanvas, loadImage } from '../../flights/artwork-canvas';
import { finishInSlices, type SlicedBuild } from '../../scene/blocks/geometry/sliced-build';

type Box = { x: number; y: number; width: number; height: number };

const TEXTURE_PX = 512; // side length of a square fin's texture; textures of other fins have the same area
const ANISOTROPY = 4;
const VISIBLE_ALPHA = 16;

/** Kept while the page is open, because all aircraft of an airline and a type share their texture. */
const textures = new Map<string, CanvasTexture>();
const images = new Map<string, Promise<HTMLImageElement>>();

/**
 * Returns a texture with an artwork on a plain background in the colour `ground`. `aspect` is the fin's length divided
 * by its height. Until the image has loaded, and if it can't be loaded, the texture shows the background only. Returns
 * null if no canvas can be created. `prepared` artwork has the shape of the fin already; of other artwork, the visible
 * part is enlarged to fill the fin.
 */
export function tailTexture(url: string, ground: string, prepared: boolean, aspect: number): CanvasTexture | null {
  const key = [url, ground, prepared, aspect.toFixed(5)].join('|');
  const known = textures.get(key);
  if (known) return known;

  const width = Math.round(TEXTURE_PX * Math.sqrt(aspect));
  const height = Math.round(TEXTURE_PX / Math.sqrt(aspect));
  let surface: ReturnType<typeof createCanvas>;
  try {
    surface = createCanvas(width, height);
  } catch {
    return null; // the device has no memory left for the canvas
  }
  const { canvas, context } = surface;
  context.fillStyle = ground;
  context.fillRect(0, 0, width, height);
  const texture = new CanvasTexture(canvas);
  texture.colorSpace = SRGBColorSpace;
  texture.anisotropy = ANISOTROPY;
  textures.set(key, texture);

  const draw = async (image: HTMLImageElement) => {
    const { artwork, visible } = await finishInSlices(fillTailBackground(image, ground));
    const part = prepared ? wholeOf(image) : visible;
    if (!part) return;
    const place = fitTailImage(part.width, part.height, width, height);
    context.drawImage(artwork, part.x, part.y, part.width, part.height, place.x, place.y, place.width, place.height);
    texture.needsUpdate = true;
  };
  // If the image fails to load, the fin stays plain. The next aircraft with this livery tries again.
  loadOnce(url)
    .then(draw)
    .catch(() => textures.delete(key));
  return texture;
}

function loadOnce(url: string): Promise<HTMLImageElement> {
  let image = images.get(url);
  if (!image) {
    image = loadImage(url);
    images.set(url, image);
    image.catch(() => images.delete(url));
  }
  return image;
}

/** Scales an image to cover a box, or to fit into it ("contain"), and centres it. */
export function fitTailImage(
  width: number,
  height: number,
  boxWidth: number,
  boxHeight: number,
  mode: 'cover' | 'contain' = 'cover',
): Box {
  if (![width, height, boxWidth, boxHeight].every((size) => Number.isFinite(size) && size > 0)) {
    throw new Error('Invalid tail image dimensions');
  }
  const scales = [boxWidth / width, boxHeight / height];
  const scale = mode === 'cover' ? Math.max(...scales) : Math.min(...scales);
  const [w, h] = [width * scale, height * scale];
  return { x: (boxWidth - w) / 2, y: (boxHeight - h) / 2, width: w, height: h };
}

const wholeOf = ({ naturalWidth, naturalHeight }: HTMLImageElement): Box => {
  return { x: 0, y: 0, width: naturalWidth, height: naturalHeight };
};

/** Returns the box around all visible pixels of an image that is `width` pixels wide, or null if there are none. */
export function visibleBox(pixels: Uint8ClampedArray, width: number): Box | null {
  let [left, top, right, bottom] = [width, Infinity, -1, -1];
  for (let i = 3, at = 0; i < pixels.length; i += 4, at++) {
    if (pixels[i] <= VISIBLE_ALPHA) continue;
    const x = at % width;
    const y = (at - x) / width;
    if (x < left) left = x;
    if (x > right) right = x;
    if (y < top) top = y;
    bottom = y;
  }
  return right < 0 ? null : { x: left, y: top, width: right - left + 1, height: bottom - top + 1 };
}

// ── Background ──

const MAX_GROUNDS = 3; // per image: an airline's colour seldom changes
/** `visible` is the box around the visible part of the image, if there is one. */
type Filled = { artwork: CanvasImageSource; visible: Box | null };
const filled = new WeakMap<HTMLImageElement, Map<string, Filled>>();

/** Returns the image with a colour in place of its transparent background and of the soft edge along it. */
function* fillTailBackground(image: HTMLImageElement, ground: string): SlicedBuild<Filled> {
  let grounds = filled.get(image);
  if (!grounds) filled.set(image, (grounds = new Map()));
  let result = grounds.get(ground);
  if (!result) {
    const { naturalWidth: width, naturalHeight: height } = image;
    const { canvas, context } = createCanvas(width, height, { willReadFrequently: true });
    context.drawImage(image, 0, 0, width, height);
    yield;
    const picture = context.getImageData(0, 0, width, height);
    yield;
    const visible = visibleBox(picture.data, width);
    yield;
    const changed = yield* fillGround(picture.data, width, ground);
    if (changed) context.putImageData(picture, 0, 0);
    result = { artwork: changed ? canvas : image, visible };
    grounds.set(ground, result);
    if (grounds.size > MAX_GROUNDS) grounds.delete(grounds.keys().next().value!);
  }
  return result;
}

const CLEAR_ALPHA = 24;
const MIN_CLEAR = 0.01; // share of transparent pixels below which an image counts as opaque
const BAND = 0.025; // width of the artwork's soft edge, as a share of the image's shorter side
const FAR = 65500;
const SPREAD_AT_ONCE = 20_000; // pixels between two yields, which take about a millisecond

/**
 * Paints the transparent background, and the soft edge along it, in a colour (#rrggbb). Returns false if the image has
 * no transparent background.
 */
export function* fillGround(pixels: Uint8ClampedArray, width: number, ground: string): SlicedBuild<boolean> {
  const count = pixels.length / 4;
  const distances = new Uint16Array(count); // from each pixel to the nearest transparent one
  let clear = 0;
  for (let i = 0; i < count; i++) {
    if (pixels[4 * i + 3] < CLEAR_ALPHA) clear++;
    else distances[i] = FAR;
  }
  if (clear < MIN_CLEAR * count) return false;
  yield;

  const spread = (i: number, beside: number, isEdge: boolean) => {
    if (distances[i] === 0) return;
    const row = beside * width;
    const inside = i + row >= 0 && i + row < count;
    const steps = Math.min(
      isEdge ? FAR : distances[i + beside],
      inside ? distances[i + row] : FAR,
      inside && !isEdge ? distances[i + row + beside] : FAR,
    );
    if (steps + 1 < distances[i]) distances[i] = steps + 1;
  };
  for (let i = 0; i < count; i++) {
    spread(i, -1, i % width === 0);
    if (i % SPREAD_AT_ONCE === 0) yield;
  }
  for (let i = count - 1; i >= 0; i--) {
    spread(i, 1, i % width === width - 1);
    if (i % SPREAD_AT_ONCE === 0) yield;
  }

  const colour = Number.parseInt(ground.slice(1), 16);
  const band = Math.max(1, Math.ceil(BAND * Math.min(width, count / width)));
  for (let i = 0; i < count; i++) {
    if (distances[i] > band) continue;
    pixels[4 * i] = colour >> 16;
    pixels[4 * i + 1] = (colour >> 8) & 255;
    pixels[4 * i + 2] = colour & 255;
    pixels[4 * i + 3] = 255;
  }
  return true;
}
