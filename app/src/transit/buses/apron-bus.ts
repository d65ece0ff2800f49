import { Group, Mesh } from 'three';
import { useBundledGeometry } from '../../runtime/packages/vehicle-geometry';
import { buildCoachParts } from './coach-parts';

export const APRON_BUS = { length: 8.8, width: 2.6 };
const PAINT = 0x287f9b;

/** Builds the low-floor bus that carries passengers across the apron. Like all ground vehicles, it points along +x. */
export function createApronBusModel(): Group {
  const bus = new Group();
  bus.name = '低地板機坪接駁車 · 中性模型';
  bus.rotation.y = Math.PI / 2;
  for (const { key, geometry, material } of buildCoachParts({ ...APRON_BUS, apron: true })) {
    if (key === 'paint') material.color.setHex(PAINT);
    const mesh = new Mesh(geometry, material);
    mesh.castShadow = true;
    mesh.receiveShadow = true;
    bus.add(mesh);
  }
  return useBundledGeometry(new Group().add(bus), 'coach:apron');
}
