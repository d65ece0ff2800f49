import { Material } from 'three';

export type AnyMaterial = Material & Record<string, unknown>;
export type StandIn = Material & { wrapped: AnyMaterial };

/** A stand-in has these for itself; all else is the wrapped material's. */
const OWN = new Set<string>(['uuid', '_listeners', 'onBeforeCompile', 'customProgramCacheKey']);

const wrappedBy = new WeakMap<Material, Material>();
const prototypes = new Map<unknown, object>();

/** The material as it was made: a stand-in answers with the one that it stands for. */
export const originalMaterial = (material: Material): Material => wrappedBy.get(material) ?? material;

/** A material with an identity of its own whose every property reads and writes the wrapped one's. */
export function standInFor(wrapped: AnyMaterial): StandIn {
  let prototype = prototypes.get(wrapped.constructor);
  if (!prototype) {
    // One prototype for a kind: properties of its own would make each stand-in slow to read, many times a frame.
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
