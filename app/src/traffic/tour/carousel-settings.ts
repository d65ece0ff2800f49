/*
 * Loads, checks and stores the user's choices for the tour. Whatever is read from storage passes
 * through the normaliser, so the rest of the tour can rely on a complete order and an offered
 * dwell time.
 */
import { isStorageReadable, readStoredJson, writeStored } from '../../runtime/settings/storage';
import { CAROUSEL_CATEGORIES, type CarouselCategory } from './carousel-categories';

export const DWELL_SECONDS = [15, 30, 45, 60] as const;

export type CarouselSettings = { order: CarouselCategory[]; seconds: (typeof DWELL_SECONDS)[number] };

const STORAGE_KEY = 'airport-flight-carousel-v1';
const DEFAULT_SECONDS = 30;
export const DEFAULT_ORDER: readonly CarouselCategory[] = CAROUSEL_CATEGORIES.map(({ id }) => id);

/** Turns any stored value into valid settings, in which each category occurs exactly once. */
export function normaliseCarouselSettings(value: unknown): CarouselSettings {
  const { order, seconds } = (value ?? {}) as { order?: unknown; seconds?: unknown };
  const storedOrder: unknown[] = Array.isArray(order) ? order : [];
  const known = storedOrder.filter((id): id is CarouselCategory => DEFAULT_ORDER.includes(id as CarouselCategory));
  // The set keeps the first occurrence of each id. A stored order of parked, hangar, parked loses
  // hangar, then gives parked followed by the other seven in default order. A duration of 20 is
  // not on offer and becomes 30.
  return {
    order: [...new Set([...known, ...DEFAULT_ORDER])],
    seconds: DWELL_SECONDS.find((choice) => choice === seconds) ?? DEFAULT_SECONDS,
  };
}

export const readCarouselSettings = (): { settings: CarouselSettings; stored: boolean } => ({
  settings: normaliseCarouselSettings(readStoredJson(STORAGE_KEY)),
  stored: isStorageReadable(),
});

/** Returns false if the device cannot store the settings. */
export const storeCarouselSettings = ({ order, seconds }: CarouselSettings): boolean =>
  writeStored(STORAGE_KEY, JSON.stringify({ order, seconds }));
