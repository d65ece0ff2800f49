/*
 * Gives pages a local address for an airline image named by its digest. A call checks the name,
 * takes the image from the browser cache or downloads it, and places it in the shared file store.
 * The digest is verified between download and caching, so cached images are returned without
 * another check.
 */
import type { Device } from '../device';
import { type NativePlugin, nativeError, type Options } from '../plugin';
import type { DeviceFiles } from './device-files';

const CACHE = 'host-brand-images';

type BrandAssetsOptions = { caches: CacheStorage; fetcher: typeof fetch; device: Device; files: DeviceFiles };

/**
 * Loads and stores airline images. Each is requested by its SHA-256 digest. If a loaded image does not match the
 * digest, it is not stored.
 */
export function createBrandAssets({ caches, fetcher, device, files }: BrandAssetsOptions): NativePlugin {
  async function downloadImage(url: string, expectedHash: string): Promise<Blob> {
    // A redirect makes the request fail instead of being followed.
    const response = await fetcher(url, { redirect: 'error' });
    if (!response.ok) throw nativeError('無法下載這張圖片。', `HTTP_${response.status}`);
    const image = await response.blob();
    if ((await sha256(image)) !== expectedHash) throw nativeError('下載的圖片與名稱不符。', 'DIGEST_MISMATCH');
    return image;
  }

  /** Returns an image from the cache, or else downloads it if that is allowed. */
  async function loadImage(hash: string, isDownloadAllowed: boolean): Promise<Blob> {
    const url = `/media/airlines/${hash}`;
    const cache = await caches.open(CACHE);
    const cachedResponse = await cache.match(url);
    if (cachedResponse) return cachedResponse.blob();
    if (!isDownloadAllowed) throw nativeError('這張圖片尚未下載。', 'NOT_ON_DEVICE');
    const image = await downloadImage(url, hash);
    await cache.put(url, new Response(image));
    return image;
  }

  async function resolveImage({ hash, allowNetwork }: Options): Promise<{ uri: string }> {
    // The strict pattern matters because the name becomes part of a URL and of a file path;
    // '../secret' is refused here.
    if (typeof hash !== 'string' || !/^[0-9a-f]{64}$/.test(hash))
      throw nativeError('An image is named by 64 hexadecimal digits', 'INVALID_ARGUMENT');
    // Anything but a literal true forbids the download. While offline, images from the cache still
    // work.
    const isDownloadAllowed = allowNetwork === true && device.state.network !== 'offline';
    const image = await loadImage(hash, isDownloadAllowed);
    return { uri: files.store(`brands/${hash}`, image) };
  }

  return { name: 'BrandAssets', methods: { resolve: resolveImage } };
}

async function sha256(content: Blob): Promise<string> {
  const digest = await crypto.subtle.digest('SHA-256', await content.arrayBuffer());
  // Two digits per byte: 10 gives '0a'. Without the padding, the text could be shorter than 64
  // digits and fail the comparison.
  return [...new Uint8Array(digest)].map((byte) => byte.toString(16).padStart(2, '0')).join('');
}
