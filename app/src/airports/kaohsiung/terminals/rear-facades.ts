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

// Metres, estimated from an aerial photograph. `out` is measured from the plane of the panes.
const FRAMES_VISIBLE_WITHIN_M = 2000;
const FACE = { minLength: 10, minFacing: 0.8, out: 0.19, sideProjection: 4, bayWidth: 5 };
const CONNECTOR_BANDS = [
  { bottom: 2.4, top: 4.2 },
  { bottom: 7.5, top: 9.3 },
];
const PANE = { maxWidth: 3.5, gap: 1.1, depth: 0.16 };
const BAR = { section: 0.12, extraHeight: 0.14, out: 0.09 };
const FLOOR_LINE = { height: 0.14, depth: 0.16, fromBand: 0.12, out: 0.08 };
const FASCIA = { height: 0.5, depth: 0.16, belowRoof: 0.5, out: -0.09 };
const PILASTER = { width: 0.1, depth: 0.12, out: -0.08 };
/** The u at which the annexes of each side begin. */
const ANNEXES_START_U = { west: 5, east: 238 };
const ANNEX_WALL_V = 216;
const ANNEXES = [
  { from: 0, width: 17, depth: 8, height: 4.3 },
  { from: 26, width: 14, depth: 5, height: 5.2 },
];
/** The low annexes in front of the connector's wall towards the road, in (u, v) coordinates of the terminal. */
export const rearAnnexes = Object.entries(ANNEXES_START_U).flatMap(([side, startU]) =>
  ANNEXES.map(({ from, width, depth, height }, i) => ({
    name: `${side}-${i}`,
    u_min: startU + from,
    u_max: startU + from + width,
    v_min: ANNEX_WALL_V,
    v_max: ANNEX_WALL_V + depth,
    height,
  })),
);
const UPPER_FLOOR = { size: [12, 1.6, 7], offsetU: 20, y: 12.8, v: 208 } as const;

/**
 * A wall that the photograph shows. Its panes lie `out` metres outside `line`. `outwardSign` is 1 if the outside is to
 * the right of `line`, and −1 if it is to the left.
 */
type Face = {
  line: PlanLine;
  outwardSign: number;
  out: number;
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
  const wallsTowardsRoad = listLongWalls(points, frame).filter(({ normal: [, v] }) => v >= FACE.minFacing);
  return wallsTowardsRoad.map(({ line, outwardSign }) => ({
    line,
    outwardSign,
    height,
    out: FACE.out,
    bands: CONNECTOR_BANDS,
  }));
}

/**
 * Returns the hall's side walls. They are hidden behind the narrow projections at both ends of the hall, so their
 * windows are moved out to the outer walls of the projections.
 */
function listHallSideFaces({ points, height = 0 }: FeaturePart, detail: TerminalDetail): Face[] {
  const [[frontWestU], [frontEastU]] = frontageEnds(detail);
  const sideWalls = listLongWalls(points, detail.frame).filter(({ normal: [u] }) => Math.abs(u) >= FACE.minFacing);
  return sideWalls.map(({ line, outwardSign, startU, normal: [normalU] }) => {
    const [frontEndU, outward] = normalU < 0 ? [frontWestU, -1] : [frontEastU, 1];
    const outerWallU = frontEndU + outward * FACE.sideProjection;
    const distanceToOuterWall = Math.max(0, outward * (outerWallU - startU));
    return { line, outwardSign, height, out: FACE.out + distanceToOuterWall, bands: detail.frontage_glazing };
  });
}

/** Returns the walls that are long enough for windows, in (u, v). `normal` is the direction that a wall faces. */
function listLongWalls(points: Polyline, frame: TerminalDetail['frame']) {
  const outline = points.map((point) => sceneToFrame(frame, point));
  const outwardSign = -Math.sign(signedArea(outline));
  const walls = edgesOf(outline).map(([from, to]) => {
    const line = planLine(from, to);
    const normal: PlanPoint = [-outwardSign * line.uz, outwardSign * line.ux];
    return { line, outwardSign, startU: from[0], normal };
  });
  return walls.filter(({ line }) => line.length >= FACE.minLength);
}

function addFaceParts({ panes, frames, fascias }: FacadeParts, face: Face): void {
  const { line, outwardSign, out, height, bands } = face;
  const { length, yaw, toWorld } = line;
  function partMatrix(along: number, y: number, extraOut: number, size: Point): Matrix4 {
    const [u, v] = toWorld(along, outwardSign * (out + extraOut));
    return boxInstanceMatrix(u, y, v, ...size, yaw);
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
        frames.push(partMatrix(along, y, BAR.out, [BAR.section, paneHeight + BAR.extraHeight, BAR.section]));
      }
    }
    for (const level of [bottom - FLOOR_LINE.fromBand, top + FLOOR_LINE.fromBand]) {
      frames.push(partMatrix(length / 2, level, FLOOR_LINE.out, [length, FLOOR_LINE.height, FLOOR_LINE.depth]));
    }
  }
  fascias.push(partMatrix(length / 2, height - FASCIA.belowRoof, FASCIA.out, [length, FASCIA.height, FASCIA.depth]));
  for (const along of bayEdges) {
    frames.push(partMatrix(along, height / 2, PILASTER.out, [PILASTER.width, height, PILASTER.depth]));
  }
}

function addAnnexes(group: Object3D, { glass, frame, wall }: FacadeMaterials): void {
  for (const { name, u_min, u_max, v_min, v_max, height } of rearAnnexes) {
    const [width, depth, u, v] = [u_max - u_min, v_max - v_min, (u_min + u_max) / 2, (v_min + v_max) / 2];
    const addPart = (part: string, size: Point, centre: Point, material: Material) =>
      addAlignedBox(group, `${part}-${name}`, size, centre, material);
    addPart('rear-low-annex', [width, height, depth], [u, height / 2, v], wall);
    addPart('rear-annex-roof', [width + 0.5, 0.28, depth + 0.5], [u, height + 0.14, v], frame);
    addPart('rear-annex-front-glass', [width - 2, 1.7, 0.16], [u, height / 2, v_max + 0.13], glass);
    for (const end of [u_min, u_max]) {
      addPart('rear-annex-parapet', [0.18, 0.6, depth], [end, height + 0.45, v], frame);
    }
  }
  for (const [side, startU] of Object.entries(ANNEXES_START_U)) {
    const upperFloorCentre: Point = [startU + UPPER_FLOOR.offsetU, UPPER_FLOOR.y, UPPER_FLOOR.v];
    addAlignedBox(group, `rear-setback-upper-volume-${side}`, UPPER_FLOOR.size, upperFloorCentre, wall);
  }
}
