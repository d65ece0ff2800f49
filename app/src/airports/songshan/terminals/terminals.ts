import type { Object3D } from 'three';
import { range } from '../../../core/plan';
import type { SceneFeature } from '../../../scene/contracts/scene-data';
import type { SongshanBuildTools } from '../build-tools';
import { addEdgeBox, addFacade, type BuildingPart, outwardEdges } from './facades';
import { buildInternationalFront } from './t1-front';
import { buildDomesticTerminal } from './t2-terminal';

type MappedPart = NonNullable<SceneFeature['parts']>[number] & { name?: string };

/** The deck lies on the roof, which rests on a glazed storey above the walls. */
const DECK = { wallTopY: 8.2, roofY: 11.9, yaw: 0.013 };

/** Builds a terminal or the observation deck, in scene coordinates. */
export function buildSongshanTerminal(group: Object3D, feature: SceneFeature, tools: SongshanBuildTools): void {
  group.userData.architecture = feature.id;
  const parts = ((feature.parts ?? []) as MappedPart[]).map(({ name, points, base_height = 0, height = 0 }) => ({
    name,
    points,
    base: base_height,
    height,
  }));
  if (feature.id === 'T1') buildInternationalTerminal(group, parts, tools);
  else if (feature.id === 'T2') buildDomesticTerminal(group, feature.points ?? [], tools);
  else buildObservationDeck(group, parts, tools);
}

type NamedPart = BuildingPart & { name: string | undefined };

function addBlock(
  group: Object3D,
  { points, base, height }: BuildingPart,
  slabM: number,
  { createPolygonMesh, mats }: SongshanBuildTools,
) {
  group.add(
    createPolygonMesh(points, mats.white, height, base),
    createPolygonMesh(points, mats.roof, slabM, base + height),
  );
}

function buildInternationalTerminal(group: Object3D, parts: readonly NamedPart[], tools: SongshanBuildTools): void {
  for (const part of parts) {
    const isConcourse = part.name === 'concourse';
    addBlock(group, part, 0.28, tools);
    const isAbovePassage = part.base > 0;
    const hasGateWindows = isConcourse && !isAbovePassage; // above the passage there is only one storey
    if (part.name !== 'hall') addFacade(group, part, tools, hasGateWindows);
    if (!isConcourse) continue;
    for (const edge of outwardEdges(part.points)) addEdgeBox(group, edge, tools.mats.white, [0.7, 0.5], 8.8, 0);
  }
  buildInternationalFront(group, tools);
}

function buildObservationDeck(group: Object3D, parts: readonly NamedPart[], tools: SongshanBuildTools): void {
  const { box, createPolygonMesh, mats } = tools;
  for (const part of parts) {
    if (part.name === 'fingers') {
      // these parts north of the deck have no glazed storey
      addBlock(group, part, 0.25, tools);
      addFacade(group, part, tools);
      continue;
    }
    const { points, base } = part;
    group.add(
      createPolygonMesh(points, mats.white, DECK.wallTopY - base, base),
      createPolygonMesh(points, mats.glass, DECK.roofY - DECK.wallTopY, DECK.wallTopY),
      createPolygonMesh(points, mats.roof, 0.45, DECK.roofY),
    );
    addFacade(group, { points, base, height: DECK.roofY - base }, tools);
  }
  box(group, 90, 0.35, 6.7, mats.deck, -211, 12.6, 596, DECK.yaw);
  for (const postX of range(-253, -167, 5)) box(group, 0.18, 1.3, 0.18, mats.white, postX, 13.2, 592.7);
}
