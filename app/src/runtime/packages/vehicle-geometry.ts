import { BufferAttribute, BufferGeometry, type Object3D } from 'three';
import { currentRuntime } from '../runtime-object';
import type { RegisteredBundle, StoredGeometry, StoredView } from './vehicle-bundle';

/** Something whose geometry can be replaced: a mesh, or an entry in a list of geometries. */
export type GeometryHolder = { geometry: BufferGeometry };

declare global {
  /** Called with each model before its geometries are replaced. Set only while the vehicle package is built. */
  var airportVehicleAssetCapture: ((key: string, meshes: readonly GeometryHolder[]) => void) | undefined;
}

/** Replaces the geometries of a new model by the stored ones. Throws before any change if they do not match. */
export function useBundledGeometry<Model extends Object3D | BufferGeometry[]>(model: Model, key: string): Model {
  const meshes = Array.isArray(model) ? model.map((_, i) => createSlotHolder(model, i)) : collectMeshes(model);
  globalThis.airportVehicleAssetCapture?.(key, meshes);
  if (currentRuntime()?.native !== true || !globalThis.airportVehicleGeometry) return model;

  const bundle = findBundle(key, globalThis.airportVehicleGeometry);
  const { models, geometries } = bundle.index;
  const ids = Object.hasOwn(models, key) ? models[key] : undefined;
  if (ids?.length !== meshes.length) throw new Error(`交通工具資源需要更新：${key}`);
  const fits = meshes.every(({ geometry }, i) => hasSameAttributes(geometry, geometries[ids[i]!]));
  if (!fits) throw new Error(`交通工具外型不相容：${key}`);

  const replaced = new Set(meshes.map(({ geometry }) => geometry));
  meshes.forEach((mesh, i) => {
    mesh.geometry = getStoredGeometry(ids[i]!, bundle);
    replaced.delete(mesh.geometry); // Not disposed, because the model was already built with this stored geometry.
  });
  for (const geometry of replaced) geometry.dispose();
  return model;
}

/**
 * Returns the stored geometries of a model's named surfaces, so that its builder need not construct them. The list is
 * empty if none are stored, and outside the app. Can be paused after each, because all may take longer than a frame.
 */
export function* loadNamedGeometries(key: string): Generator<void, [name: string, shape: BufferGeometry][], void> {
  if (currentRuntime()?.native !== true || !globalThis.airportVehicleGeometry) return [];
  const bundle = findBundle(key, globalThis.airportVehicleGeometry);
  const { models, geometries, surfaces = {} } = bundle.index;
  const meshIndexes = Object.hasOwn(surfaces, key) ? Object.entries(surfaces[key]!) : [];
  const storedSurfaces = meshIndexes.map(([name, index]) => ({ name, geometryId: models[key]?.[index] ?? '' }));
  const areAllStored = storedSurfaces.every(({ geometryId }) => Object.hasOwn(geometries, geometryId));
  if (!areAllStored) return [];
  const surfaceGeometries: [string, BufferGeometry][] = [];
  for (const { name, geometryId } of storedSurfaces) {
    surfaceGeometries.push([name, getStoredGeometry(geometryId, bundle)]);
    yield;
  }
  return surfaceGeometries;
}

/** Returns the bundle for a model. The app's own bundles win over the package if they have its geometries. */
function findBundle(key: string, fromPackage: RegisteredBundle): RegisteredBundle {
  const { airportAdditionalBundledVehicleGeometry: additional, airportBundledVehicleGeometry: bundled } = globalThis;
  const hasGeometries = (bundle: RegisteredBundle | undefined) => Boolean(bundle?.index.models[key]?.length);
  return [additional?.[key], bundled].find(hasGeometries) ?? fromPackage;
}

function createSlotHolder(list: BufferGeometry[], index: number): GeometryHolder {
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

function hasSameAttributes(built: BufferGeometry, stored: StoredGeometry | undefined): boolean {
  return Object.entries(built.attributes).every(([name, attribute]) => {
    const view = stored && Object.hasOwn(stored.attributes, name) ? stored.attributes[name] : undefined;
    return view?.length === attribute.count * attribute.itemSize;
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
