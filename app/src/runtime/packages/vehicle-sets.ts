import type { VehicleGeometryIndex } from './vehicle-bundle';

/** Geometries that are part of the app: their index, and their vertex data as base64 text. */
export type EncodedBundle = { index: VehicleGeometryIndex; data: string };

const createEmptyBundle = (engineRevision: string, keys: readonly string[]): EncodedBundle => ({
  index: {
    contract: 'airport-vehicles-v1',
    engineRevision,
    binaryBytes: 0,
    models: Object.fromEntries(keys.map((key) => [key, []])),
    geometries: {},
  },
  data: '',
});

// Geometries in these two bundles would replace those of the downloaded vehicle package. Both bundles are empty, so all
// models use that package.
export const VEHICLE_BUNDLE = createEmptyBundle('android-signed-wheel-177', [
  'coach:road',
  'coach:apron',
  'ground:牽引車',
  'ground:燃油車',
  'ground:行李拖車',
]);
export const BAGGAGE_TRAIN_BUNDLE = createEmptyBundle('0'.repeat(64), ['ground:行李拖車']);
