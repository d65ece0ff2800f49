import {
  DataTexture,
  LinearFilter,
  LinearMipmapLinearFilter,
  Mesh,
  type Object3D,
  PlaneGeometry,
  SRGBColorSpace,
} from 'three';
import type { SceneFeature } from '../../../scene/contracts/scene-data';
import { paletteMaterial, tagForNight } from '../palette';
import type { ConcourseEdge } from './concourse-edges';
import { sceneToTerminal } from './terminal-frames';

// Positions of the flags in Terminal 1's coordinates: x, and the side of the terminal's axis.
const FLAG_POSITIONS: Partial<Record<string, { x: number; side: 1 | -1 }>> = {
  A: { x: 92, side: -1 },
  B: { x: 6, side: 1 },
};
const WALL = { longerThan: 19, beyondZ: 185 };
const PANEL = { width: 14.4, height: 9.6, y: 9.4, before: 0.8 };

/** Adds the national flag to the airside wall of Terminal 1's concourses. */
export function addConcourseFlagPanel(
  group: Object3D,
  { id }: Pick<SceneFeature, 'id'>,
  edges: readonly ConcourseEdge[],
): void {
  const position = FLAG_POSITIONS[id];
  if (!position) return;
  for (const edge of edges) {
    const [ax, az] = sceneToTerminal('T1', ...edge.from);
    const [bx, bz] = sceneToTerminal('T1', ...edge.to);
    const containsX = Math.min(ax, bx) <= position.x && Math.max(ax, bx) >= position.x;
    const isOutside = position.side * az > WALL.beyondZ && position.side * bz > WALL.beyondZ;
    if (edge.length <= WALL.longerThan || !containsX || !isOutside) continue;

    const [x, z] = edge.toWorld((edge.length * (position.x - ax)) / (bx - ax));
    const turn = position.side * Math.sign(edge.ux);
    const [outX, outZ] = [-edge.uz * turn, edge.ux * turn];
    const panel = new Mesh(new PlaneGeometry(PANEL.width, PANEL.height), createFlagMaterial());
    panel.name = `${id} 廊廳空側國旗板`;
    panel.userData.featureId = id;
    panel.position.set(x + outX * PANEL.before, PANEL.y, z + outZ * PANEL.before);
    panel.rotation.y = Math.atan2(outX, outZ);
    group.add(panel);
    return;
  }
}

function createFlagMaterial() {
  const flag = createFlagTexture();
  const material = paletteMaterial(0xffffff, { map: flag, emissiveMap: flag, emissive: 0x000000, roughness: 0.78 });
  return tagForNight(material, { surfaceLight: true, nightGlow: 0.55, nightColor: 0xffffff });
}

const FLAG = { width: 192, height: 128 };
const RED = [202, 28, 44, 255];
const BLUE = [11, 39, 104, 255];
const WHITE = [248, 248, 244, 255];
const SUN = { x: 48, y: 96, disc: 12, ring: 13.6, tip: 24, rays: 12 };

/** Draws the flag. The rows of the texture run from the bottom to the top. */
export function createFlagTexture(): DataTexture {
  const { width, height } = FLAG;
  const pixels = new Uint8Array(width * height * 4);
  for (let row = 0; row < height; row++) {
    for (let column = 0; column < width; column++) {
      const isCanton = column < width / 2 && row >= height / 2;
      const color = !isCanton ? RED : isInSun(column + 0.5 - SUN.x, row + 0.5 - SUN.y) ? WHITE : BLUE;
      pixels.set(color, (row * width + column) * 4);
    }
  }
  const texture = new DataTexture(pixels, width, height);
  texture.colorSpace = SRGBColorSpace;
  texture.magFilter = LinearFilter;
  texture.minFilter = LinearMipmapLinearFilter;
  texture.generateMipmaps = true;
  texture.needsUpdate = true;
  return texture;
}

/** Whether a point is in the sun's disc or one of its rays, which a blue ring separates. One ray points straight up. */
function isInSun(x: number, y: number): boolean {
  const radius = Math.hypot(x, y);
  if (radius <= SUN.disc) return true;
  const halfRay = Math.PI / SUN.rays;
  const angleFromRay = Math.abs(((Math.atan2(x, y) + 2 * Math.PI + halfRay) % (2 * halfRay)) - halfRay);
  const rayRadius = (SUN.tip * Math.sin(halfRay)) / (Math.sin(halfRay - angleFromRay) + 2 * Math.sin(angleFromRay));
  return radius >= SUN.ring && radius <= rayRadius;
}
