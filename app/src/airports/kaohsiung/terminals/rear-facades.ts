import { type Group, type Material, type Matrix4, MeshStandardMaterial, type Object3D } from 'three';
import {
  edgesOf,
  evenlySpaced,
  type PlanLine,
  type PlanPoint,
  type Polyline,
  planLine,
  segmentsOf,
  signedArea,
} from '../../../core/plan';
import type { Point } from '../../../scene/blocks/geometry/merged-shapes';
import { hideBeyond } from '../../../scene/contracts/drawing';
import { addInstancedMesh, boxInstanceMatrix, UNIT_BOX } from '../kit/instances';
import { createPlainMaterial } from '../materials';
import type { FeaturePart, KaohsiungFeature } from '../scene-data';
import { addAlignedBox, addFrameGroup, sceneToFrame } from './detail-frame';
import { frontageEnds } from './hall-dimensions';
import type { TerminalDetail } from './records';

// Metres, estimated from an aerial photograph.
const FRAMES_VISIBLE_WITHIN_M = 2000;
const FACE = { minLength: 10, minFacing: 0.8, panesFromWall: 0.19, sideProjection: 4, bayWidth: 5 };
const CONNECTOR_BANDS = [
  { bottom: 2.4, top: 4.2 },
  { bottom: 7.5, top: 9.3 },
];
const PANE = { maxWidth: 3.5, gap: 1.1, depth: 0.16 };
// `fromPanes` is the distance in front of the window panes, and negative behind them.
const BAR = { section: 0.12, extraHeight: 0.14, fromPanes: 0.09 };
const FLOOR_LINE = { height: 0.14, depth: 0.16, fromBand: 0.12, fromPanes: 0.08 };
const FASCIA = { height: 0.5, depth: 0.16, belowRoof: 0.5, fromPanes: -0.09 };
const PILASTER = { width: 0.1, depth: 0.12, fromPanes: -0.08 };
/** Where the first annex on each side begins, in metres from the western end of the terminal. */
const ANNEXES_START_X = { west: 5, east: 238 };
const ANNEX_WALL_Z = 216;
const ANNEXES = [
  { from: 0, width: 17, depth: 8, height: 4.3 },
  { from: 26, width: 14, depth: 5, height: 5.2 },
];
/** The low annexes on the road side of the connector, in the terminal's coordinates. */
export const rearAnnexes = Object.entries(ANNEXES_START_X).flatMap(([side, startX]) =>
  ANNEXES.map(({ from, width, depth, height }, i) => ({
    name: `${side}-${i}`,
    u_min: startX + from,
    u_max: startX + from + width,
    v_min: ANNEX_WALL_Z,
    v_max: ANNEX_WALL_Z + depth,
    height,
  })),
);
const UPPER_FLOOR = { size: [12, 1.6, 7], offsetX: 20, y: 12.8, z: 208 } as const;

/**
 * A wall with windows, whose panes lie `panesFromWall` metres outside `line`. `outwardSign` is 1 if the outside is to
 * the right of `line`, and −1 if it is to the left.
 */
type Face = {
  line: PlanLine;
  outwardSign: number;
  panesFromWall: number;
  height: number;
  bands: TerminalDetail['frontage_glazing'];
};
type FacadeParts = Record<'panes' | 'frames' | 'fascias', Matrix4[]>;
type FacadeMaterials = Record<'glass' | 'frame' | 'wall', Material>;

/**
 * Adds window bands to the connector's wall towards the road and to the hall's sides, and the low annexes in front of
 * them.
 */
export function buildRearSideFacades(
  parent: Object3D,
  { terminal_detail: detail, parts = [] }: KaohsiungFeature,
): Group | undefined {
  if (!detail) return undefined;
  const group = addFrameGroup(parent, 'rear-and-side-photo-facades', detail.frame, {
    accuracy: 'Aerial photo; all heights, window rhythm, annex outlines and depths are visual estimates',
  });
  const facadeMaterials: FacadeMaterials = {
    glass: new MeshStandardMaterial({ color: 0x365b70, roughness: 0.42, metalness: 0.15 }),
    frame: createPlainMaterial(0xb8c7cc, 0.8),
    wall: createPlainMaterial(0xa5b6bb, 0.88),
  };
  const facadeParts: FacadeParts = { panes: [], frames: [], fascias: [] };
  for (const face of parts.flatMap((part) => listGlazedFaces(part, detail))) addFaceParts(facadeParts, face);
  addInstancedMesh(group, 'rear-window-bands', UNIT_BOX, facadeMaterials.glass, facadeParts.panes);
  const frames = addInstancedMesh(
    group,
    'rear-window-frames-and-floor-lines',
    UNIT_BOX,
    facadeMaterials.frame,
    facadeParts.frames,
  );
  if (frames) hideBeyond(FRAMES_VISIBLE_WITHIN_M, frames);
  addInstancedMesh(group, 'rear-roof-fascia-panels', UNIT_BOX, facadeMaterials.wall, facadeParts.fascias);
  addAnnexes(group, facadeMaterials);
  return group;
}

/** Returns those walls of a part that have windows: the connector's wall towards the road, and the hall's sides. */
function listGlazedFaces(part: FeaturePart, detail: TerminalDetail): Face[] {
  if (part.name === 'transverse-connector') return listConnectorFaces(part, detail);
  return part.name === 'central-hall' ? listHallSideFaces(part, detail) : [];
}

function listConnectorFaces({ points, height = 0 }: FeaturePart, { frame }: TerminalDetail): Face[] {
  const wallsTowardsRoad = listLongWalls(points, frame).filter(({ normal: [, z] }) => z >= FACE.minFacing);
  return wallsTowardsRoad.map(({ line, outwardSign }) => ({
    line,
    outwardSign,
    height,
    panesFromWall: FACE.panesFromWall,
    bands: CONNECTOR_BANDS,
  }));
}

/**
 * Returns the windows of the hall's side walls. Narrow projections at both ends of the hall hide these walls, so the
 * windows lie on the outer walls of the projections.
 */
function listHallSideFaces({ points, height = 0 }: FeaturePart, detail: TerminalDetail): Face[] {
  const [[frontWestX], [frontEastX]] = frontageEnds(detail);
  const sideWalls = listLongWalls(points, detail.frame).filter(({ normal: [x] }) => Math.abs(x) >= FACE.minFacing);
  return sideWalls.map(({ line, outwardSign, startX: wallX, normal: [normalX] }) => {
    const isWesternWall = normalX < 0;
    const projectionWallX = isWesternWall ? frontWestX - FACE.sideProjection : frontEastX + FACE.sideProjection;
    const distanceToProjectionWall = Math.max(0, isWesternWall ? wallX - projectionWallX : projectionWallX - wallX);
    const panesFromWall = FACE.panesFromWall + distanceToProjectionWall;
    return { line, outwardSign, height, panesFromWall, bands: detail.frontage_glazing };
  });
}

/** Returns the walls that are long enough for windows. `normal` is the direction that a wall faces. */
function listLongWalls(points: Polyline, frame: TerminalDetail['frame']) {
  const outline = points.map((point) => sceneToFrame(frame, point));
  const outwardSign = -Math.sign(signedArea(outline));
  const walls = edgesOf(outline).map(([from, to]) => {
    const line = planLine(from, to);
    const normal: PlanPoint = [-outwardSign * line.uz, outwardSign * line.ux];
    return { line, outwardSign, startX: from[0], normal };
  });
  return walls.filter(({ line }) => line.length >= FACE.minLength);
}

function addFaceParts({ panes, frames, fascias }: FacadeParts, face: Face): void {
  const { line, outwardSign, panesFromWall, height, bands } = face;
  const { length, yaw, toWorld } = line;
  function partMatrix(along: number, y: number, fromPanes: number, size: Point): Matrix4 {
    const [x, z] = toWorld(along, outwardSign * (panesFromWall + fromPanes));
    return boxInstanceMatrix(x, y, z, ...size, yaw);
  }
  const bays = Math.floor(length / FACE.bayWidth);
  const bayEdges = evenlySpaced(0, length, bays);
  const paneWidth = Math.min(PANE.maxWidth, length / bays - PANE.gap);
  for (const { bottom, top } of bands) {
    const [paneHeight, y] = [top - bottom, (top + bottom) / 2];
    for (const [from, to] of segmentsOf(bayEdges)) {
      const middle = (from + to) / 2;
      panes.push(partMatrix(middle, y, 0, [paneWidth, paneHeight, PANE.depth]));
      for (const along of [middle - paneWidth / 2, middle, middle + paneWidth / 2]) {
        frames.push(partMatrix(along, y, BAR.fromPanes, [BAR.section, paneHeight + BAR.extraHeight, BAR.section]));
      }
    }
    for (const level of [bottom - FLOOR_LINE.fromBand, top + FLOOR_LINE.fromBand]) {
      frames.push(partMatrix(length / 2, level, FLOOR_LINE.fromPanes, [length, FLOOR_LINE.height, FLOOR_LINE.depth]));
    }
  }
  fascias.push(
    partMatrix(length / 2, height - FASCIA.belowRoof, FASCIA.fromPanes, [length, FASCIA.height, FASCIA.depth]),
  );
  for (const along of bayEdges) {
    frames.push(partMatrix(along, height / 2, PILASTER.fromPanes, [PILASTER.width, height, PILASTER.depth]));
  }
}

function addAnnexes(group: Object3D, { glass, frame, wall }: FacadeMaterials): void {
  for (const { name, u_min, u_max, v_min, v_max, height } of rearAnnexes) {
    const [width, depth, x, z] = [u_max - u_min, v_max - v_min, (u_min + u_max) / 2, (v_min + v_max) / 2];
    const addPart = (part: string, size: Point, centre: Point, material: Material) =>
      addAlignedBox(group, `${part}-${name}`, size, centre, material);
    addPart('rear-low-annex', [width, height, depth], [x, height / 2, z], wall);
    addPart('rear-annex-roof', [width + 0.5, 0.28, depth + 0.5], [x, height + 0.14, z], frame);
    addPart('rear-annex-front-glass', [width - 2, 1.7, 0.16], [x, height / 2, v_max + 0.13], glass);
    for (const end of [u_min, u_max]) {
      addPart('rear-annex-parapet', [0.18, 0.6, depth], [end, height + 0.45, z], frame);
    }
  }
  for (const [side, startX] of Object.entries(ANNEXES_START_X)) {
    const upperFloorCentre: Point = [startX + UPPER_FLOOR.offsetX, UPPER_FLOOR.y, UPPER_FLOOR.z];
    addAlignedBox(group, `rear-setback-upper-volume-${side}`, UPPER_FLOOR.size, upperFloorCentre, wall);
  }
}
