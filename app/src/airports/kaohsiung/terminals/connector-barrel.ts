import type { BufferGeometry, Group, Material, Object3D } from 'three';
import { evenlySpaced, segmentsOf } from '../../../core/plan';
import type { FaceOutline, Point } from '../../../scene/blocks/geometry/merged-shapes';
import { hideBeyond } from '../../../scene/contracts/drawing';
import { type BeamBatch, createBeamBatch } from '../kit/instances';
import { addSolid } from '../kit/meshes';
import {
  addBeamsAlong,
  evenlySpacedAtMost,
  faceAtX,
  halfEllipse,
  type Quad,
  semicircleHeight,
  smoothGeometry,
} from '../kit/profiles';
import type { KaohsiungMaterials } from '../materials';
import { VISUAL_ESTIMATE } from '../scene-data';
import { addConnectorTower, CONNECTOR_TOWER } from './connector-towers';
import { addFrameGroup, type FrameRectangle } from './detail-frame';
import { connectorGlass } from './materials';
import type { ConcourseDetail, ConnectorDimensions, DetailFrame } from './records';

const ARCH_PIECES = 32;
const MIN_ANGLE_STEP = 1e-8;
const TOLERANCE_M = 1e-6;
const TOWER_FROM_END_M = 15; // only for data without piers; otherwise each tower stands behind a pier
const RIB_OUT_M = 0.08;
const FRAMES_VISIBLE_WITHIN_M = 2000;
const GLASS_END = { lengthM: 4, bays: 16, barOutM: 0.1, barShare: 0.65 };
/** The ends of the mapped connector. The barrel roof may be shorter. */
const END_WALLS = [
  { side: 'west', u: 0, sign: -1 },
  { side: 'east', u: 298.77, sign: 1 },
] as const;
const END_OUT_M = { border: 0.08, window: 0.12, arch: 0.16, bars: 0.18 };
const END_FRAME = { archShare: 1.5, transomHeights: [8, 10, 12, 14, 16, 18] };

/** Builds the connector between hall and piers: a barrel roof with glazed ends, and a glass tower behind each pier. */
export function buildConnectorBarrel(
  parent: Object3D,
  frame: DetailFrame,
  revision: ConnectorDimensions | undefined,
  materials: KaohsiungMaterials,
  concourse?: ConcourseDetail,
): Group | undefined {
  if (revision?.status !== VISUAL_ESTIMATE || revision.profile !== 'barrel-roof-arched-gabled-ends') return undefined;
  const { u_min, u_max, spring_height: springY, frame_width } = revision;
  const group = addFrameGroup(parent, 'connector-barrel-detail', frame, {
    nodeTowerRevision: { basis: 'photo-estimate', estimated: true, baseBottom: springY, ...CONNECTOR_TOWER },
  });
  const frames = createBeamBatch(group, materials.building);
  const glass = connectorGlass(materials);
  const towers = planTowerFootprints(revision, concourse);
  const barrel = createBarrel(revision, towers);
  const [roofFrom, roofTo] = [u_min + GLASS_END.lengthM, u_max - GLASS_END.lengthM];
  addSolid(group, 'connector-curved-roof', barrel.buildVault(roofFrom, roofTo), materials.roof);
  for (const [side, from, to] of [
    ['west', u_min, roofFrom],
    ['east', roofTo, u_max],
  ] as const) {
    addSolid(group, `connector-curved-glass-${side}`, barrel.buildVault(from, to), glass);
    const { bays, barOutM, barShare } = GLASS_END;
    for (const angle of evenlySpaced(0, Math.PI, bays)) {
      frames.beam(barrel.pointAt(from, angle, barOutM), barrel.pointAt(to, angle, barOutM), barShare * frame_width);
    }
  }
  for (const u of evenlySpacedAtMost(u_min, u_max, revision.rib_spacing)) {
    for (const [fromAngle, toAngle] of barrel.arcsOutsideTowers(u)) {
      frames.beam(barrel.pointAt(u, fromAngle, RIB_OUT_M), barrel.pointAt(u, toAngle, RIB_OUT_M), frame_width);
    }
  }
  for (const [i, footprint] of towers.entries()) {
    addConnectorTower(group, frames, i === 0 ? 'west' : 'east', footprint, springY, glass);
  }
  for (const end of END_WALLS) addEndWall(group, frames, end, revision, materials.building, glass);
  hideBeyond(FRAMES_VISIBLE_WITHIN_M, frames.finish('connector-ribs-and-mullions'));
  return group;
}

function planTowerFootprints(
  { u_min, u_max, v_min, v_max }: ConnectorDimensions,
  concourse?: ConcourseDetail,
): FrameRectangle[] {
  const wingMiddles = concourse?.wings.map((wing) => (wing.u_min + wing.u_max) / 2) ?? [];
  const middlesWithoutWings = [u_min + TOWER_FROM_END_M, u_max - TOWER_FROM_END_M];
  const towerMiddles = wingMiddles.length > 0 ? wingMiddles : middlesWithoutWings;
  const [v, half] = [(v_min + v_max) / 2, CONNECTOR_TOWER.squareSide / 2];
  return towerMiddles.map((u) => ({ u_min: u - half, u_max: u + half, v_min: v - half, v_max: v + half }));
}

/** Returns the arch of the barrel roof in (v, height). `inset` makes it smaller on all sides. */
export function barrelSection({ v_min, v_max, spring_height, roof_rise }: ConnectorDimensions, inset = 0) {
  return halfEllipse((v_min + v_max) / 2, (v_max - v_min) / 2 - inset, spring_height, roof_rise - inset);
}

const isStrictlyBetween = (position: number, min: number, max: number): boolean =>
  position > min + TOLERANCE_M && position < max - TOLERANCE_M;

/** Returns the functions that build the barrel roof, which has openings where the towers stand. */
function createBarrel(revision: ConnectorDimensions, towers: readonly FrameRectangle[]) {
  const section = barrelSection(revision);
  const towerSideAngle = Math.acos(CONNECTOR_TOWER.squareSide / (revision.v_max - revision.v_min));
  const angles = [...evenlySpaced(0, Math.PI, ARCH_PIECES), towerSideAngle, Math.PI - towerSideAngle]
    .sort((a, b) => a - b)
    .filter((angle, i, all) => i === 0 || angle - all[i - 1] >= MIN_ANGLE_STEP);

  function pointAt(u: number, angle: number, outward = 0): Point {
    const [v, height] = section.pointAt(angle, outward);
    return [u, height, v];
  }

  const isInsideTower = (u: number, v: number): boolean =>
    towers.some(
      ({ u_min, u_max, v_min, v_max }) => isStrictlyBetween(u, u_min, u_max) && isStrictlyBetween(v, v_min, v_max),
    );

  /** Returns the parts of the arch at `u` that lie outside the towers, as pairs of angles. */
  function arcsOutsideTowers(u: number): (readonly [from: number, to: number])[] {
    return segmentsOf(angles).filter(([from, to]) => {
      const [v] = section.pointAt((from + to) / 2);
      return !isInsideTower(u, v);
    });
  }

  function buildVault(fromU: number, toU: number): BufferGeometry {
    const towerSides = towers.flatMap(({ u_min, u_max }) => [u_min, u_max]).filter((u) => u > fromU && u < toU);
    const cuts = [fromU, ...towerSides.sort((a, b) => a - b), toU];
    const quads = segmentsOf(cuts).flatMap(([west, east]) =>
      arcsOutsideTowers((west + east) / 2).map(
        ([from, to]): Quad => [pointAt(west, from), pointAt(west, to), pointAt(east, to), pointAt(east, from)],
      ),
    );
    return smoothGeometry(quads);
  }
  return { pointAt, arcsOutsideTowers, buildVault };
}

function addEndWall(
  group: Object3D,
  frames: BeamBatch,
  { side, u: end, sign }: (typeof END_WALLS)[number],
  revision: ConnectorDimensions,
  wall: Material,
  glass: Material,
): void {
  const { v_min, v_max, window_bottom, end_inset, frame_width } = revision;
  const outline = (inset: number): FaceOutline => [
    [v_min + inset, window_bottom + inset],
    ...barrelSection(revision, inset).outline(ARCH_PIECES),
    [v_max - inset, window_bottom + inset],
  ];
  const border = faceAtX(outline(0), end + sign * END_OUT_M.border, sign);
  addSolid(group, `connector-arch-border-${side}`, border, wall).receiveShadow = false;
  const pane = faceAtX(outline(end_inset), end + sign * END_OUT_M.window, sign);
  addSolid(group, `connector-arched-window-${side}`, pane, glass).receiveShadow = false;
  const arch = barrelSection(revision)
    .outline(ARCH_PIECES)
    .map(([v, y]): Point => [end + sign * END_OUT_M.arch, y, v]);
  addBeamsAlong(frames, arch, END_FRAME.archShare * frame_width);
  addEndWindowBars(frames, end + sign * END_OUT_M.bars, revision);
}

/** Adds the bars of an arched end window in the plane at `u`. They end at the arch. */
function addEndWindowBars(frames: BeamBatch, u: number, revision: ConnectorDimensions): void {
  const { v_min, v_max, spring_height: springY, roof_rise, window_bottom, end_inset, frame_width } = revision;
  const [middle, wallHalfWidth] = [(v_min + v_max) / 2, (v_max - v_min) / 2];
  const [paneHalfWidth, paneRise] = [wallHalfWidth - end_inset, roof_rise - end_inset];
  const halfWidthAt = (y: number) => paneHalfWidth * semicircleHeight(Math.max(0, y - springY) / paneRise);
  const topAt = (offset: number) => springY + paneRise * semicircleHeight(offset / paneHalfWidth);
  for (const y of END_FRAME.transomHeights) {
    const halfLength = halfWidthAt(y);
    if (halfLength > 0) frames.beam([u, y, middle - halfLength], [u, y, middle + halfLength], frame_width);
  }
  for (const offset of [-wallHalfWidth / 2, 0, wallHalfWidth / 2]) {
    frames.beam([u, window_bottom + end_inset, middle + offset], [u, topAt(offset), middle + offset], frame_width);
  }
}
