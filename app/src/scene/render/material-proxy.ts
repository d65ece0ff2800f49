import { Material } from 'three';

export type AnyMaterial = Material & Record<string, unknown>;
export type MaterialProxy = Material & { wrapped: AnyMaterial };

/** Properties that a proxy has itself. It shares all others with the wrapped material. */
const PROPERTIES_OF_PROXY = new Set<string>(['uuid', '_listeners', 'onBeforeCompile', 'customProgramCacheKey']);

const wrappedMaterials = new WeakMap<Material, Material>();
/** Prototypes of proxies, by the class of the wrapped material. */
const proxyPrototypes = new Map<unknown, object>();

/** Returns the material that a proxy wraps. Returns other materials as they are. */
export const originalMaterial = (material: Material): Material => wrappedMaterials.get(material) ?? material;

/**
 * Creates a material that looks like `wrapped` at any time, but can change the shader in its own way. It has its own id
 * and shader hooks, and reads and writes all other properties of `wrapped`.
 */
export function createMaterialProxy(wrapped: AnyMaterial): MaterialProxy {
  const materialWithFreeId = new Material(); // only this constructor knows the next free id
  const proxy = Object.create(getProxyPrototype(wrapped), {
    id: { value: materialWithFreeId.id },
    uuid: { value: materialWithFreeId.uuid },
    wrapped: { value: wrapped },
  });
  wrappedMaterials.set(proxy, wrapped);
  return proxy;
}

/**
 * Returns the prototype that all proxies of one material class share. Its properties read from and write to the wrapped
 * material. three.js reads them many times per frame, which would be slower if each proxy defined them itself.
 */
function getProxyPrototype(wrapped: AnyMaterial): object {
  const existing = proxyPrototypes.get(wrapped.constructor);
  if (existing) return existing;
  const prototype = Object.create(Object.getPrototypeOf(wrapped)) as object;
  for (const key of new Set([...Object.keys(wrapped), 'onBeforeRender'])) {
    if (!PROPERTIES_OF_PROXY.has(key)) Object.defineProperty(prototype, key, forwardProperty(key));
  }
  proxyPrototypes.set(wrapped.constructor, prototype);
  return prototype;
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
