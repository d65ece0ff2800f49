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
 * Returns a texture with an artwork on a plain background. `aspect` is the fin's length divided by its height. Until
 * the image has loaded, and if it can't be loaded, the texture shows the background only. Returns null if no canvas can
 * be created.
 * Artwork that already has the shape of the fin is drawn whole. Other artwork is enlarged until its visible part fills
 * the fin.
 */
export function tailTexture(
  url: string,
  backgroundColour: string,
  isCutToFinShape: boolean,
  aspect: number,
): CanvasTexture | null {
  const key = [url, backgroundColour, isCutToFinShape, aspect.toFixed(5)].join('|');
  const existing = textures.get(key);
  if (existing) return existing;

  const width = Math.round(TEXTURE_PX * Math.sqrt(aspect));
  const height = Math.round(TEXTURE_PX / Math.sqrt(aspect));
  let surface: ReturnType<typeof createCanvas>;
  try {
    surface = createCanvas(width, height);
  } catch {
    return null; // the device has no memory left for the canvas
  }
  const { canvas, context } = surface;
  context.fillStyle = backgroundColour;
  context.fillRect(0, 0, width, height);
  const texture = new CanvasTexture(canvas);
  texture.colorSpace = SRGBColorSpace;
  texture.anisotropy = ANISOTROPY;
  textures.set(key, texture);

  const drawArtwork = async (image: HTMLImageElement) => {
    const { artwork, visible } = await finishInSlices(fillTailBackground(image, backgroundColour));
    const source = isCutToFinShape ? imageBox(image) : visible;
    if (!source) return;
    const target = fitTailImage(source.width, source.height, width, height);
    context.drawImage(
      artwork,
      source.x,
      source.y,
      source.width,
      source.height,
      target.x,
      target.y,
      target.width,
      target.height,
    );
    texture.needsUpdate = true;
  };
  // If the image fails to load, the fin stays plain. The next aircraft with this livery tries again.
  loadImageOnce(url)
    .then(drawArtwork)
    .catch(() => textures.delete(key));
  return texture;
}

function loadImageOnce(url: string): Promise<HTMLImageElement> {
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

const imageBox = ({ naturalWidth, naturalHeight }: HTMLImageElement): Box => {
  return { x: 0, y: 0, width: naturalWidth, height: naturalHeight };
};

/** Returns the box around all visible pixels of an image that is `width` pixels wide, or null if there are none. */
export function visibleBox(pixels: Uint8ClampedArray, width: number): Box | null {
  let [left, top, right, bottom] = [Infinity, Infinity, -Infinity, -Infinity];
  for (let i = 3, pixel = 0; i < pixels.length; i += 4, pixel++) {
    if (pixels[i] <= VISIBLE_ALPHA) continue;
    const x = pixel % width;
    const y = (pixel - x) / width;
    if (x < left) left = x;
    if (x > right) right = x;
    if (y < top) top = y;
    bottom = y;
  }
  const isEmpty = right < left;
  return isEmpty ? null : { x: left, y: top, width: right - left + 1, height: bottom - top + 1 };
}

// ── Background ──

const MAX_BACKGROUNDS = 3; // recoloured copies to keep of each image; an airline's colour seldom changes
/** `visible` is the box around the visible part of the image, if there is one. */
type FilledArtwork = { artwork: CanvasImageSource; visible: Box | null };
const filledArtworks = new WeakMap<HTMLImageElement, Map<string, FilledArtwork>>();

/** Returns the image with a colour in place of its transparent background and of the soft edge along it. */
function* fillTailBackground(image: HTMLImageElement, backgroundColour: string): SlicedBuild<FilledArtwork> {
  const artworkByColour = filledArtworks.get(image) ?? new Map<string, FilledArtwork>();
  filledArtworks.set(image, artworkByColour);
  let result = artworkByColour.get(backgroundColour);
  if (!result) {
    const { naturalWidth: width, naturalHeight: height } = image;
    const { canvas, context } = createCanvas(width, height, { willReadFrequently: true });
    context.drawImage(image, 0, 0, width, height);
    yield;
    const picture = context.getImageData(0, 0, width, height);
    yield;
    const visible = visibleBox(picture.data, width);
    yield;
    const changed = yield* fillTransparentBackground(picture.data, width, backgroundColour);
    if (changed) context.putImageData(picture, 0, 0);
    result = { artwork: changed ? canvas : image, visible };
    artworkByColour.set(backgroundColour, result);
    if (artworkByColour.size > MAX_BACKGROUNDS) artworkByColour.delete(artworkByColour.keys().next().value!);
  }
  return result;
}

const MAX_TRANSPARENT_ALPHA = 24;
const MIN_TRANSPARENT_SHARE = 0.01; // share of transparent pixels below which an image counts as opaque
const EDGE_SHARE = 0.025; // width of the artwork's soft edge, as a share of the image's shorter side
const UNREACHED = 65500;
const PIXELS_PER_SLICE = 20_000; // pixels painted between two yields, in about a millisecond

/**
 * Paints the transparent background, and the soft edge along it, in a colour (#rrggbb). Returns false if the image has
 * no transparent background.
 */
export function* fillTransparentBackground(
  pixels: Uint8ClampedArray,
  width: number,
  backgroundColour: string,
): SlicedBuild<boolean> {
  const count = pixels.length / 4;
  const height = count / width;
  const distances = new Uint16Array(count); // from each pixel to the nearest transparent one
  let transparentCount = 0;
  for (let i = 0; i < count; i++) {
    if (pixels[4 * i + 3] < MAX_TRANSPARENT_ALPHA) transparentCount++;
    else distances[i] = UNREACHED;
  }
  if (transparentCount < MIN_TRANSPARENT_SHARE * count) return false;
  yield;

  const distanceAt = (column: number, row: number): number => {
    const isInside = column >= 0 && column < width && row >= 0 && row < height;
    return isInside ? distances[row * width + column] : UNREACHED;
  };
  /** Uses three neighbours: left, above and above left (-1), or right, below and below right (1). */
  const updateDistanceToTransparent = (pixel: number, neighbourOffset: -1 | 1) => {
    if (distances[pixel] === 0) return;
    const column = pixel % width;
    const row = (pixel - column) / width;
    const neighbourDistance = Math.min(
      distanceAt(column + neighbourOffset, row),
      distanceAt(column, row + neighbourOffset),
      distanceAt(column + neighbourOffset, row + neighbourOffset),
    );
    distances[pixel] = Math.min(distances[pixel], neighbourDistance + 1);
  };
  for (let pixel = 0; pixel < count; pixel++) {
    updateDistanceToTransparent(pixel, -1);
    if (pixel % PIXELS_PER_SLICE === 0) yield;
  }
  for (let pixel = count - 1; pixel >= 0; pixel--) {
    updateDistanceToTransparent(pixel, 1);
    if (pixel % PIXELS_PER_SLICE === 0) yield;
  }

  const colour = Number.parseInt(backgroundColour.slice(1), 16);
  const edgeWidth = Math.max(1, Math.ceil(EDGE_SHARE * Math.min(width, height)));
  for (let i = 0; i < count; i++) {
    if (distances[i] > edgeWidth) continue;
    pixels[4 * i] = colour >> 16;
    pixels[4 * i + 1] = (colour >> 8) & 255;
    pixels[4 * i + 2] = colour & 255;
    pixels[4 * i + 3] = 255;
  }
  return true;
}
