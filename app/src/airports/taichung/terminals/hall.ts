import { BufferGeometry, Float32BufferAttribute } from 'three';
import { edgesOf, evenlySpaced, type PlanPoint, segmentsOf } from '../../../core/plan';
import type { Point } from '../../../scene/blocks/geometry/merged-shapes';
import { addSurface } from '../../../scene/blocks/geometry/scene-objects';
import { atHeight, createSheet, lowerPoint } from '../sheets';
import { FACADE_SHARE, type RoofForm } from './roof-form';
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
const PART_OF_TEXTURE = 0.46;

/** Adds both parts of the roof, with their underside and the fascia around them. */
export function addRoof({ root, parameters, materials }: TerminalBuild, { parts, roofPoint }: RoofForm): void {
  const [positions, uvs, index]: number[][] = [[], [], []];
  const shell = createSheet(root, 'Estimated thin roof underside and fascia', materials.frame);
  const underside = (point: Point) => lowerPoint(point, parameters.roof_shell_thickness_m);
  const across = evenlySpaced(0, 1, parameters.width_segments);
  for (const { part, steps, firstU } of parts) {
    const rows = evenlySpaced(0, 1, steps).map((t) => across.map((share) => roofPoint(part, t, share)));
    rows.forEach((row, i) => {
      row.forEach((point, j) => {
        const vertex = positions.length / 3;
        positions.push(...point);
        uvs.push(firstU + (PART_OF_TEXTURE * i) / steps, across[j]);
        const isLastRow = i === steps;
        const isLastOfRow = j === parameters.width_segments;
        if (isLastRow || isLastOfRow) return;
        const vertexInNextRow = vertex + across.length;
        index.push(vertex, vertex + 1, vertexInNextRow + 1, vertex, vertexInNextRow + 1, vertexInNextRow);
        const nextRow = rows[i + 1];
        shell.quad(underside(point), underside(nextRow[j]), underside(nextRow[j + 1]), underside(row[j + 1]));
      });
    });
    const innerRows = rows.slice(1, -1);
    const apronEdge = innerRows.map((row) => row[0]);
    const roadEdge = innerRows.map((row) => row.at(-1)!);
    const outline = [...rows[0], ...roadEdge, ...rows[steps].toReversed(), ...apronEdge.toReversed()];
    for (const [from, to] of edgesOf(outline)) shell.quad(from, underside(from), underside(to), to);
  }
  const geometry = new BufferGeometry();
  geometry.setAttribute('position', new Float32BufferAttribute(positions, 3));
  geometry.setAttribute('uv', new Float32BufferAttribute(uvs, 2));
  geometry.setIndex(index).computeVertexNormals();
  addSurface(root, 'Estimated broad curved roof', geometry, materials.roof);
  shell.finish();
}

/** Adds both long facades, both end walls, and the glass in the step between the two parts of the roof. */
export function addFacades({ parameters, walls }: TerminalBuild, form: RoofForm): void {
  const { facadeTop, roofPoint } = form;
  function addBandedWall(from: Point, to: Point, foot = 0): void {
    for (const { kind, top } of BANDS) {
      if (top <= foot) continue;
      const clampToTop = ([x, y, z]: Point): Point => [x, Math.min(y, top), z];
      if (Math.min(from[1], to[1]) > foot) walls[kind].addVerticalFace(clampToTop(from), clampToTop(to), foot);
      foot = top;
    }
  }

  for (const { part, steps } of form.parts) {
    for (const [from, to] of segmentsOf(evenlySpaced(0, 1, steps))) {
      addBandedWall(facadeTop(part, from, 0), facadeTop(part, to, 0));
      addBandedWall(facadeTop(part, to, 1), facadeTop(part, from, 1));
    }
  }
  const across = evenlySpaced(0, 1, parameters.width_segments);
  const upperEdge = (share: number) => lowerPoint(roofPoint('first', 1, share), parameters.roof_shell_thickness_m);
  for (const [from, to] of segmentsOf(across)) {
    addBandedWall(facadeTop('first', 0, to), facadeTop('first', 0, from), parameters.rear_deck_height_m);
    walls.glazing.quad(roofPoint('second', 0, from), upperEdge(from), upperEdge(to), roofPoint('second', 0, to));
  }

  for (const [from, to] of segmentsOf(across)) addBandedWall(form.endWallTop(from), form.endWallTop(to));
}

/** Adds the low flat roof between the hall and the domestic terminal. */
export function addRearDeck({ root, parameters, materials, walls }: TerminalBuild): void {
  const half = parameters.roof_plan_width_m / 2;
  const facade = FACADE_SHARE * half;
  const outline: PlanPoint[] = [
    [parameters.rear_deck_apron_m, -half],
    [parameters.roof_start_apron_m, -half],
    [parameters.roof_start_road_m, half],
    [parameters.rear_deck_road_m, half],
  ];
  const deck = createSheet(root, 'Exposed lower flat roof', materials.rearDeck);
  deck.addHorizontalFace(outline, parameters.rear_deck_height_m);
  deck.finish();
  const [apron, , road, rear] = edgesOf(outline.map((corner) => atHeight(corner, parameters.rear_deck_height_m)));
  walls.wall.addVerticalFace(...apron, 0);
  walls.wall.addVerticalFace(...road, 0);
  // Closes the deck where it is wider than the hall.
  for (const [x, from, to] of [
    [parameters.roof_start_apron_m, -half, -facade],
    [parameters.roof_start_road_m, facade, half],
  ])
    walls.wall.addVerticalFace([x, parameters.rear_deck_height_m, from], [x, parameters.rear_deck_height_m, to], 0);
  const endWall = createSheet(root, REAR_END_WALL, materials.wall);
  endWall.addVerticalFace(...rear, 0);
  endWall.finish();
}
