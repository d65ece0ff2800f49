import { BufferAttribute, type BufferGeometry, type TypedArray } from 'three';

/** Returns the array of a vertex attribute. Adds the attribute, filled with zeros, if the geometry does not have it. */
export function getOrAddAttribute<Numbers extends TypedArray>(
  geometry: BufferGeometry,
  name: string,
  ArrayType: new (length: number) => Numbers,
  itemSize: number,
  normalized = false,
): Numbers {
  const known = geometry.getAttribute(name);
  if (known) return known.array as Numbers;
  const values = new ArrayType(geometry.getAttribute('position').count * itemSize);
  geometry.setAttribute(name, new BufferAttribute(values, itemSize, normalized));
  return values;
}
