// All shapes are in the portal's frame, with z pointing into the tunnel.
import { DoubleSide, ExtrudeGeometry, type Material, type Object3D, Shape, ShapeGeometry, Vector2 } from 'three';
import { createMergedShapes } from '../../scene/blocks/geometry/merged-shapes';
import { unlit } from '../kit/network/materials';
import { namedBox, namedGroup, namedMesh } from '../kit/network/track-parts';
import type { TunnelPortal } from './rail-data';

/** Heights at which the concrete and its openings begin. */
const BOTTOM_Y = { concrete: -0.65, opening: -0.6 };
/**
 * The lining and the floor both run this far into the tunnel, and the dark end wall is placed
 * relative to it; change the length here and they stay together.
 */
const LINED_M = 22;
const ARCH = { thicknessM: 0.55, depthM: 3 };
/**
 * 14 steps give 15 points, about 12.9 degrees apart.
 */
const VAULT_STEPS = 14;
/**
 * Both tunnel openings must fit within this outline, because they are cut from it as holes. A
 * wider pair of tracks or a taller tunnel needs larger values.
 */
const HEADWALL = { halfWidth: 6, top: 6, depth: 8, beforeTrenchEndM: 0.2 };
/** Spacing of the terrain's grid. The open trench before the tunnels ends at one of its lines. */
const TERRAIN_CELL_M = 4;

/**
 * Returns the outline of a tunnel: up the right wall, over the vault and down the left wall. `extraRadius` is added to
 * its radius.
 */
function archProfile({ width, height }: TunnelPortal, extraRadius: number, bottomY: number, x = 0): Vector2[] {
  // The vault's centre height leaves out `extraRadius`, so outlines of different radius stay
  // concentric. For a width of 5 and a height of 6 the centre lies at 3.5 and the crown at 6; with
  // 0.55 added, the radius is 3.05 and the crown 6.55.
  const radius = width / 2 + extraRadius;
  const vaultBaseY = height - width / 2;
  // The angle runs from 0 to pi, so the first point tops the right wall and the last tops the left
  // wall. With the two feet this makes 17 points in order.
  const vault = Array.from({ length: VAULT_STEPS + 1 }, (_, i) => {
    const angle = (Math.PI * i) / VAULT_STEPS;
    return new Vector2(x + radius * Math.cos(angle), vaultBaseY + radius * Math.sin(angle));
  });
  return [new Vector2(x + radius, bottomY), ...vault, new Vector2(x - radius, bottomY)];
}

/**
 * Openings start at -0.6 and the concrete at -0.65, which leaves a thin strip beneath each hole
 * and keeps it inside the outline. Bevels are on by default in three.js and would enlarge the wall
 * beyond its outline.
 */
function buildWallWithOpenings(outline: Vector2[], openings: Vector2[][], depth: number): ExtrudeGeometry {
  const wall = new Shape(outline);
  wall.holes.push(...openings.map((opening) => new Shape(opening)));
  return new ExtrudeGeometry(wall, { depth, bevelEnabled: false });
}

function buildPortal(portal: TunnelPortal, concrete: Material): Object3D {
  const { track, position, outward, width } = portal;
  const group = namedGroup(`Fuzhou rail tunnel north portal · ${track}`, { tunnelPortal: portal });
  group.position.fromArray(position);
  // Turns the group's z axis against `outward`. For an outward direction of [1, 0] the angle is
  // -90 degrees, which sends local z to -x, into the tunnel.
  group.rotation.y = Math.atan2(-outward[0], -outward[1]);
  // Both sides are drawn, so the surfaces show from inside the tunnel whichever way their
  // triangles wind.
  const createInteriorPaint = (color: number) => Object.assign(unlit(color), { side: DoubleSide });
  const lining = createInteriorPaint(0x24292b);
  const darkness = createInteriorPaint(0x07090a);
  addLining(group, portal, lining);
  const opening = archProfile(portal, 0, BOTTOM_Y.opening);
  const arch = buildWallWithOpenings(archProfile(portal, ARCH.thicknessM, BOTTOM_Y.concrete), [opening], ARCH.depthM);
  // Closes the view at z = 21, one metre before the lining and the floor end, so their far edges
  // stay hidden behind it.
  const darkEndWall = new ShapeGeometry(new Shape(opening)).translate(0, 0, LINED_M - 1);
  return group.add(
    namedMesh('Portal concrete arch', arch, concrete),
    namedBox('Tunnel floor', [width - 0.06, 0.05, LINED_M], [0, -0.58, LINED_M / 2], lining),
    namedMesh('Tunnel depth shade', darkEndWall, darkness),
  );
}

/** Covers the walls and the vault of a tunnel, just inside its concrete arch. */
function addLining(group: Object3D, portal: TunnelPortal, material: Material): void {
  const shapes = createMergedShapes(group);
  // A radius 3 cm smaller keeps the lining off the concrete's inner face; surfaces in the same
  // place would flicker. The floor is narrowed by the same 3 cm on each side.
  const profile = archProfile(portal, -0.03, BOTTOM_Y.opening);
  const startZ = 0.05;
  const endZ = LINED_M;
  // Each pair of neighbouring points becomes one strip along the tunnel, 16 in all. The last point
  // is not joined to the first, because the floor box covers the bottom.
  for (let i = 1; i < profile.length; i++) {
    const from = profile[i - 1];
    const to = profile[i];
    shapes.quad([from.x, from.y, startZ], [from.x, from.y, endZ], [to.x, to.y, endZ], [to.x, to.y, startZ], material);
  }
  shapes.finish()[0].name = 'Tunnel interior lining';
}

function buildHeadwall([first, second]: readonly TunnelPortal[], concrete: Material): Object3D {
  const x = (first.position[0] + second.position[0]) / 2;
  const z = (first.position[2] + second.position[2]) / 2;
  const { halfWidth, top, depth } = HEADWALL;
  const outline = [
    new Vector2(-halfWidth, BOTTOM_Y.concrete),
    new Vector2(halfWidth, BOTTOM_Y.concrete),
    new Vector2(halfWidth, top),
    new Vector2(-halfWidth, top),
  ];
  // The openings are placed relative to the wall's middle: tracks at x = 10 and 16 give a middle
  // of 13 and offsets of -3 and 3. The wall is never rotated, so it suits tunnels that run along
  // z.
  const openings = [first, second].map((portal) => archProfile(portal, 0, BOTTOM_Y.opening, portal.position[0] - x));
  const wall = namedMesh(
    'Fuzhou twin-bore portal headwall · illustrative',
    buildWallWithOpenings(outline, openings, depth),
    concrete,
  );
  // Rounds down to a grid line, for negative values too: z = 10.5 gives 8 and z = -10.5 gives -12.
  // The wall then starts 0.2 m before that line, at 7.8 in the first case, and reaches 8 m towards
  // positive z.
  const endOfOpenTrenchZ = Math.floor(z / TERRAIN_CELL_M) * TERRAIN_CELL_M;
  wall.position.set(x, first.position[1], endOfOpenTrenchZ - HEADWALL.beforeTrenchEndM);
  return wall;
}

/**
 * The headwall joins exactly two tunnels; with any other number, each portal keeps just its own
 * arch.
 */
export const buildPortals = (portals: readonly TunnelPortal[], concrete: Material): Object3D[] => [
  ...portals.map((portal) => buildPortal(portal, concrete)),
  ...(portals.length === 2 ? [buildHeadwall(portals, concrete)] : []),
];
