import { Material } from 'three';

export type AnyMaterial = Material & Record<string, unknown>;
export type StandIn = Material & { wrapped: AnyMaterial };

/** Properties that a proxy has itself. All others are those of the wrapped material. */
const OWN = new Set<string>(['uuid', '_listeners', 'onBeforeCompile', 'customProgramCacheKey']);

const wrappedBy = new WeakMap<Material, Material>();
const prototypes = new Map<unknown, object>();

/** Returns the wrapped material of a proxy, and other materials as they are. */
export const originalMaterial = (material: Material): Material => wrappedBy.get(material) ?? material;

/** Creates a material with its own identity that reads and writes all other properties of `wrapped`. */
export function standInFor(wrapped: AnyMaterial): StandIn {
  let prototype = prototypes.get(wrapped.constructor);
  if (!prototype) {
    // Proxies of one class share a prototype. If each had its own accessors, three.js would read them more slowly, many
    // times in a frame.
    prototype = Object.create(Object.getPrototypeOf(wrapped)) as object;
    for (const key of new Set([...Object.keys(wrapped), 'onBeforeRender'])) {
      if (!OWN.has(key)) Object.defineProperty(prototype, key, forwarded(key));
    }
    prototypes.set(wrapped.constructor, prototype);
  }
  const { id, uuid } = new Material();
  const standIn = Object.create(prototype, { id: { value: id }, uuid: { value: uuid }, wrapped: { value: wrapped } });
  wrappedBy.set(standIn, wrapped);
  return standIn;
}

const forwarded = (key: string): PropertyDescriptor & ThisType<StandIn> => ({
  enumerable: true,
  get() {
    return this.wrapped[key];
  },
  set(value) {
    (this.wrapped as Record<string, unknown>)[key] = value;
  },
});
