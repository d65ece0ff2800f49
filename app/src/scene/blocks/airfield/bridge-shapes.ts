import { BoxGeometry, type BufferGeometry, Color, CylinderGeometry, Float32BufferAttribute } from 'three';
import { mergeAndDispose } from '../geometry/join-geometries';

// Coordinates are relative to the cabin: y up from its floor, the open front towards −z, the tunnel behind. Sizes are
// estimated from photographs.

export const BRIDGE_COLORS = {
  floor: 0x505a61,
  steel: 0x515a61,
  mat: 0x222c34,
  canopy: 0x343f46,
  wall: 0xc7cbd0,
  roof: 0xd2d7db,
  glass: 0x3f6673,
  tyre: 0x282c2d,
};

/**
 * Floor plan of the round cabin: a circle around (0, z). Its wall is open towards the aircraft.
 */
export const ROUND_CABIN = { radius: 2.25, z: 0.35 };
const ROUND_WALL = { panels: 28, halfOpeningAngle: 0.82, overlap: 0.025, height: 2.7, thickness: 0.17 };
const CABIN = { width: 3.8, depth: 3.2, floorY: 0.11, roofY: 2.79, wallHeight: 2.9, thickness: 0.22 };
/**
 * The folded canopy between the cabin and the aircraft. It reaches slightly into the aircraft's curved hull. On a round
 * cabin it has additional folds, which close the gap between the canopy and the wall.
 */
const CANOPY = { folds: 8, foldsToRoundWall: 4, firstZ: -1.6, pitch: 0.11, thickness: 0.075 };

export type CabinShape = 'round' | 'rectangular';
type Size = readonly [width: number, height: number, depth: number];
type Position = readonly [x: number, y: number, z: number];

export function buildBridgeCabinGeometry({ shape = 'rectangular' }: { shape?: CabinShape } = {}): BufferGeometry {
  const isRound = shape === 'round';
  const cabin = isRound ? createRoundCabin() : createRectangularCabin();
  const floorMat = paintedBox([3.2, 0.08, 2.8], [0, 0.27, 0], BRIDGE_COLORS.mat);
  return mergeAndDispose([...cabin, floorMat, ...createCanopy(isRound ? CANOPY.foldsToRoundWall : 0)]);
}

/** Builds a tunnel 1 m long along z, centred at the origin. The caller scales it to the length that is needed. */
export function buildBridgeTunnelGeometry(): BufferGeometry {
  return mergeAndDispose([
    paintedBox([3.4, 0.2, 1], [0, -1.35, 0], BRIDGE_COLORS.steel),
    paintedBox([3.4, 0.18, 1], [0, 1.35, 0], BRIDGE_COLORS.wall),
    ...[-1.57, 1.57].flatMap((x) => [
      paintedBox([0.16, 1.15, 1], [x, -0.68, 0], BRIDGE_COLORS.wall),
      paintedBox([0.13, 1.35, 1], [x, 0.58, 0], BRIDGE_COLORS.glass),
    ]),
  ]);
}

/** Builds a column 1 m high. The caller scales it to the height that is needed. */
export function buildDriveColumnGeometry(): BufferGeometry {
  return mergeAndDispose([
    paintedBox([0.65, 1, 1], [0, 0.5, 0], BRIDGE_COLORS.steel),
    paintedBox([3.6, 0.2, 1.4], [0, 0.05, 0], BRIDGE_COLORS.steel),
  ]);
}

export function buildBogieGeometry(beamColor = BRIDGE_COLORS.steel): BufferGeometry {
  const wheels = [-1.82, 1.82].flatMap((x) =>
    [-0.38, 0.38].map((z) => {
      const wheel = new CylinderGeometry(0.32, 0.32, 0.24, 12).rotateZ(Math.PI / 2).translate(x, 0.32, z);
      return replaceUvWithColor(wheel, BRIDGE_COLORS.tyre);
    }),
  );
  return mergeAndDispose([paintedBox([3.8, 0.24, 1.3], [0, 0.62, 0], beamColor), ...wheels]);
}

function createRectangularCabin(): BufferGeometry[] {
  const { width, depth, thickness, floorY, roofY, wallHeight } = CABIN;
  const createWall = (side: -1 | 1) =>
    paintedBox(
      [thickness, wallHeight, depth],
      [(side * (width - thickness)) / 2, wallHeight / 2, 0],
      BRIDGE_COLORS.wall,
    );
  return [
    paintedBox([width, thickness, depth], [0, floorY, 0], BRIDGE_COLORS.floor),
    paintedBox([width, thickness, depth], [0, roofY, 0], BRIDGE_COLORS.roof),
    createWall(-1),
    createWall(1),
  ];
}

function createRoundCabin(): BufferGeometry[] {
  const { radius, z } = ROUND_CABIN;
  const { panels, halfOpeningAngle, overlap, height, thickness } = ROUND_WALL;
  const firstAngle = halfOpeningAngle - Math.PI; // angle 0 is opposite the opening
  const panelAngle = (2 * (Math.PI - halfOpeningAngle)) / panels;
  const walls = Array.from({ length: panels }, (_, k) => {
    const angle = firstAngle + (k + 0.5) * panelAngle;
    const panel = new BoxGeometry(panelAngle * radius + overlap, height, thickness)
      .rotateY(angle)
      .translate(radius * Math.sin(angle), 1.45, radius * Math.cos(angle) + z);
    return replaceUvWithColor(panel, BRIDGE_COLORS.wall);
  });
  const createDisc = (y: number, color: number) =>
    replaceUvWithColor(new CylinderGeometry(radius, radius, CABIN.thickness, 32).translate(0, y, z), color);
  return [...walls, createDisc(CABIN.floorY, BRIDGE_COLORS.floor), createDisc(CABIN.roofY, BRIDGE_COLORS.roof)];
}

/** Creates the canopy. `additionalFolds` extend it towards the cabin. */
function createCanopy(additionalFolds: number): BufferGeometry[] {
  const { folds, firstZ, pitch, thickness } = CANOPY;
  return Array.from({ length: additionalFolds + folds }, (_, k) => {
    const z = firstZ - pitch * (k - additionalFolds);
    const left = paintedBox([0.23, 2.8, thickness], [-1.58, 1.45, z], BRIDGE_COLORS.canopy);
    const right = paintedBox([0.23, 2.8, thickness], [1.58, 1.45, z], BRIDGE_COLORS.canopy);
    const top = paintedBox([3.4, 0.2, thickness], [0, 2.74, z], BRIDGE_COLORS.canopy);
    const bottom = paintedBox([3.4, 0.18, thickness], [0, 0.25, z], BRIDGE_COLORS.canopy);
    return [left, right, top, bottom];
  }).flat();
}

export const paintedBox = (size: Size, position: Position, color: number): BufferGeometry =>
  replaceUvWithColor(new BoxGeometry(...size).translate(...position), color);

export function replaceUvWithColor(geometry: BufferGeometry, color: number): BufferGeometry {
  const rgb = new Color(color).toArray();
  const count = geometry.getAttribute('position').count;
  const colors = new Float32Array(count * 3);
  for (let i = 0; i < count; i++) colors.set(rgb, i * 3);
  geometry.setAttribute('color', new Float32BufferAttribute(colors, 3));
  return geometry.deleteAttribute('uv');
}
