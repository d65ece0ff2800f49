import type { ViewBox } from '../../runtime/page/navigation-memory';

const FOLDER = '/static/data';
const NAMES = ['ocean', 'relief', 'night'] as const;

type PictureName = (typeof NAMES)[number];
/** Sea floor, land relief and night lights as files; each covers the map's whole extent. */
export type MapPictures = Record<PictureName, Blob>;
/** A piece of a picture and the part of the map that it covers. */
export type MapPiece = { image: ImageBitmap; box: ViewBox };
export type MapPieces = Record<PictureName, MapPiece>;

const forEachPicture = async <Result>(make: (name: PictureName) => Promise<Result>) =>
  Object.fromEntries(await Promise.all(NAMES.map(async (name) => [name, await make(name)]))) as Record<
    PictureName,
    Result
  >;

/** Rejects when one of them is missing. */
export const loadMapPictures = (): Promise<MapPictures> =>
  forEachPicture(async (name) => {
    const response = await fetch(`${FOLDER}/regional-${name}.webp`);
    if (!response.ok) throw new Error(`the picture of ${name} answered ${response.status}`);
    return response.blob();
  });

/**
 * The pictures are large, and the screen shows a small part of them. They are decoded beside the page's own thread, and
 * only what covers the region stays in memory.
 */
export const cutMapPictures = (pictures: MapPictures, extent: ViewBox, region: ViewBox): Promise<MapPieces> =>
  forEachPicture(async (name) => {
    const whole = await createImageBitmap(pictures[name]);
    const across = whole.width / extent.width;
    const down = whole.height / extent.height;
    const left = Math.max(0, Math.floor((region.x - extent.x) * across));
    const top = Math.max(0, Math.floor((region.y - extent.y) * down));
    const width = Math.min(whole.width - left, Math.ceil(region.width * across) + 1);
    const height = Math.min(whole.height - top, Math.ceil(region.height * down) + 1);
    const image = await createImageBitmap(whole, left, top, width, height);
    whole.close();
    const box = { x: extent.x + left / across, y: extent.y + top / down, width: width / across, height: height / down };
    return { image, box };
  });
