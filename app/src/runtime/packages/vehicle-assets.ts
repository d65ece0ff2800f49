import { decodeBase64 } from '../../core/base64';
import { type AppConfig, VEHICLE_PACKAGE } from '../app-config';
import { convertFileSrc } from '../native/native-bridge';
import type { MapPackagesPlugin } from './map-packages';
import { type RegisteredBundle, readBundle, type VehicleGeometryIndex } from './vehicle-bundle';
import { BAGGAGE_TRAIN_BUNDLE, type EncodedBundle, VEHICLE_BUNDLE } from './vehicle-sets';

declare global {
  /** Geometries of the installed vehicle package. */
  var airportVehicleGeometry: RegisteredBundle | undefined;
  /** Geometries that are part of the app. */
  var airportBundledVehicleGeometry: RegisteredBundle | undefined;
  /**
   * Bundles that come with the app for single models, by model key. A model without one here uses
   * `airportBundledVehicleGeometry` or, if that lacks the model, the vehicle package.
   */
  var airportAdditionalBundledVehicleGeometry: Record<string, RegisteredBundle> | undefined;
}

const TUG_KEY = 'ground:牽引車';
const BAGGAGE_TRAIN_KEY = 'ground:行李拖車';
const INDEX_PATH = '/assets/vehicles/index';
const GEOMETRY_PATH = '/assets/vehicles/geometry';

export function installVehicleGeometry(index: unknown, blob: ArrayBuffer, expectedRevision: string): void {
  globalThis.airportVehicleGeometry = readBundle(index, blob, expectedRevision);
}

/**
 * Registers geometries that come with the app. By default, they replace the common bundle, which serves all models.
 * With `additional`, only the models that this bundle contains use it, and the common bundle serves the others.
 */
export function registerBundledVehicleGeometry(
  index: VehicleGeometryIndex,
  blob: ArrayBuffer,
  { additional: isForItsModelsOnly = false }: { additional?: boolean } = {},
): void {
  const bundle = readBundle(index, blob, index.engineRevision); // accepts any revision
  if (!isForItsModelsOnly) {
    globalThis.airportBundledVehicleGeometry = bundle;
    return;
  }
  const bundlesByModel = { ...globalThis.airportAdditionalBundledVehicleGeometry };
  for (const modelKey of Object.keys(index.models)) bundlesByModel[modelKey] = bundle;
  globalThis.airportAdditionalBundledVehicleGeometry = bundlesByModel;
}

/** Loads the geometries of the vehicles before the scene starts. Rejects with a message for the user. */
export async function installVehicleAssets(
  maps: Pick<MapPackagesPlugin, 'vehicleAssets' | 'resourceUrl'>,
  config: Pick<AppConfig, 'vehicleAssets'>,
  fetcher: typeof fetch = fetch,
): Promise<void> {
  const expected = config.vehicleAssets;
  const isUnpublished = expected?.bytes === 0;
  if (isUnpublished) return; // without the package, the models keep the geometries that the code builds
  const { compatible, packageVersion, resources } = await maps.vehicleAssets();
  if (!expected || !compatible || packageVersion !== expected.packageVersion)
    throw new Error('交通工具資源尚未下載完成，請返回下載。');

  async function fetchVehicleFile(path: string): Promise<Response> {
    if (!Object.hasOwn(resources, path)) throw new Error('交通工具資源缺少檔案，請重新下載。', { cause: path });
    const { uri } = await maps.resourceUrl({ airport: VEHICLE_PACKAGE, path: resources[path] });
    const response = await fetcher(convertFileSrc(uri));
    if (!response.ok) throw new Error('無法讀取交通工具資源。', { cause: response.status });
    return response;
  }

  const index = await (await fetchVehicleFile(INDEX_PATH)).json();
  const geometryBlob = await (await fetchVehicleFile(GEOMETRY_PATH)).blob(); // blob() reads off the main thread
  installVehicleGeometry(index, await geometryBlob.arrayBuffer(), expected.engineRevision);
  registerBuiltInVehicles(VEHICLE_BUNDLE, BAGGAGE_TRAIN_BUNDLE);
}

/**
 * Registers the geometries that come with the app. Those of the baggage train are taken from `baggageTrain`, not from
 * `vehicles`. The tug is left out, because it always uses the geometries of the downloaded vehicle package.
 */
export function registerBuiltInVehicles(vehicles: EncodedBundle, baggageTrain: EncodedBundle): void {
  const { [TUG_KEY]: _tugOfVehiclePackage, ...modelsWithoutTug } = vehicles.index.models;
  const index = { ...vehicles.index, models: modelsWithoutTug };
  registerBundledVehicleGeometry(index, decodeBase64(vehicles.data).buffer);
  const hasOnlyBaggageTrain = Object.keys(baggageTrain.index.models).join() === BAGGAGE_TRAIN_KEY;
  if (!hasOnlyBaggageTrain) throw new Error('行李車素材來源不正確。');
  registerBundledVehicleGeometry(baggageTrain.index, decodeBase64(baggageTrain.data).buffer, { additional: true });
}
