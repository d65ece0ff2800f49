/*
 * Builds the connector's barrel roof as a curved surface described by a position x along the
 * connector and an angle around the arch. The tower footprints are planned first, because both the
 * vault and its ribs must leave those areas open. Ribs, glazing bars, tower edges and end-window
 * bars then go into one shared beam batch, which is finished last. The end walls stand at fixed
 * positions and do not follow the length of the roof.
 */
import type { BufferGeometry, Group, Material, Object3D } from 'three';
import { evenlySpaced, segmentsOf } from '../../../core/plan';
import type { FaceOutline, Point } from '../../../scene/blocks/geometry/merged-shapes';
import { hideBeyond } from '../../../scene/contracts/drawing';
import { type BeamBatch, createBeamBatch } from '../kit/instances';
import { addSolid } from '../kit/meshes';
import {
  addBeamsAlong,
  buildSmoothSurface,
  evenlySpacedWithMaxGap,
  faceAtX,
  halfEllipse,
  type Quad,
  semicircleHeight,
} from '../kit/profiles';
import type { KaohsiungMaterials } from '../materials';
import { VISUAL_ESTIMATE } from '../scene-data';
import { addConnectorTower, CONNECTOR_TOWER } from './connector-towers';
import { addFrameGroup, type FrameRectangle } from './detail-frame';
import { connectorGlass } from './materials';
import type { ConcourseDetail, ConnectorDimensions, DetailFrame } from './records';

const ARCH_PIECES = 32;
/**
 * Angles closer than this count as one, which keeps slivers out of the roof surface.
 */
const MIN_ANGLE_STEP = 1e-8;
const TOLERANCE_M = 1e-6;
const TOWER_FROM_END_M = 15; // only for data without wings; otherwise a tower stands where each wing begins
const RIB_FROM_ROOF_M = 0.08;
const FRAMES_VISIBLE_WITHIN_M = 2000;
/**
 * The 16 bays divide the 32 arch pieces evenly, so each bar follows a fold of the glass vault,
 * 11.25° from the next.
 */
const GLASS_END = { lengthM: 4, bays: 16, barFromRoofM: 0.1, barShare: 0.65 };
/** The ends of the mapped connector. The barrel roof may be shorter. */
const END_WALLS = [
  { side: 'west', x: 0, sign: -1 },
  { side: 'east', x: 298.77, sign: 1 },
] as const;
/**
 * Layers from the wall outwards. Each needs its own distance, since surfaces in the same plane
 * would flicker.
 */
const FROM_END_WALL_M = { border: 0.08, window: 0.12, arch: 0.16, bars: 0.18 };
const END_FRAME = { archShare: 1.5, transomHeights: [8, 10, 12, 14, 16, 18] };

/**
 * Builds the connector between the hall and the concourse wings: a barrel roof with glazed ends, and a glass tower
 * where each wing begins.
 */
export function buildConnectorBarrel(
  parent: Object3D,
  frame: DetailFrame,
  connector: ConnectorDimensions | undefined,
  materials: KaohsiungMaterials,
  concourse?: ConcourseDetail,
): Group | undefined {
  if (connector?.status !== VISUAL_ESTIMATE || connector.profile !== 'barrel-roof-arched-gabled-ends') return undefined;
  const { u_min, u_max, spring_height: springY, frame_width } = connector;
  const group = addFrameGroup(parent, 'connector-barrel-detail', frame, {
    nodeTowerRevision: { basis: 'photo-estimate', estimated: true, baseBottom: springY, ...CONNECTOR_TOWER },
  });
  const frames = createBeamBatch(group, materials.building);
  const glass = connectorGlass(materials);
  const towers = planConnectorTowerFootprints(connector, concourse);
  const barrel = createBarrel(connector, towers);
  // Each glazed end takes 4 m of the roof, so a roof from 0 to 100 is solid from 4 to 96. The
  // connector must be longer than 8 m.
  const [roofFrom, roofTo] = [u_min + GLASS_END.lengthM, u_max - GLASS_END.lengthM];
  addSolid(group, 'connector-curved-roof', barrel.buildVault(roofFrom, roofTo), materials.roof);
  for (const [side, from, to] of [
    ['west', u_min, roofFrom],
    ['east', roofTo, u_max],
  ] as const) {
    addSolid(group, `connector-curved-glass-${side}`, barrel.buildVault(from, to), glass);
    const { bays, barFromRoofM, barShare } = GLASS_END;
    for (const angle of evenlySpaced(0, Math.PI, bays)) {
      frames.beam(
        barrel.pointAt(from, angle, barFromRoofM),
        barrel.pointAt(to, angle, barFromRoofM),
        barShare * frame_width,
      );
    }
  }
  // A rib is a chain of short straight beams, one for each arc left over outside the towers.
  for (const x of evenlySpacedWithMaxGap(u_min, u_max, connector.rib_spacing)) {
    for (const [fromAngle, toAngle] of barrel.roofArcsOutsideTowers(x)) {
      frames.beam(
        barrel.pointAt(x, fromAngle, RIB_FROM_ROOF_M),
        barrel.pointAt(x, toAngle, RIB_FROM_ROOF_M),
        frame_width,
      );
    }
  }
  // Names go by position: the first footprint is west and a later one east. The wings must
  // therefore be listed from west to east.
  for (const [i, footprint] of towers.entries()) {
    addConnectorTower(group, frames, i === 0 ? 'west' : 'east', footprint, springY, glass);
  }
  for (const end of END_WALLS) addEndWall(group, frames, end, connector, materials.building, glass);
  // Must stay after the towers and end walls, which add beams to the same batch.
  hideBeyond(FRAMES_VISIBLE_WITHIN_M, frames.finish('connector-ribs-and-mullions'));
  return group;
}

function planConnectorTowerFootprints(
  { u_min, u_max, v_min, v_max }: ConnectorDimensions,
  concourse?: ConcourseDetail,
): FrameRectangle[] {
  const wingMiddles = concourse?.wings.map((wing) => (wing.u_min + wing.u_max) / 2) ?? [];
  const middlesWithoutWings = [u_min + TOWER_FROM_END_M, u_max - TOWER_FROM_END_M];
  // An empty list of wings is treated like a missing concourse.
  const towerMiddles = wingMiddles.length > 0 ? wingMiddles : middlesWithoutWings;
  const [z, half] = [(v_min + v_max) / 2, CONNECTOR_TOWER.squareSide / 2];
  // A wing from 20 to 48 has its middle at 34, so its 14 m tower spans 27 to 41.
  return towerMiddles.map((x) => ({ u_min: x - half, u_max: x + half, v_min: z - half, v_max: z + half }));
}

/** Returns the arch of the barrel roof, as points (z, height). `inset` makes it smaller on all sides. */
export function barrelSection({ v_min, v_max, spring_height, roof_rise }: ConnectorDimensions, inset = 0) {
  // The inset shortens the half-width and the rise but leaves the spring height alone. With a
  // width of 40, a rise of 10 and an inset of 0.5, the half-width is 19.5 and the rise 9.5.
  return halfEllipse((v_min + v_max) / 2, (v_max - v_min) / 2 - inset, spring_height, roof_rise - inset);
}

const isStrictlyBetween = (position: number, min: number, max: number): boolean =>
  position > min + TOLERANCE_M && position < max - TOLERANCE_M;

/** Returns the functions that build the barrel roof, which has openings where the towers stand. */
function createBarrel(connector: ConnectorDimensions, towers: readonly FrameRectangle[]) {
  const section = barrelSection(connector);
  // The angle at which the arch passes over a tower's side, where half the width times the cosine
  // equals half the square's side. A width of 28 gives acos(14 / 28), or 60°, and 120° on the
  // other side. A connector narrower than the tower would give NaN.
  const towerSideAngle = Math.acos(CONNECTOR_TOWER.squareSide / (connector.v_max - connector.v_min));
  // Adding the tower angles to the regular ones makes a piece of the arch end exactly at the
  // tower's side. If such an angle already lies on the regular grid, as 45° does, the filter drops
  // the near-duplicate.
  const angles = [...evenlySpaced(0, Math.PI, ARCH_PIECES), towerSideAngle, Math.PI - towerSideAngle]
    .sort((a, b) => a - b)
    .filter((angle, i, all) => i === 0 || angle - all[i - 1] >= MIN_ANGLE_STEP);

  function pointAt(x: number, angle: number, outward = 0): Point {
    const [z, height] = section.pointAt(angle, outward);
    return [x, height, z];
  }

  // Compares in plan, without regard to height. Points on a tower's edge count as outside, so a
  // rib exactly at its side is kept whole.
  const isInsideTower = (x: number, z: number): boolean =>
    towers.some(
      ({ u_min: minX, u_max: maxX, v_min: minZ, v_max: maxZ }) =>
        isStrictlyBetween(x, minX, maxX) && isStrictlyBetween(z, minZ, maxZ),
    );

  /** Returns the parts of the roof's arch at `x` that lie outside the towers, as pairs of angles. */
  function roofArcsOutsideTowers(x: number): (readonly [from: number, to: number])[] {
    return segmentsOf(angles).filter(([from, to]) => {
      // One point in the middle can decide for the whole piece, because no piece crosses a tower's
      // side.
      const [z] = section.pointAt((from + to) / 2);
      return !isInsideTower(x, z);
    });
  }

  function buildVault(fromX: number, toX: number): BufferGeometry {
    // The strict comparison leaves out sides that coincide with an end of the vault, which would
    // otherwise produce a strip of zero length.
    const towerSides = towers.flatMap(({ u_min, u_max }) => [u_min, u_max]).filter((x) => x > fromX && x < toX);
    const cuts = [fromX, ...towerSides.sort((a, b) => a - b), toX];
    // Each strip lies wholly beside or within a tower's length, so its middle decides which arcs
    // it has. A vault from 4 to 96 with a tower from 27 to 41 becomes three strips, and the second
    // lacks the quads over the tower.
    const quads = segmentsOf(cuts).flatMap(([west, east]) =>
      roofArcsOutsideTowers((west + east) / 2).map(
        ([from, to]): Quad => [pointAt(west, from), pointAt(west, to), pointAt(east, to), pointAt(east, from)],
      ),
    );
    return buildSmoothSurface(quads);
  }
  return { pointAt, roofArcsOutsideTowers, buildVault };
}

function addEndWall(
  group: Object3D,
  frames: BeamBatch,
  { side, x: wallX, sign }: (typeof END_WALLS)[number],
  connector: ConnectorDimensions,
  wall: Material,
  glass: Material,
): void {
  const { v_min, v_max, window_bottom, end_inset, frame_width } = connector;
  // Goes up at `v_min`, over the arch and down at `v_max`. The arch's points must run in that same
  // direction, or the outline would cross itself.
  const windowOutline = (inset: number): FaceOutline => [
    [v_min + inset, window_bottom + inset],
    ...barrelSection(connector, inset).outline(ARCH_PIECES),
    [v_max - inset, window_bottom + inset],
  ];
  // The border is a full face without a hole. The pane lies 0.04 m in front of it and is smaller
  // by `end_inset`, which leaves a rim of the border uncovered.
  const border = faceAtX(windowOutline(0), wallX + sign * FROM_END_WALL_M.border, sign);
  addSolid(group, `connector-arch-border-${side}`, border, wall).receiveShadow = false;
  const pane = faceAtX(windowOutline(end_inset), wallX + sign * FROM_END_WALL_M.window, sign);
  addSolid(group, `connector-arched-window-${side}`, pane, glass).receiveShadow = false;
  const arch = barrelSection(connector)
    .outline(ARCH_PIECES)
    .map(([z, y]): Point => [wallX + sign * FROM_END_WALL_M.arch, y, z]);
  addBeamsAlong(frames, arch, END_FRAME.archShare * frame_width);
  addEndWindowBars(frames, wallX + sign * FROM_END_WALL_M.bars, connector);
}

/** Adds the bars of an arched end window in the plane at `x`. They end at the arch. */
function addEndWindowBars(frames: BeamBatch, x: number, connector: ConnectorDimensions): void {
  const { v_min: minZ, v_max: maxZ, spring_height: springY, roof_rise } = connector;
  const { window_bottom, end_inset, frame_width } = connector;
  const [middleZ, wallHalfWidth] = [(minZ + maxZ) / 2, (maxZ - minZ) / 2];
  const [paneHalfWidth, paneRise] = [wallHalfWidth - end_inset, roof_rise - end_inset];
  // The top of the window is half an ellipse, a stretched semicircle.
  const halfWidthAt = (y: number) => paneHalfWidth * semicircleHeight(Math.max(0, y - springY) / paneRise);
  const topAt = (offset: number) => springY + paneRise * semicircleHeight(offset / paneHalfWidth);
  // Below the spring height the bar has the pane's full width. With a spring height of 10, a pane
  // rise of 8 and a pane half-width of 20, the bar at 14 reaches 17.3 m to each side, while the
  // one at 18 has no length and is skipped.
  for (const y of END_FRAME.transomHeights) {
    const halfLength = halfWidthAt(y);
    if (halfLength > 0) frames.beam([x, y, middleZ - halfLength], [x, y, middleZ + halfLength], frame_width);
  }
  // The outer uprights stand halfway between the middle and the wall's edge, so `end_inset` must
  // stay below half of the wall's half-width for them to fall within the pane.
  for (const offset of [-wallHalfWidth / 2, 0, wallHalfWidth / 2]) {
    frames.beam([x, window_bottom + end_inset, middleZ + offset], [x, topAt(offset), middleZ + offset], frame_width);
  }
}
