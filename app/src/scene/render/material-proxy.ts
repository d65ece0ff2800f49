import { Material } from 'three';

export type AnyMaterial = Material & Record<string, unknown>;
export type MaterialProxy = Material & { wrapped: AnyMaterial };

/** Properties that a proxy has itself. It shares all others with the wrapped material. */
const OWN_PROPERTIES = new Set<string>(['uuid', '_listeners', 'onBeforeCompile', 'customProgramCacheKey']);

const wrappedMaterials = new WeakMap<Material, Material>();
/** Forwarding prototypes by the class of the wrapped materials. */
const prototypes = new Map<unknown, object>();

/** Returns the material that a proxy wraps. Returns other materials as they are. */
export const originalMaterial = (material: Material): Material => wrappedMaterials.get(material) ?? material;

/**
 * Creates a material that looks like `wrapped` at any time, but can change the shader in its own way. It has its own id
 * and shader hooks, and reads and writes all other properties of `wrapped`.
 */
export function createMaterialProxy(wrapped: AnyMaterial): MaterialProxy {
  const materialWithFreeId = new Material(); // only this constructor knows the next free id
  const proxy = Object.create(getForwardingPrototype(wrapped), {
    id: { value: materialWithFreeId.id },
    uuid: { value: materialWithFreeId.uuid },
    wrapped: { value: wrapped },
  });
  wrappedMaterials.set(proxy, wrapped);
  return proxy;
}

/**
 * Returns the prototype that all proxies of one material class share. Its accessors forward to the material that the
 * proxy wraps. three.js reads these properties many times per frame, and accessors on each proxy would be slower.
 */
function getForwardingPrototype(wrapped: AnyMaterial): object {
  const existing = prototypes.get(wrapped.constructor);
  if (existing) return existing;
  const prototype = Object.create(Object.getPrototypeOf(wrapped)) as object;
  for (const key of new Set([...Object.keys(wrapped), 'onBeforeRender'])) {
    if (!OWN_PROPERTIES.has(key)) Object.defineProperty(prototype, key, forwardProperty(key));
  }
  prototypes.set(wrapped.constructor, prototype);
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
