/*
 * Chooses one of three builders by the feature's id and assembles the building from its mapped
 * parts. The parts are first brought into one form with a base and a height, which the shared
 * block and facade helpers expect. T1 combines mapped parts with a fixed front, T2 uses only the
 * feature's outline, and any other id is built as the observation deck.
 */
import type { Object3D } from 'three';
import { range } from '../../../core/plan';
import type { SceneFeature } from '../../../scene/contracts/scene-data';
import type { SongshanBuildTools } from '../build-tools';
import { addEdgeBox, addFacade, type BuildingPart, outwardEdges } from './facades';
import { buildInternationalFront } from './t1-front';
import { buildDomesticTerminal } from './t2-terminal';

/**
 * Adds the optional `name`, by which the builders below choose how to treat a part.
 */
type MappedPart = NonNullable<SceneFeature['parts']>[number] & { name?: string };

/** The building under the observation deck has walls up to `wallTopY`, and above them a glazed storey up to `roofY`. */
const DECK = { wallTopY: 8.2, roofY: 11.9, yaw: 0.013 };

/** Builds a terminal or the observation deck, in scene coordinates. */
export function buildSongshanTerminal(group: Object3D, feature: SceneFeature, tools: SongshanBuildTools): void {
  group.userData.architecture = feature.id;
  // A missing `parts` gives an empty list. T1 then still gets its front, and the deck its platform
  // and posts, since those have fixed coordinates.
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

/**
 * `height` counts from `base`, not from the ground: a part with base 4 and height 5 gets its roof
 * slab at 9.
 */
function addBlock(
  group: Object3D,
  { points, base, height }: BuildingPart,
  slabM: number,
  { polygon, mats }: SongshanBuildTools,
) {
  group.add(polygon(points, mats.white, height, base), polygon(points, mats.roof, slabM, base + height));
}

function buildInternationalTerminal(group: Object3D, parts: readonly NamedPart[], tools: SongshanBuildTools): void {
  for (const part of parts) {
    const isConcourse = part.name === 'concourse';
    addBlock(group, part, 0.28, tools);
    const isAbovePassage = part.base > 0;
    const hasGateWindows = isConcourse && !isAbovePassage; // above the passage there is only one storey
    // A hall gets only its walls and roof slab, without a facade.
    if (part.name !== 'hall') addFacade(group, part, tools, hasGateWindows);
    if (!isConcourse) continue;
    const ledge = { depth: 0.7, height: 0.5, y: 8.8, out: 0 };
    // The ledge has a fixed height above the ground, whatever the base and height of the part.
    for (const edge of outwardEdges(part.points)) addEdgeBox(group, edge, tools.mats.white, ledge);
  }
  buildInternationalFront(group, tools);
}

function buildObservationDeck(group: Object3D, parts: readonly NamedPart[], tools: SongshanBuildTools): void {
  const { box, mats } = tools;
  for (const part of parts) {
    if (part.name === 'fingers') addPier(group, part, tools);
    else addBuildingUnderDeck(group, part, tools);
  }
  // The underside is at 12.6 - 0.175 = 12.425, just above the roof slab of the building below,
  // which ends at 11.9 + 0.45 = 12.35. A change of `DECK.roofY` must therefore move the platform
  // and its posts too.
  box(group, 90, 0.35, 6.7, mats.deck, -211, 12.6, 596, DECK.yaw);
  // The posts start at 13.2 - 0.65 = 12.55, inside the platform, so they do not float above it.
  for (const postX of range(-253, -167, 5)) box(group, 0.18, 1.3, 0.18, mats.white, postX, 13.2, 592.7);
}

/** Adds one of the low buildings that extend from the terminal towards the aircraft. */
function addPier(group: Object3D, part: BuildingPart, tools: SongshanBuildTools): void {
  addBlock(group, part, 0.25, tools);
  addFacade(group, part, tools);
}

/**
 * Ignores the mapped height and takes the levels from `DECK`, so that the roof fits under the
 * platform. With base 0 the walls are 8.2 m high and the glass 3.7 m. The base must lie below
 * `wallTopY`, or the walls would have no height.
 */
function addBuildingUnderDeck(group: Object3D, { points, base }: BuildingPart, tools: SongshanBuildTools): void {
  const { polygon, mats } = tools;
  group.add(
    polygon(points, mats.white, DECK.wallTopY - base, base),
    polygon(points, mats.glass, DECK.roofY - DECK.wallTopY, DECK.wallTopY),
    polygon(points, mats.roof, 0.45, DECK.roofY),
  );
  // The facade covers walls and glazed storey together, so its height is measured from the base to
  // `roofY`.
  addFacade(group, { points, base, height: DECK.roofY - base }, tools);
}
