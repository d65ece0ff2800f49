/*
 * Turns the mapped paths of a road feature into elevated roads. Each path with usable heights
 * becomes a `Deck`, and its surface, slab and piers are all derived from that deck, so they agree
 * in height and width. The decks are collected before any railing is added, because the railings
 * must know every deck to stay open where two join. Only the departure road goes on to the
 * pavement, lane dashes and railings, which use the terminals' frontages.
 */
import type { BufferGeometry, Group, Matrix4, Object3D } from 'three';
import { offsetPoint, type PlanPoint, type Polyline, planLine, range } from '../../../core/plan';
import { addGroup, BOTH_SIDES } from '../../../scene/blocks/geometry/scene-objects';
import { buildSlabUnderRibbon } from '../../../scene/blocks/geometry/slab';
import { buildRibbonGeometry } from '../../../scene/blocks/geometry/surface-geometry';
import { registerDrivingSurface } from '../../../scene/blocks/roads/surfaces';
import { addInstancedMesh, boxInstanceMatrix, UNIT_BOX } from '../kit/instances';
import { addBox, addSolid, extrudeFootprint } from '../kit/meshes';
import type { KaohsiungMaterials } from '../materials';
import { type ElevatedRoadPath, type KaohsiungFeature, VISUAL_ESTIMATE } from '../scene-data';
import type { KaohsiungSite } from '../site';
import type { TerminalDetail } from '../terminals/records';
import { createDeck, type Deck, locateOnDeck } from './deck';
import { addDeckRailings } from './deck-railings';
import { findPierPosition } from './footings';
import { correctRampElevations } from './ramp-profile';

type Frontage = TerminalDetail['frontage'];

// Metres, estimated by eye.
const DECK = { below: 0.02, depth: 0.9 };
/**
 * `minHeight` is compared with the height of the road, not with the length of a shaft: at 2.5, the
 * shaft would end at 2.5 − 0.9 − 0.6 = 1.
 */
const PIER = { first: 15, spacing: 30, minHeight: 2.5, side: 1.3, footY: 0.07 };
/**
 * Distance of a pier's shafts from the centre line, as a share of the deck's width. The second share is used where
 * lanes below leave no room for the first.
 */
const PIER_OFFSET_SHARES = [0.32, 0.2];
/**
 * `y` is the centre, so a footing reaches from −0.05 to 0.25 and encloses the foot of the shaft at
 * 0.07.
 */
const FOOTING = { y: 0.1, side: 2.3, height: 0.3 };
const CROSSHEAD = { widthShare: 0.85, height: 0.6, thickness: 1.8 };
/** The pavement at the departures level, between the terminal's doors and the road. */
const PAVEMENT = { depth: 9, bottom: 11.18, top: 12.08 };
const LANES = { lineCount: 4, width: 3.5, spacing: 9, dash: 4, y: 12.035, thickness: 0.025, dashWidth: 0.12 };

/**
 * Builds the ramps and viaducts of a road feature. The departure road also gets railings, and the pavement in front of
 * the international terminal.
 */
export function buildElevatedRoads(group: Object3D, feature: KaohsiungFeature, site: KaohsiungSite): void {
  const decks = (feature.paths ?? []).flatMap((path) => buildElevatedRoadPath(group, path, site) ?? []);
  if (feature.id !== 'DEPARTURE-ROAD') return;
  const [internationalTerminal, domesticTerminal] = ['INT', 'DOM'].map((id) =>
    site.data.features.find((terminal) => terminal.id === id),
  );
  const internationalFrontage = internationalTerminal?.terminal_detail?.frontage;
  if (internationalFrontage) {
    buildUpperCurbLanding(group, internationalFrontage, site.materials);
    paintFrontageLanes(group, internationalFrontage, site.materials);
  }
  const frontages = [internationalFrontage, domesticTerminal?.domestic_detail?.frontage];
  // Both outlines keep railings away, though only the international pavement is built here. A
  // terminal without a frontage adds no outline.
  const pavements = frontages.flatMap((frontage) => (frontage ? [pavementOutline(frontage)] : []));
  addDeckRailings(group, decks, pavements);
}

/**
 * Returns undefined, and adds nothing, for a path with fewer than two points, or whose heights are
 * missing, not finite, not one per point, or not marked as a visual estimate.
 */
function buildElevatedRoadPath(group: Object3D, mappedPath: ElevatedRoadPath, site: KaohsiungSite): Deck | undefined {
  const { points, elevations_m: heights, height_status: status } = mappedPath;
  const hasHeights = Array.isArray(heights) && heights.length === points.length && heights.every(Number.isFinite);
  const hasEstimatedHeights = hasHeights && status === VISUAL_ESTIMATE;
  if (!hasEstimatedHeights || points.length < 2) return undefined;
  // Any correction has to come before the deck is made, since surface, piers and railings take
  // their heights from the deck.
  const path = site.usesDetailedModels ? correctRampElevations(mappedPath) : mappedPath;
  const deck = createDeck(path);
  // The deck's own points are used, not the path's: `createDeck` adds cross-sections to the
  // departure ramp, so the two lists can differ in length.
  const surface = buildRibbonGeometry(deck.points, deck.widths, deck.heights);
  addSolid(group, `elevated-road-surface-${path.id}`, surface, site.materials.asphalt);
  registerDrivingSurface(site.groups.roads, surface, path);
  buildElevatedRoadStructure(group, path.id, deck, surface, site.materials);
  return deck;
}

/** Builds the slab below a road's surface, and pairs of piers wherever the deck is high enough. */
function buildElevatedRoadStructure(
  parent: Object3D,
  id: string,
  deck: Deck,
  surface: BufferGeometry,
  { concrete }: KaohsiungMaterials,
): Group {
  const group = addGroup(parent, `elevated-road-structure-${id}`, {
    accuracy: 'Visual estimate:0.9m deck,30m support rhythm; not a surveyed bridge design',
  });
  addSolid(group, 'bridge-deck-solid', buildSlabUnderRibbon(surface, DECK.below, DECK.depth), concrete);

  const [shafts, crossheads, footings]: Matrix4[][] = [[], [], []];
  function shaftPositionsAt(along: number, offsetShare: number): PlanPoint[] {
    const { point, width, line } = locateOnDeck(deck, along);
    return BOTH_SIDES.map((side) => offsetPoint(point, [line.ux, line.uz], 0, side * offsetShare * width));
  }
  function findPierNear(idealAlong: number) {
    // Neighbouring stretches meet without overlapping: the pier at 15 may move between 0 and 30,
    // the next one between 30 and 60.
    const stretch = [idealAlong - PIER.spacing / 2, idealAlong + PIER.spacing / 2] as const;
    // The wide stance is tried along the whole stretch first, so a pier moves up to 15 m before
    // its shafts move closer together.
    for (const offsetShare of PIER_OFFSET_SHARES) {
      const shaftsAt = (along: number) => shaftPositionsAt(along, offsetShare);
      const along = findPierPosition(idealAlong, stretch, FOOTING.side, shaftsAt);
      if (along !== undefined) return { ...locateOnDeck(deck, along), shaftPositions: shaftsAt(along) };
    }
    return undefined;
  }
  for (const idealAlong of range(PIER.first, deck.distances.at(-1)!, PIER.spacing)) {
    const pier = findPierNear(idealAlong);
    // The height is that of the position found, not of the ideal one. A pier that fails leaves a
    // gap; the others keep their places.
    if (!pier || pier.height <= PIER.minHeight) continue;
    // Heights are worked out from the road downwards. For a road at 6 m, the shaft ends at 4.5, is
    // 4.43 high and has its centre at 2.285.
    const shaftTop = pier.height - DECK.depth - CROSSHEAD.height;
    for (const [x, z] of pier.shaftPositions) {
      const shaftHeight = shaftTop - PIER.footY;
      shafts.push(boxInstanceMatrix(x, (PIER.footY + shaftTop) / 2, z, PIER.side, shaftHeight, PIER.side));
      // No yaw here: `findPierPosition` tests the footings as squares along the scene's axes, so
      // turned ones could reach into a lane.
      footings.push(boxInstanceMatrix(x, FOOTING.y, z, FOOTING.side, FOOTING.height, FOOTING.side));
    }
    const [x, z] = pier.point;
    const { thickness, height, widthShare } = CROSSHEAD;
    const crossheadY = shaftTop + height / 2;
    // `thickness` lies along the road and the long side across it, because the yaw turns x into
    // the direction of the line.
    crossheads.push(boxInstanceMatrix(x, crossheadY, z, thickness, height, widthShare * pier.width, pier.line.yaw));
  }
  addInstancedMesh(group, 'bridge-pier-shafts', UNIT_BOX, concrete, shafts);
  addInstancedMesh(group, 'bridge-pier-crossheads', UNIT_BOX, concrete, crossheads);
  addInstancedMesh(group, 'bridge-pier-footings', UNIT_BOX, concrete, footings);
  return group;
}

const moveSouth = ([x, z]: PlanPoint, metres: number): PlanPoint => [x, z + metres];

/** Returns the outline of the pavement in front of a terminal. */
const pavementOutline = ([from, to]: Frontage): Polyline => [
  from,
  to,
  moveSouth(to, PAVEMENT.depth),
  moveSouth(from, PAVEMENT.depth),
];

function buildUpperCurbLanding(group: Object3D, frontage: Frontage, { concrete }: KaohsiungMaterials): void {
  const thickness = PAVEMENT.top - PAVEMENT.bottom;
  const pavement = extrudeFootprint(pavementOutline(frontage), thickness, PAVEMENT.bottom, concrete);
  pavement.name = 'upper-curb-landing';
  group.add(pavement);
}

/** Paints the dashed lines between the lanes in front of the pavement. */
function paintFrontageLanes(group: Object3D, frontage: Frontage, { paint }: KaohsiungMaterials): void {
  // The lines lie 12.5, 16, 19.5 and 23 m south of the frontage, the first one lane width beyond
  // the pavement's edge.
  const { length, yaw, toWorld } = planLine(...frontage);
  for (let line = 1; line <= LANES.lineCount; line++) {
    for (let dashStart = 0; dashStart < length; dashStart += LANES.spacing) {
      const [x, z] = moveSouth(toWorld(dashStart + LANES.dash / 2), PAVEMENT.depth + line * LANES.width);
      const dashLength = Math.min(LANES.dash, length - dashStart);
      const dashSize = [dashLength, LANES.thickness, LANES.dashWidth] as const;
      addBox(group, 'frontage-lane-dash', dashSize, [x, LANES.y, z], yaw, paint);
    }
  }
}
