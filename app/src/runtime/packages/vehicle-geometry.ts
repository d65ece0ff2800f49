import { BufferAttribute, BufferGeometry, type Object3D } from 'three';
import { currentRuntime } from '../runtime-object';
import type { RegisteredBundle, StoredGeometry, StoredView, VehicleGeometryIndex } from './vehicle-bundle';

/** Something whose geometry can be replaced: a mesh, or an entry in a list of geometries. */
export type GeometryHolder = { geometry: BufferGeometry };

declare global {
  /**
   * Called with each model before its geometries are replaced. Set only by the script that builds the vehicle package,
   * which collects the original meshes in this way.
   */
  var airportVehicleAssetCapture: ((modelKey: string, meshes: readonly GeometryHolder[]) => void) | undefined;
}

/**
 * Replaces the geometries of a new model by the stored ones, if the page runs in the app. Throws before any change if
 * they do not match. Returns the same model.
 */
export function useBundledGeometry<Model extends Object3D | BufferGeometry[]>(model: Model, modelKey: string): Model {
  const meshes = Array.isArray(model)
    ? model.map((_, i) => holderOfListEntry(model, i))
    : collectReplaceableMeshes(model);
  globalThis.airportVehicleAssetCapture?.(modelKey, meshes);
  const bundle = chooseBundleFor(modelKey);
  if (bundle) replaceGeometries(meshes, modelKey, bundle);
  return model;
}

function replaceGeometries(meshes: readonly GeometryHolder[], modelKey: string, bundle: RegisteredBundle): void {
  const { models, geometries } = bundle.index;
  const ids = Object.hasOwn(models, modelKey) ? models[modelKey] : undefined;
  if (ids?.length !== meshes.length) throw new Error(`交通工具資源需要更新：${modelKey}`);
  const areCompatible = meshes.every(({ geometry }, i) => hasAttributesOfSameLength(geometry, geometries[ids[i]!]));
  if (!areCompatible) throw new Error(`交通工具外型不相容：${modelKey}`);

  const unusedGeometries = new Set(meshes.map(({ geometry }) => geometry));
  meshes.forEach((mesh, i) => {
    mesh.geometry = getStoredGeometry(ids[i]!, bundle);
    unusedGeometries.delete(mesh.geometry); // Still in use if the model was built with this stored geometry.
  });
  for (const geometry of unusedGeometries) geometry.dispose();
}

/**
 * Returns the stored geometries of a model's named surfaces, so that its builder need not construct them. Returns an
 * empty list if any of them is missing, or if the page does not run in the app. Can be paused after each geometry,
 * because creating all of them may take longer than a frame.
 */
export function* loadNamedGeometriesInSlices(
  modelKey: string,
): Generator<void, [name: string, geometry: BufferGeometry][], void> {
  const bundle = chooseBundleFor(modelKey);
  if (!bundle) return [];
  const geometryIds = listNamedGeometryIds(modelKey, bundle.index);
  const areAllStored = geometryIds.every(([, id]) => Object.hasOwn(bundle.index.geometries, id));
  if (!areAllStored) return [];
  const loaded: [name: string, geometry: BufferGeometry][] = [];
  for (const [name, id] of geometryIds) {
    loaded.push([name, getStoredGeometry(id, bundle)]);
    yield;
  }
  return loaded;
}

function listNamedGeometryIds(modelKey: string, index: VehicleGeometryIndex): [name: string, geometryId: string][] {
  const { surfaces = {}, models } = index;
  const meshIndexesByName = Object.hasOwn(surfaces, modelKey) ? surfaces[modelKey]! : {};
  const geometryIds = models[modelKey] ?? [];
  return Object.entries(meshIndexesByName).map(([name, meshIndex]) => [name, geometryIds[meshIndex] ?? '']);
}

/**
 * Returns the bundle from which a model's geometries are read. Bundles that come with the app win over the downloaded
 * vehicle package. Undefined outside the app, and until that package is installed.
 */
function chooseBundleFor(modelKey: string): RegisteredBundle | undefined {
  const isApp = currentRuntime()?.native === true;
  const downloadedBundle = globalThis.airportVehicleGeometry;
  const canUseStoredGeometries = isApp && downloadedBundle !== undefined;
  if (!canUseStoredGeometries) return undefined;
  const builtInForThisModel = globalThis.airportAdditionalBundledVehicleGeometry?.[modelKey];
  const builtInForAllModels = globalThis.airportBundledVehicleGeometry;
  const hasModel = (bundle: RegisteredBundle | undefined) => Boolean(bundle?.index.models[modelKey]?.length);
  return [builtInForThisModel, builtInForAllModels].find(hasModel) ?? downloadedBundle;
}

/** Returns an object whose `geometry` is an entry in a list, so that the entry can be replaced like that of a mesh. */
function holderOfListEntry(list: BufferGeometry[], index: number): GeometryHolder {
  return {
    get geometry() {
      return list[index]!;
    },
    set geometry(geometry) {
      list[index] = geometry;
    },
  };
}

/** Lists the meshes depth first, without lamps, turning fans and liveries, which keep their own geometries. */
function collectReplaceableMeshes(object: Object3D, meshes: GeometryHolder[] = []): GeometryHolder[] {
  const { runtimeLighting, runtimeEngineFans } = object.userData;
  const keepsOwnGeometries = runtimeLighting || runtimeEngineFans || object.name === 'brand';
  if (keepsOwnGeometries) return meshes;
  if ('isMesh' in object && (object as Partial<GeometryHolder>).geometry)
    meshes.push(object as unknown as GeometryHolder);
  for (const child of object.children) collectReplaceableMeshes(child, meshes);
  return meshes;
}

function hasAttributesOfSameLength(built: BufferGeometry, stored: StoredGeometry | undefined): boolean {
  return Object.entries(built.attributes).every(([name, attribute]) => {
    const storedValues = stored && Object.hasOwn(stored.attributes, name) ? stored.attributes[name] : undefined;
    return storedValues?.length === attribute.count * attribute.itemSize;
  });
}

const geometryCaches = new WeakMap<RegisteredBundle, Map<string, BufferGeometry>>();

/** Returns one shared geometry for each id, because a copy for each aircraft would fill the GPU's memory. */
function getStoredGeometry(id: string, bundle: RegisteredBundle): BufferGeometry {
  const cache = geometryCaches.get(bundle) ?? new Map<string, BufferGeometry>();
  geometryCaches.set(bundle, cache);
  const geometry = cache.get(id) ?? createGeometry(bundle.index.geometries[id]!, bundle);
  cache.set(id, geometry);
  return geometry;
}

function createGeometry({ attributes, index, groups, drawRange }: StoredGeometry, bundle: RegisteredBundle) {
  const geometry = new BufferGeometry();
  const createAttribute = (view: StoredView) => new BufferAttribute(bundle.read(view), view.itemSize, view.normalized);
  for (const [name, view] of Object.entries(attributes)) geometry.setAttribute(name, createAttribute(view));
  if (index) geometry.setIndex(createAttribute(index));
  for (const { start, count, materialIndex } of groups ?? []) geometry.addGroup(start, count, materialIndex);
  if (drawRange) geometry.setDrawRange(drawRange.start, drawRange.count ?? Infinity);
  return geometry;
}
