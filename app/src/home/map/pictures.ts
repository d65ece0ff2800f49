import type { ViewBox } from '../../runtime/page/navigation-memory';

const FOLDER = '/static/data';
const PICTURE_NAMES = ['ocean', 'relief', 'night'] as const;

type PictureName = (typeof PICTURE_NAMES)[number];
/** Image files of the sea floor, the relief and the night lights. Each covers the whole extent of the map. */
export type MapPictures = Record<PictureName, Blob>;
/** A decoded section of a picture, and the part of the map that it covers. */
export type CroppedPicture = { image: ImageBitmap; box: ViewBox };
export type CroppedPictures = Record<PictureName, CroppedPicture>;

const forEachPicture = async <Result>(make: (name: PictureName) => Promise<Result>) =>
  Object.fromEntries(await Promise.all(PICTURE_NAMES.map(async (name) => [name, await make(name)]))) as Record<
    PictureName,
    Result
  >;

/** Loads all pictures. Rejects if one of them cannot be loaded. */
export const loadMapPictures = (): Promise<MapPictures> =>
  forEachPicture(async (name) => {
    const response = await fetch(`${FOLDER}/regional-${name}.webp`);
    if (!response.ok) throw new Error(`The picture ${name} could not be loaded: ${response.status}`);
    return response.blob();
  });

/**
 * Decodes the pictures off the main thread. Keeps only the sections that cover the region, because the full pictures
 * would take much memory.
 */
export const cropMapPictures = (pictures: MapPictures, extent: ViewBox, region: ViewBox): Promise<CroppedPictures> =>
  forEachPicture(async (name) => {
    const fullImage = await createImageBitmap(pictures[name]);
    const pixelsPerUnitX = fullImage.width / extent.width;
    const pixelsPerUnitY = fullImage.height / extent.height;
    const left = Math.max(0, Math.floor((region.x - extent.x) * pixelsPerUnitX));
    const top = Math.max(0, Math.floor((region.y - extent.y) * pixelsPerUnitY));
    const width = Math.min(fullImage.width - left, Math.ceil(region.width * pixelsPerUnitX) + 1);
    const height = Math.min(fullImage.height - top, Math.ceil(region.height * pixelsPerUnitY) + 1);
    const image = await createImageBitmap(fullImage, left, top, width, height);
    fullImage.close();
    const box = {
      x: extent.x + left / pixelsPerUnitX,
      y: extent.y + top / pixelsPerUnitY,
      width: width / pixelsPerUnitX,
      height: height / pixelsPerUnitY,
    };
    return { image, box };
  });
