import { InstancedMesh, type Material, type Mesh, type Object3D, Texture } from 'three';

/**
 * Returns a function that disposes of everything `root` contains now, and of `unattachedMaterials`, even those that no
 * object uses at the moment. Objects that are added later must be disposed of separately.
 */
export function createDisposer(root: Object3D, unattachedMaterials: readonly Material[] = []): () => void {
  const instanced = new Set<InstancedMesh>();
  const geometries = new Set<Mesh['geometry']>();
  const materials = new Set(unattachedMaterials);
  root.traverse((object: Object3D & Partial<Pick<Mesh, 'geometry' | 'material'>>) => {
    if (object instanceof InstancedMesh) instanced.add(object);
    if (object.geometry) geometries.add(object.geometry);
    for (const material of [object.material ?? []].flat()) materials.add(material);
  });
  const textures = new Set([...materials].flatMap(Object.values).filter((value) => value instanceof Texture));
  const resources = [...instanced, ...geometries, ...textures, ...materials];
  return () => {
    for (const resource of resources.splice(0)) resource.dispose();
  };
}
