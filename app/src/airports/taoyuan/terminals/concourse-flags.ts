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

/** Position of a flag in Terminal 1's coordinates: x, and the side of the terminal's axis. */
type FlagPosition = { x: number; side: 1 | -1 };
const FLAG_POSITIONS: Partial<Record<string, FlagPosition>> = {
  A: { x: 92, side: -1 },
  B: { x: 6, side: 1 },
};
const WALL = { longerThan: 19, beyondZ: 185 };
const PANEL = { width: 14.4, height: 9.6, y: 9.4, distanceFromWall: 0.8 };

/** Adds the national flag to the airside wall of Terminal 1's concourses. */
export function addConcourseFlagPanel(
  group: Object3D,
  { id }: Pick<SceneFeature, 'id'>,
  edges: readonly ConcourseEdge[],
): void {
  const position = FLAG_POSITIONS[id];
  const wall = position && edges.find((edge) => isFlagWall(edge, position));
  if (!wall) return;
  const [wallStartInT1X] = sceneToTerminal('T1', ...wall.from);
  const [wallEndInT1X] = sceneToTerminal('T1', ...wall.to);
  const distanceAlongWall = (wall.length * (position.x - wallStartInT1X)) / (wallEndInT1X - wallStartInT1X);
  const [x, z] = wall.toWorld(distanceAlongWall);
  const outwardSign = position.side * Math.sign(wall.ux);
  const [outwardX, outwardZ] = [-wall.uz * outwardSign, wall.ux * outwardSign];
  const panel = new Mesh(new PlaneGeometry(PANEL.width, PANEL.height), createFlagMaterial());
  panel.name = `${id} 廊廳空側國旗板`;
  panel.userData.featureId = id;
  panel.position.set(x + outwardX * PANEL.distanceFromWall, PANEL.y, z + outwardZ * PANEL.distanceFromWall);
  panel.rotation.y = Math.atan2(outwardX, outwardZ);
  group.add(panel);
}

/** Whether the edge is a long wall on the outer side of the concourse, with the flag's x between its ends. */
function isFlagWall({ from, to, length }: ConcourseEdge, { x, side }: FlagPosition): boolean {
  const [startX, startZ] = sceneToTerminal('T1', ...from);
  const [endX, endZ] = sceneToTerminal('T1', ...to);
  const passesX = Math.min(startX, endX) <= x && Math.max(startX, endX) >= x;
  const isOnOuterSide = side * startZ > WALL.beyondZ && side * endZ > WALL.beyondZ;
  return length > WALL.longerThan && passesX && isOnOuterSide;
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
const SUN_EMBLEM = { x: 48, y: 96, discRadius: 12, rayStartRadius: 13.6, rayTipRadius: 24, rayCount: 12 };
const TIP_TO_NOTCH_RATIO = 2; // the tip of a ray is twice as far from the sun's centre as the notch between two rays

/** Draws the flag. The rows of the texture run from the bottom to the top. */
export function createFlagTexture(): DataTexture {
  const { width, height } = FLAG;
  const pixels = new Uint8Array(width * height * 4);
  for (let row = 0; row < height; row++) {
    for (let column = 0; column < width; column++) {
      pixels.set(flagColorAt(column + 0.5, row + 0.5), (row * width + column) * 4);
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

function flagColorAt(x: number, y: number): number[] {
  const isInCanton = x < FLAG.width / 2 && y > FLAG.height / 2;
  if (!isInCanton) return RED;
  return isInSunEmblem(x - SUN_EMBLEM.x, y - SUN_EMBLEM.y) ? WHITE : BLUE;
}

/**
 * Whether a point is in the white part of the flag's sun emblem: in its disc or in one of its rays. Between them lies a
 * blue ring. One ray points straight up.
 */
function isInSunEmblem(x: number, y: number): boolean {
  const radius = Math.hypot(x, y);
  if (radius <= SUN_EMBLEM.discRadius) return true;
  const clockwiseAngle = Math.atan2(x, y) + 2 * Math.PI; // from the ray that points up
  return radius >= SUN_EMBLEM.rayStartRadius && radius <= rayRadiusAt(clockwiseAngle);
}

/** Returns how far the rays reach from the sun's centre at an angle. */
function rayRadiusAt(angle: number): number {
  const halfRayAngle = Math.PI / SUN_EMBLEM.rayCount;
  const angleFromTip = Math.abs(((angle + halfRayAngle) % (2 * halfRayAngle)) - halfRayAngle);
  // The edge of a ray runs straight from its tip to the notch between two rays.
  return (
    (SUN_EMBLEM.rayTipRadius * Math.sin(halfRayAngle)) /
    (Math.sin(halfRayAngle - angleFromTip) + TIP_TO_NOTCH_RATIO * Math.sin(angleFromTip))
  );
}
