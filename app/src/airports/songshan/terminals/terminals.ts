import type { Object3D } from 'three';
import { range } from '../../../core/plan';
import type { SceneFeature } from '../../../scene/contracts/scene-data';
import type { SongshanBuildTools } from '../build-tools';
import { addEdgeBox, addFacade, outwardEdges, type Wall } from './facades';
import { buildInternationalFront } from './t1-front';
import { buildDomesticTerminal } from './t2-terminal';

type NamedPart = NonNullable<SceneFeature['parts']>[number] & { name?: string };

const DECK = { wallsM: 8.2, roofY: 11.9 };

/** Builds a terminal or the observation deck, in scene coordinates. */
export function buildSongshanTerminal(group: Object3D, feature: SceneFeature, tools: SongshanBuildTools): void {
  group.userData.architecture = feature.id;
  const walls = ((feature.parts ?? []) as NamedPart[]).map(({ name, points, base_height = 0, height = 0 }) => ({
    name,
    points,
    base: base_height,
    height,
  }));
  if (feature.id === 'T1') buildInternationalTerminal(group, walls, tools);
  else if (feature.id === 'T2') buildDomesticTerminal(group, feature.points ?? [], tools);
  else buildObservationDeck(group, walls, tools);
}

type NamedWall = Wall & { name: string | undefined };

function addBlock(
  group: Object3D,
  { points, base, height }: Wall,
  slabM: number,
  { polygon, mats }: SongshanBuildTools,
) {
  group.add(polygon(points, mats.white, height, base), polygon(points, mats.roof, slabM, base + height));
}

function buildInternationalTerminal(group: Object3D, walls: readonly NamedWall[], tools: SongshanBuildTools): void {
  for (const wall of walls) {
    const isConcourse = wall.name === 'concourse';
    addBlock(group, wall, 0.28, tools);
    const isAbovePassage = wall.base > 0;
    const hasGateWindows = isConcourse && !isAbovePassage; // above the passage there is only one storey
    if (wall.name !== 'hall') addFacade(group, wall, tools, hasGateWindows);
    if (!isConcourse) continue;
    for (const edge of outwardEdges(wall.points)) addEdgeBox(group, edge, tools.mats.white, [0.7, 0.5], 8.8, 0);
  }
  buildInternationalFront(group, tools);
}

function buildObservationDeck(group: Object3D, walls: readonly NamedWall[], tools: SongshanBuildTools): void {
  const { box, polygon, mats } = tools;
  for (const wall of walls) {
    if (wall.name === 'fingers') {
      addBlock(group, wall, 0.25, tools);
      addFacade(group, wall, tools);
      continue;
    }
    const { points, base } = wall;
    group.add(
      polygon(points, mats.white, DECK.wallsM - base, base),
      polygon(points, mats.glass, DECK.roofY - DECK.wallsM, DECK.wallsM),
      polygon(points, mats.roof, 0.45, DECK.roofY),
    );
    addFacade(group, { points, base, height: DECK.roofY - base }, tools);
  }
  box(group, 90, 0.35, 6.7, mats.deck, -211, 12.6, 596, 0.013);
  for (const x of range(-253, -167, 5)) box(group, 0.18, 1.3, 0.18, mats.white, x, 13.2, 592.7);
}
