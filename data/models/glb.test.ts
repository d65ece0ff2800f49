import { Box3, BoxGeometry, Group, InstancedMesh, Matrix4, Mesh, MeshStandardMaterial } from 'three';
import { GLTFLoader } from 'three/addons/loaders/GLTFLoader.js';
import { expect, test } from 'vitest';
import { writeGlb } from './glb';

test('a written file can be read again, with positions in metres and without hidden objects', async () => {
  const buildings = new Group();
  buildings.position.x = 100;
  const red = new MeshStandardMaterial({ color: 0xff0000, transparent: true, opacity: 0.5 });
  const posts = new InstancedMesh(new BoxGeometry(2, 2, 2), red, 2);
  posts.setMatrixAt(0, new Matrix4().makeTranslation(0, 1, 0));
  posts.setMatrixAt(1, new Matrix4().makeTranslation(0, 1, 50));
  const hidden = new Mesh(new BoxGeometry(900, 900, 900), red);
  hidden.visible = false;
  buildings.add(posts, hidden);

  const { buffer } = Uint8Array.from(writeGlb({ buildings, roads: new Group() }));
  const { scene } = await new GLTFLoader().parseAsync(buffer, '');
  expect(scene.children.map(({ name }) => name)).toEqual(['buildings']);
  const { min, max } = new Box3().setFromObject(scene);
  expect([min.toArray(), max.toArray()]).toEqual([
    [99, 0, -1],
    [101, 2, 51],
  ]);
  const { material, geometry } = scene.getObjectByName('buildings') as Mesh<BoxGeometry, MeshStandardMaterial>;
  expect(material.color.getHex()).toBe(0xff0000);
  expect(material.opacity).toBe(0.5);
  expect(geometry.index!.count).toBe(2 * 36);
});
