import { isStorageReadable, readStoredJson, writeStored } from '../../runtime/settings/storage';
import { CAROUSEL_CATEGORIES, type CarouselCategory } from './carousel-categories';

export const DWELL_SECONDS = [15, 30, 45, 60] as const;

export type CarouselSettings = { order: CarouselCategory[]; seconds: (typeof DWELL_SECONDS)[number] };

const KEY = 'airport-flight-carousel-v1';
const USUAL_SECONDS = 30;
export const DEFAULT_ORDER: readonly CarouselCategory[] = CAROUSEL_CATEGORIES.map(({ id }) => id);

/** Whatever was stored, every category is there once. */
export function normaliseCarouselSettings(value: unknown): CarouselSettings {
  const { order, seconds } = (value ?? {}) as { order?: unknown; seconds?: unknown };
  const wanted: unknown[] = Array.isArray(order) ? order : [];
  const known = wanted.filter((id): id is CarouselCategory => DEFAULT_ORDER.includes(id as CarouselCategory));
  return {
    order: [...new Set([...known, ...DEFAULT_ORDER])],
    seconds: DWELL_SECONDS.find((choice) => choice === seconds) ?? USUAL_SECONDS,
  };
}

export const readCarouselSettings = (): { settings: CarouselSettings; stored: boolean } => ({
  settings: normaliseCarouselSettings(readStoredJson(KEY)),
  stored: isStorageReadable(),
});

/** False when the device keeps nothing. */
export const storeCarouselSettings = ({ order, seconds }: CarouselSettings): boolean =>
  writeStored(KEY, JSON.stringify({ order, seconds }));
