import { Material } from 'three';

export type AnyMaterial = Material & Record<string, unknown>;
export type MaterialProxy = Material & { wrapped: AnyMaterial };

/** Properties that a proxy has itself. It shares all others with the wrapped material. */
const OWN_PROPERTIES = new Set<string>(['uuid', '_listeners', 'onBeforeCompile', 'customProgramCacheKey']);

const wrappedMaterials = new WeakMap<Material, Material>();
const prototypes = new Map<unknown, object>();

/** Returns the material that a proxy wraps. Returns other materials as they are. */
export const originalMaterial = (material: Material): Material => wrappedMaterials.get(material) ?? material;

/** Creates a material with its own id and shader changes. It reads and writes all other properties of `wrapped`. */
export function createMaterialProxy(wrapped: AnyMaterial): MaterialProxy {
  let prototype = prototypes.get(wrapped.constructor);
  if (!prototype) {
    // Proxies of one class share a prototype, because three.js reads them many times in each frame. Accessors on each
    // proxy would be slower.
    prototype = Object.create(Object.getPrototypeOf(wrapped)) as object;
    for (const key of new Set([...Object.keys(wrapped), 'onBeforeRender'])) {
      if (!OWN_PROPERTIES.has(key)) Object.defineProperty(prototype, key, forwardProperty(key));
    }
    prototypes.set(wrapped.constructor, prototype);
  }
  const { id, uuid } = new Material();
  const proxy = Object.create(prototype, { id: { value: id }, uuid: { value: uuid }, wrapped: { value: wrapped } });
  wrappedMaterials.set(proxy, wrapped);
  return proxy;
}

const forwardProperty = (key: string): PropertyDescriptor & ThisType<MaterialProxy> => ({
  enumerable: true,
  get() {
    return this.wrapped[key];
  },
  set(value) {
    (this.wrapped as Record<string, unknown>)[key] = value;
  },
});
