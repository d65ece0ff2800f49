import { BufferAttribute, BufferGeometry, type Object3D } from 'three';
import { currentRuntime } from '../runtime-object';
import type { RegisteredBundle, StoredGeometry, StoredView, VehicleGeometryIndex } from './vehicle-bundle';

/** Something whose geometry can be replaced: a mesh, or an entry in a list of geometries. */
export type GeometryHolder = { geometry: BufferGeometry };

declare global {
  /** Called with each model before its geometries are replaced. Set only while the vehicle package is built. */
  var airportVehicleAssetCapture: ((key: string, meshes: readonly GeometryHolder[]) => void) | undefined;
}

/**
 * In the app, replaces the geometries of a new model by the stored ones. Throws before any change if they do not match.
 * While the vehicle package is built, first passes the model to that build.
 */
export function useBundledGeometry<Model extends Object3D | BufferGeometry[]>(model: Model, key: string): Model {
  const meshes = Array.isArray(model) ? model.map((_, i) => meshForListEntry(model, i)) : collectMeshes(model);
  globalThis.airportVehicleAssetCapture?.(key, meshes);
  const bundle = findBundle(key);
  if (bundle) replaceByStoredGeometries(meshes, key, bundle);
  return model;
}

function replaceByStoredGeometries(meshes: readonly GeometryHolder[], key: string, bundle: RegisteredBundle): void {
  const { models, geometries } = bundle.index;
  const ids = Object.hasOwn(models, key) ? models[key] : undefined;
  if (ids?.length !== meshes.length) throw new Error(`交通工具資源需要更新：${key}`);
  const areCompatible = meshes.every(({ geometry }, i) => hasAttributesOfSameLength(geometry, geometries[ids[i]!]));
  if (!areCompatible) throw new Error(`交通工具外型不相容：${key}`);

  const unusedGeometries = new Set(meshes.map(({ geometry }) => geometry));
  meshes.forEach((mesh, i) => {
    mesh.geometry = getStoredGeometry(ids[i]!, bundle);
    unusedGeometries.delete(mesh.geometry); // Still in use if the model was built with this stored geometry.
  });
  for (const geometry of unusedGeometries) geometry.dispose();
}

/**
 * Returns a model's stored geometries by name, so that its builder need not construct them. Returns an empty list
 * unless all of them are stored, and outside the app. Can be paused after each geometry, because creating all of them
 * may take longer than a frame.
 */
export function* loadNamedGeometries(key: string): Generator<void, [name: string, geometry: BufferGeometry][], void> {
  const bundle = findBundle(key);
  if (!bundle) return [];
  const idsByName = geometryIdsByName(key, bundle.index);
  const areAllStored = idsByName.every(([, id]) => Object.hasOwn(bundle.index.geometries, id));
  if (!areAllStored) return [];
  const loaded: [name: string, geometry: BufferGeometry][] = [];
  for (const [name, id] of idsByName) {
    loaded.push([name, getStoredGeometry(id, bundle)]);
    yield;
  }
  return loaded;
}

function geometryIdsByName(key: string, { surfaces = {}, models }: VehicleGeometryIndex): [name: string, id: string][] {
  const meshIndexesByName = Object.hasOwn(surfaces, key) ? surfaces[key]! : {};
  const idsOfMeshes = models[key] ?? [];
  return Object.entries(meshIndexesByName).map(([name, meshIndex]) => [name, idsOfMeshes[meshIndex] ?? '']);
}

/**
 * Returns the bundle from which a model's geometries are read. Bundles that come with the app win over the downloaded
 * vehicle package. Undefined outside the app, and until that package is installed.
 */
function findBundle(key: string): RegisteredBundle | undefined {
  const isApp = currentRuntime()?.native === true;
  const vehiclePackage = globalThis.airportVehicleGeometry;
  if (!isApp || !vehiclePackage) return undefined;
  const bundleForThisModel = globalThis.airportAdditionalBundledVehicleGeometry?.[key];
  const bundleForAllModels = globalThis.airportBundledVehicleGeometry;
  const hasModel = (bundle: RegisteredBundle | undefined) => Boolean(bundle?.index.models[key]?.length);
  return [bundleForThisModel, bundleForAllModels].find(hasModel) ?? vehiclePackage;
}

/** Makes an entry in a list of geometries replaceable like the geometry of a mesh. */
function meshForListEntry(list: BufferGeometry[], index: number): GeometryHolder {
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
function collectMeshes(object: Object3D, meshes: GeometryHolder[] = []): GeometryHolder[] {
  const { runtimeLighting, runtimeEngineFans } = object.userData;
  if (runtimeLighting || runtimeEngineFans || object.name === 'brand') return meshes;
  if ('isMesh' in object && (object as Partial<GeometryHolder>).geometry)
    meshes.push(object as unknown as GeometryHolder);
  for (const child of object.children) collectMeshes(child, meshes);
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
