import { BufferAttribute, Color, type Material, type Object3D } from 'three';
import type { BuildSteps } from '../../../scene/blocks/geometry/build-steps';
import {
  buildMappedRoadSteps,
  type MappedRoadLook,
  type MappedRoadOptions,
} from '../../../scene/blocks/roads/mapped-roads';
import { facts } from '../facts';
import { addMergedMesh } from './draping';

const LOOK: MappedRoadLook = {
  tileM: 1000,
  sampleM: 20,
  ramp: facts.roads,
  dashes: { fromRoadWidthM: 10, fromPieceM: 8, startM: 0 },
  isSolid: false,
  piers: { name: 'Estimated supports under mapped bridges', color: 0xa2a9a6, widthM: 0.8, firstM: 40, everyM: 60 },
};
const COLORS = { pavement: colorBytes(0x5c6568), paint: colorBytes(0xd9d9cf) };

/** The public roads on the terrain, one mesh for each square kilometre. */
export function* drawRoadSteps(
  group: Object3D,
  { material, ...roads }: Omit<MappedRoadOptions, 'look' | 'pave'> & { material: Material },
): BuildSteps<void> {
  yield* buildMappedRoadSteps(group, {
    ...roads,
    look: LOOK,
    pave(pavement, paint, tile) {
      const paved = pavement.reduce((sum, part) => sum + part.getAttribute('position').count, 0);
      const mesh = addMergedMesh(group, [...pavement, ...paint], material, `Mapped Taichung road tile ${tile}`)!;
      const { count } = mesh.geometry.getAttribute('position');
      const colors = new Uint8Array(count * 3);
      for (let corner = 0; corner < count; corner++)
        colors.set(corner < paved ? COLORS.pavement : COLORS.paint, corner * 3);
      mesh.geometry.setAttribute('color', new BufferAttribute(colors, 3, true));
    },
  });
}

function colorBytes(color: number): Uint8Array {
  return Uint8Array.from(new Color(color).toArray(), (channel) => Math.round(channel * 255));
}
