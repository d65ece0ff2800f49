import { BufferGeometry, Float32BufferAttribute } from 'three';
import { edgesOf, evenlySpaced, type PlanPoint, segmentsOf } from '../../../core/plan';
import type { Point } from '../../../scene/blocks/geometry/merged-shapes';
import { addSurface } from '../../../scene/blocks/geometry/scene-objects';
import { atHeight, createSheet, lowerPoint } from '../sheets';
import { APRON_SIDE, FACADE_SHARE, PART_END, PART_START, ROAD_SIDE, type RoofShape } from './roof-shape';
import type { TerminalBuild } from './terminal-build';

export const REAR_END_WALL = 'Rear flat-roof end wall';

/** The bands of the facades from the ground up. `top` is the height at which a band ends. */
const BANDS = [
  { kind: 'wall', top: 3 },
  { kind: 'glazing', top: 5 },
  { kind: 'wall', top: 9 },
  { kind: 'glazing', top: 10.6 },
  { kind: 'wall', top: Infinity },
] as const;
const TEXTURE_SHARE_OF_PART = 0.46;

/** Adds both parts of the roof, with their underside and the fascia around them. */
export function addRoof({ root, parameters, materials }: TerminalBuild, { parts, roofPoint }: RoofShape): void {
  const [positions, uvs, index]: number[][] = [[], [], []];
  const shell = createSheet(root, 'Estimated thin roof underside and fascia', materials.frame);
  const underside = (point: Point) => lowerPoint(point, parameters.roof_shell_thickness_m);
  const across = evenlySpaced(0, 1, parameters.width_segments);
  for (const { part, segments, textureStart } of parts) {
    const rows = evenlySpaced(0, 1, segments).map((t) => across.map((share) => roofPoint(part, t, share)));
    const firstVertex = positions.length / 3;
    rows.forEach((row, i) => {
      positions.push(...row.flat());
      for (const share of across) uvs.push(textureStart + (TEXTURE_SHARE_OF_PART * i) / segments, share);
    });
    segmentsOf(rows).forEach(([row, nextRow], i) => {
      for (let j = 0; j < parameters.width_segments; j++) {
        const vertex = firstVertex + i * across.length + j;
        const vertexInNextRow = vertex + across.length;
        index.push(vertex, vertex + 1, vertexInNextRow + 1, vertex, vertexInNextRow + 1, vertexInNextRow);
        shell.quad(underside(row[j]), underside(nextRow[j]), underside(nextRow[j + 1]), underside(row[j + 1]));
      }
    });
    for (const [from, to] of edgesOf(outlineOfRows(rows))) shell.quad(from, underside(from), underside(to), to);
  }
  const geometry = new BufferGeometry();
  geometry.setAttribute('position', new Float32BufferAttribute(positions, 3));
  geometry.setAttribute('uv', new Float32BufferAttribute(uvs, 2));
  geometry.setIndex(index).computeVertexNormals();
  addSurface(root, 'Estimated broad curved roof', geometry, materials.roof);
  shell.finish();
}

/** Returns the points around a grid: along its first row, down one side, back along its last row, up the other side. */
function outlineOfRows(rows: readonly Point[][]): Point[] {
  const innerRows = rows.slice(1, -1);
  const apronEdge = innerRows.map((row) => row[0]);
  const roadEdge = innerRows.map((row) => row.at(-1)!);
  return [...rows[0], ...roadEdge, ...rows.at(-1)!.toReversed(), ...apronEdge.toReversed()];
}

/** Adds both long facades, both end walls, and the clerestory in the step between the two parts of the roof. */
export function addFacades({ parameters, walls }: TerminalBuild, roofShape: RoofShape): void {
  const { facadeTop, roofPoint } = roofShape;
  /**
   * Adds a wall in bands of wall and glass. Its top edge runs from `from` to `to`, and its foot is at the height
   * `wallFoot`.
   */
  function addBandedWall(from: Point, to: Point, wallFoot = 0): void {
    let bandFoot = wallFoot;
    for (const { kind, top: bandTop } of BANDS) {
      const isWithinWall = bandTop > wallFoot && Math.min(from[1], to[1]) > bandFoot;
      if (!isWithinWall) continue;
      const clampToBand = ([x, y, z]: Point): Point => [x, Math.min(y, bandTop), z];
      walls[kind].addVerticalFace(clampToBand(from), clampToBand(to), bandFoot);
      bandFoot = bandTop;
    }
  }

  for (const { part, segments } of roofShape.parts) {
    for (const [from, to] of segmentsOf(evenlySpaced(0, 1, segments))) {
      addBandedWall(facadeTop(part, from, APRON_SIDE), facadeTop(part, to, APRON_SIDE));
      addBandedWall(facadeTop(part, to, ROAD_SIDE), facadeTop(part, from, ROAD_SIDE));
    }
  }

  const rearWallTop = (across: number) => facadeTop('beforeStep', PART_START, across);
  const clerestoryTop = (across: number) =>
    lowerPoint(roofPoint('beforeStep', PART_END, across), parameters.roof_shell_thickness_m);
  const clerestoryFoot = (across: number) => roofPoint('afterStep', PART_START, across);
  const segmentsAcross = segmentsOf(evenlySpaced(APRON_SIDE, ROAD_SIDE, parameters.width_segments));
  for (const [from, to] of segmentsAcross) {
    addBandedWall(rearWallTop(to), rearWallTop(from), parameters.rear_deck_height_m);
    walls.glazing.quad(clerestoryFoot(from), clerestoryTop(from), clerestoryTop(to), clerestoryFoot(to));
  }
  for (const [from, to] of segmentsAcross) addBandedWall(roofShape.endWallTop(from), roofShape.endWallTop(to));
}

/** Adds the low flat roof between the hall and the domestic terminal. */
export function addRearDeck({ root, parameters, materials, walls }: TerminalBuild): void {
  const { rear_deck_apron_m: domesticXAtApron, rear_deck_road_m: domesticXAtRoad } = parameters;
  const { roof_start_apron_m: hallXAtApron, roof_start_road_m: hallXAtRoad, rear_deck_height_m: height } = parameters;
  const halfDeckWidth = parameters.roof_plan_width_m / 2;
  const halfHallWidth = FACADE_SHARE * halfDeckWidth;
  const outline: PlanPoint[] = [
    [domesticXAtApron, -halfDeckWidth],
    [hallXAtApron, -halfDeckWidth],
    [hallXAtRoad, halfDeckWidth],
    [domesticXAtRoad, halfDeckWidth],
  ];
  const deck = createSheet(root, 'Exposed lower flat roof', materials.rearDeck);
  deck.addHorizontalFace(outline, height);
  deck.finish();
  const [apronEdge, , roadEdge, domesticEdge] = edgesOf(outline.map((corner) => atHeight(corner, height)));
  walls.wall.addVerticalFace(...apronEdge, 0);
  walls.wall.addVerticalFace(...roadEdge, 0);
  // Closes the deck where it is wider than the hall.
  for (const [x, fromZ, toZ] of [
    [hallXAtApron, -halfDeckWidth, -halfHallWidth],
    [hallXAtRoad, halfHallWidth, halfDeckWidth],
  ])
    walls.wall.addVerticalFace([x, height, fromZ], [x, height, toZ], 0);
  const endWall = createSheet(root, REAR_END_WALL, materials.wall);
  endWall.addVerticalFace(...domesticEdge, 0);
  endWall.finish();
}
