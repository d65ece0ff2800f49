/*
 * Builds the structure of every bridge in taipeiRiverBridges as merged meshes, with street and
 * accent lights, in a generator that pauses after each bridge. For each one, computeDeckLine sets
 * the height along the deck, and a BridgeSite bundles that deck with its measures, materials and
 * tools. The girders, piers, lamp posts and signature structure all read the site and add to the
 * same merged shapes. Lights are only collected on the way; they and the final meshes are made
 * after the last bridge. Railings and lamps depend on the lane test, so it has to exist before the
 * loop begins.
 */
import { DoubleSide, type Group, type Material, type MeshStandardMaterial, type Object3D } from 'three';
import {
  distancesAlong,
  evenlySpaced,
  type PlanPoint,
  range,
  rangeInclusive,
  resample,
  segmentsOf,
  smoothstep,
} from '../../../core/plan';
import { createMergedShapes } from '../../../scene/blocks/geometry/merged-shapes';
import { addGroup, BOTH_SIDES } from '../../../scene/blocks/geometry/scene-objects';
import type { SlicedBuild } from '../../../scene/blocks/geometry/sliced-build';
import { buildRibbonGeometry } from '../../../scene/blocks/geometry/surface-geometry';
import { createSoftLights, type SoftLightSource } from '../../../scene/blocks/lights/soft-lights';
import { createLaneTest, type LaneTest } from '../../../scene/blocks/roads/bridge-railings';
import { indexRoadsInSlices, type RoadLine } from '../../../scene/blocks/roads/road-index';
import { DEFAULT_ROAD_WIDTH_M, type RoadSegment } from '../../../scene/blocks/roads/surfaces';
import { createMaterials } from '../palette';
import type { TerrainHeight } from './basin-terrain';
import { type BridgeMemberTools, createBridgeMemberTools, createDeckLine, type DeckLine } from './bridge-deck';
import { type MoveOffLanes, SIGNATURE_COLOURS, SIGNATURE_STRUCTURES } from './bridge-structures';
import { type DrapedLine, drapeLine } from './draping';
import { ROAD_STEP_M } from './road-network';
import { type RiverBridge, taipeiRiverBridges } from './tables';

export type RiverBridges = {
  root: Group;
  /** The decks to which railings were added. */
  decks: RoadLine<RiverBridge>[];
  /** Sets the brightness of all lights, from 0 by day to 1 at night. */
  night(level: number): void;
  counts: { bridges: number; streetLights: number; accentLights: number };
};

/**
 * The signature colours are keyed by bridge style, which lets the builder look up
 * `materials[style]` beside the fixed names.
 */
const COLOURS = {
  steel: { color: 0x78838a },
  concrete: { color: 0xb0b4b1 },
  road: { color: 0x454d54 },
  walk: { color: 0x8b857f },
  plaza: { color: 0xa49d91 },
  ...SIGNATURE_COLOURS,
};
const ROAD_BRIDGE = { deckY: 8, rampM: 55, girderM: 1.55, pierEveryM: 58, lampEveryM: 46, poleM: 8 };
/**
 * Needs the same fields as ROAD_BRIDGE, since a site reads its measures from either through
 * `kind`. addPiers compares `kind` with this object by identity, so a copy of it would get the
 * piers of a road bridge.
 */
const FOOTBRIDGE = { deckY: 7, rampM: 14, girderM: 0.65, pierEveryM: 48, lampEveryM: 20, poleM: 3.8 };
const WIDEST_FOOTBRIDGE_M = 6;
const DOUBLE_DECK_Y = 13;
const LOWER_DECK = { roadwayBelowUndersideM: 2.6, girdersBelowUpperRoadwayM: 4 };
const BELOW_MAPPED_ROAD_M = 0.07;
const RAILING = { footM: 0.05, topM: 0.6 };
const RAMP_FOOT_Y = 0.06;
const MIN_BEYOND_BANKS_M = 17;
const LONG_ARCH_M = 210;
const MIN_STRUCTURE_M = 30;
const LANE_SEARCH_M = { step: 0.5, max: 18 };
const ON_PIERS = new Set<RiverBridge['style']>(['beam', 'arch-m1', 'double-arch', 'eye']);
const STREET_LIGHT = {
  color: 0xffe1b3,
  look: { size: 1.55, minPixels: 1, maxPixels: 9, brightness: 1.05, fades: true },
};
const ACCENT_LOOK = { size: 5.2, minPixels: 1, maxPixels: 13, brightness: 1.22, fades: true };
const GLOW = 0.24;

/** What the parts of one bridge are built from. Distances are metres along its deck. */
type BridgeSite = BridgeMemberTools &
  RiverBridge & {
    materials: Record<keyof typeof COLOURS, MeshStandardMaterial>;
    kind: typeof ROAD_BRIDGE;
    deck: DeckLine;
    isLane: LaneTest;
    banks: [near: number, far: number];
    /**
     * The girders, lamps and signature structure keep to the range from `start` to `end`: the
     * water plus an overhang, cut off at the ends of the deck.
     */
    start: number;
    end: number;
    /** Distance from the middle of the deck to its edge girders. */
    edgeOffset: number;
    moveOffLanes: MoveOffLanes;
  };

/**
 * Builds the bridges over the Keelung and Tamsui rivers. Where mapped roads already form the deck, only the structure
 * is added.
 */
export function* buildTaipeiRiverBridgesInSlices(
  parent: Object3D,
  roads: readonly RoadSegment[],
  heightAt: TerrainHeight,
): SlicedBuild<RiverBridges> {
  const root = addGroup(parent, '臺北跨河橋梁');
  const flyovers = roads.filter(({ bridge }) => bridge);
  // Covers all roads marked as bridges, not only those over the rivers, at an assumed height of 8
  // m above the terrain under each point.
  const isLane = createLaneTest(
    yield* indexRoadsInSlices(
      flyovers.map((road) => ({
        road,
        points: road.points,
        heights: road.points.map(([x, z]) => heightAt(x, z) + ROAD_BRIDGE.deckY),
        width: road.width ?? DEFAULT_ROAD_WIDTH_M,
      })),
    ),
  );
  const materials = createMaterials(COLOURS, { roughness: 0.77, side: DoubleSide });
  const shapes = createMergedShapes(root);
  const members = createBridgeMemberTools(shapes);
  const streetLights: SoftLightSource[] = [];
  const accentLights: SoftLightSource[] = [];
  const decks: RiverBridges['decks'] = [];

  root.userData.bridges = [];
  for (const bridge of taipeiRiverBridges) {
    const { name, style, width, existing: hasMappedDeck, source } = bridge;
    const pedestrian = width <= WIDEST_FOOTBRIDGE_M;
    const kind = pedestrian ? FOOTBRIDGE : ROAD_BRIDGE;
    const line = computeDeckLine(bridge, kind, heightAt);
    if (!hasMappedDeck) {
      shapes.add(
        buildRibbonGeometry(line.points, width, line.elevations),
        pedestrian ? materials.walk : materials.road,
      );
    }
    const deck = createDeckLine(line);
    // The two points at the water can come in either order along the deck, but later code needs
    // the nearer bank first. Without the comparator, sort would compare the distances as text and
    // put 1000 before 90.
    const [nearBank, farBank] = bridge.water.map(deck.distanceAlong).sort((one, other) => one - other);
    // An arch of this style should span 210 m. Over 150 m of water that leaves 30 m beyond each
    // bank. Over 190 m it leaves only 10 m, so the minimum of 17 m applies.
    const overhangOfArch = style === 'arch-m2' ? (LONG_ARCH_M - (farBank - nearBank)) / 2 : 0;
    const overhang = Math.max(MIN_BEYOND_BANKS_M, overhangOfArch);
    // With water from 120 to 330 m, an overhang of 17 m and a deck of 340 m, the range is 103 to
    // 340 m, because 347 m would lie beyond the deck.
    const [start, end] = [Math.max(0, nearBank - overhang), Math.min(deck.length, farBank + overhang)];
    const site: BridgeSite = {
      ...bridge,
      ...members,
      isLane,
      materials,
      kind,
      deck,
      banks: [nearBank, farBank],
      start,
      end,
      edgeOffset: width / 2 - 0.25,
      moveOffLanes: (along, offset) => moveOffLanes(deck, isLane, along, offset),
    };

    // The returned points and heights describe the top of the deck between `start` and `end`, so
    // the published deck line covers just the part that has girders.
    decks.push({ road: bridge, width, ...addGirders(site) });
    if (ON_PIERS.has(style)) addPiers(site);
    streetLights.push(...addLampPosts(site));
    // A beam bridge has no signature structure. The test also narrows `style` to the keys that the
    // lookups below accept.
    if (style !== 'beam' && end - start >= MIN_STRUCTURE_M) {
      SIGNATURE_STRUCTURES[style]({
        ...site,
        material: materials[style],
        plaza: materials.plaza,
        addAccentLight: (position) => accentLights.push({ position, color: SIGNATURE_COLOURS[style].emissive }),
      });
    }
    root.userData.bridges.push({
      name,
      style,
      pedestrian,
      existing: hasMappedDeck,
      source,
      length: Math.round(deck.length),
    });
    yield;
  }
  // The shapes are shared by all bridges, so they can be finished only after the loop.
  for (const mesh of shapes.finish()) mesh.castShadow = false;
  const setLightLevel = addLights(root, streetLights, accentLights, Object.values(materials));
  const counts = {
    bridges: taipeiRiverBridges.length,
    streetLights: streetLights.length,
    accentLights: accentLights.length,
  };
  return { root, decks, night: setLightLevel, counts };
}

/** Adds the lights of all bridges. Returns a function that sets their brightness and the glow of the materials. */
function addLights(
  root: Group,
  streetLights: readonly SoftLightSource[],
  accentLights: readonly SoftLightSource[],
  materials: readonly MeshStandardMaterial[],
): RiverBridges['night'] {
  // Each set keeps its own full brightness, which the night level then scales.
  const lights = [
    { points: createSoftLights(streetLights, STREET_LIGHT.look), brightness: STREET_LIGHT.look.brightness },
    { points: createSoftLights(accentLights, ACCENT_LOOK), brightness: ACCENT_LOOK.brightness },
  ];
  for (const { points } of lights) {
    points.userData.runtimeLighting = true;
    root.add(points);
  }

  // At a level of 0.01 or less the lights are hidden altogether instead of being drawn almost
  // black.
  function setLightLevel(level: number): void {
    for (const { points, brightness } of lights) {
      points.visible = level > 0.01;
      points.material.uniforms.brightness.value = level * brightness;
    }
    // Materials without an emissive colour stay dark at any intensity.
    for (const material of materials) material.emissiveIntensity = level * GLOW;
  }
  // Puts lights and materials in their daytime state before the caller sets a level.
  setLightLevel(0);
  return setLightLevel;
}

/**
 * Returns `offset`, a distance from the middle of the deck, or a greater one if there is a traffic lane at `offset`.
 * Mapped carriageways can be wider than their bridge.
 */
function moveOffLanes(deck: DeckLine, isLane: LaneTest, along: number, offset: number): number {
  // Tries the offset itself, then steps of 0.5 m outward up to 18 m: from -5 it tests -5.5, -6 and
  // so on to -23. If every place is on a lane, the original offset is kept. An offset of 0 has no
  // outward side and never moves.
  const { step, max } = LANE_SEARCH_M;
  const outward = Math.sign(offset);
  const distanceToMove = rangeInclusive(0, max, step).find((moved) => {
    const [x, y, z] = deck.at(along, offset + outward * moved);
    return !isLane(x, z, y);
  });
  return offset + outward * (distanceToMove ?? 0);
}

const hasTwoDecks = (style: RiverBridge['style']): boolean => style === 'double-arch';

/**
 * A mapped deck gets one constant lift along its given points. A new deck is divided into short
 * steps and rises from both ends, so that it meets the ground there.
 */
function computeDeckLine(
  { points, width, style, existing: hasMappedDeck }: RiverBridge,
  kind: BridgeSite['kind'],
  heightAt: TerrainHeight,
): DrapedLine {
  const deckY = hasTwoDecks(style) ? DOUBLE_DECK_Y : kind.deckY;
  if (hasMappedDeck) return drapeLine(points, width, deckY, heightAt);
  const line = resample(points, ROAD_STEP_M); // a deck of only two points would have none in the middle to raise
  const distances = distancesAlong(line);
  const length = distances[line.length - 1];
  // The nearer end decides the lift. On a long road bridge it is 0.06 m at the end, about 4.03 m
  // halfway up the 55 m ramp and 8 m beyond it. A road bridge shorter than 110 m does not reach
  // its full height even in the middle.
  const lifts = distances.map((along) => {
    const distanceToEnd = Math.min(along, length - along);
    return RAMP_FOOT_Y + (deckY - RAMP_FOOT_Y) * smoothstep(0, kind.rampM, distanceToEnd);
  });
  return drapeLine(line, width, lifts, heightAt);
}

/** Adds the underside of the deck, and a girder with a railing along both edges. Returns the line of the deck. */
function addGirders({
  deck,
  isLane,
  start,
  end,
  width,
  edgeOffset,
  style,
  existing: hasMappedDeck,
  kind,
  materials,
  addBeam,
  addGeometry,
}: BridgeSite) {
  const { concrete, steel, road } = materials;
  // Pieces are at most 10 m long, so that straight beams follow the curve and slope of the deck:
  // 95 m gives 10 pieces of 9.5 m. There is at least one piece even if the range is empty.
  const pieceCount = Math.max(1, Math.ceil((end - start) / 10));
  const distancesAlongDeck = evenlySpaced(start, end, pieceCount);
  const middle = distancesAlongDeck.map((along) => deck.at(along));
  const points = middle.map(([x, , z]): PlanPoint => [x, z]);
  const heights = middle.map(([, y]) => y);
  const createSurfaceBelowDeck = (depth: number) =>
    buildRibbonGeometry(
      points,
      width,
      heights.map((y) => y - depth),
    );
  const hasLowerDeck = hasTwoDecks(style);
  // Under a mapped road the sheet lies just below the deck line, since two surfaces at one height
  // would flicker. Otherwise it lies at the bottom of the girders, and the road surface added
  // earlier forms the top.
  const undersideDepth = hasMappedDeck ? BELOW_MAPPED_ROAD_M : kind.girderM;
  addGeometry(createSurfaceBelowDeck(undersideDepth), hasMappedDeck ? road : concrete);
  if (hasLowerDeck) addGeometry(createSurfaceBelowDeck(undersideDepth + LOWER_DECK.roadwayBelowUndersideM), concrete);

  for (const [from, to] of segmentsOf(distancesAlongDeck)) {
    for (const side of BOTH_SIDES) {
      const startOfPiece = (heightAboveDeck: number) => deck.at(from, side * edgeOffset, heightAboveDeck);
      const addBeamAlongEdge = (heightAboveDeck: number, width: number, depth: number, material: Material) =>
        addBeam(startOfPiece(heightAboveDeck), deck.at(to, side * edgeOffset, heightAboveDeck), width, depth, material);

      // The axis lies half a girder's height below the deck line, 0.775 m for a road bridge.
      addBeamAlongEdge(-kind.girderM / 2, kind.girderM, 0.46, concrete);
      if (hasLowerDeck) addBeamAlongEdge(-LOWER_DECK.girdersBelowUpperRoadwayM, 1, 0.72, concrete);

      // The middle of a piece decides for its whole length. On a lane, the railing and post are
      // left out but the girders above stay.
      const [x, y, z] = deck.at((from + to) / 2, side * edgeOffset);
      // Some mapped carriageways are wider than their bridge. A railing would stand on them.
      if (isLane(x, z, y)) continue;
      addBeamAlongEdge(RAILING.topM, 0.15, 0.18, steel);
      // Each piece has a post at its start only, as the next piece supplies the one at its end.
      const [postFoot, postTop] = [startOfPiece(RAILING.footM), startOfPiece(RAILING.topM)];
      addBeam(postFoot, postTop, 0.15, 0.18, steel);
    }
  }
  return { points, heights };
}

function addPiers({
  deck,
  banks: [near, farBank],
  width,
  edgeOffset,
  kind,
  materials: { concrete },
  addBeam,
}: BridgeSite): void {
  // Piers stand in the middle of equal shares of the water, so none is on a bank. For 200 m and a
  // spacing of 58 m there are 3, at about 33, 100 and 167 m from the near bank. Narrower water
  // gets one in the middle.
  const count = Math.max(1, Math.floor((farBank - near) / kind.pierEveryM));
  for (let pier = 0; pier < count; pier++) {
    const along = near + ((pier + 0.5) * (farBank - near)) / count;
    const addColumn = (offset: number, width: number, depth: number) => {
      // The top reaches 0.08 m above the bottom of the girders to leave no gap. The foot goes down
      // to a height of -2 m, or lower where needed to make the column at least 2 m long.
      const top = deck.at(along, offset, -kind.girderM + 0.08);
      addBeam(top, [top[0], Math.min(-2, top[1] - 2), top[2]], width, depth, concrete);
    };
    if (kind === FOOTBRIDGE) {
      addColumn(0, 1.38, 1.38);
      continue;
    }
    // A road bridge rests on two columns joined by a crossbeam, while a footbridge has a single
    // column.
    for (const side of BOTH_SIDES) addColumn(side * 0.23 * width, 2.4, 3);
    addBeam(
      deck.at(along, -0.92 * edgeOffset, -kind.girderM),
      deck.at(along, 0.92 * edgeOffset, -kind.girderM),
      1.5,
      1.7,
      concrete,
    );
  }
}

function addLampPosts({
  deck,
  start,
  end,
  width,
  edgeOffset,
  kind,
  materials: { steel },
  moveOffLanes,
  addBeam,
  addRod,
}: BridgeSite): SoftLightSource[] {
  // Starts half a spacing in, so that the lamps sit evenly: a range of 0 to 200 m with a spacing
  // of 46 m has lamps at 23, 69, 115 and 161 m.
  return range(start + kind.lampEveryM / 2, end, kind.lampEveryM).map((along) => {
    const footOffset = moveOffLanes(along, -0.93 * edgeOffset);
    // The foot is on the negative side, so adding the arm's length brings the lamp back over the
    // deck. For a width of 20 m the foot is at about -9.07 m and the lamp at -7.42 m, unless a
    // lane moves both outward.
    const lampOffset = footOffset + Math.min(1.65, 0.3 * width);
    const top = deck.at(along, footOffset, kind.poleM);
    addRod(deck.at(along, footOffset), top, 0.23, steel);
    addBeam(top, deck.at(along, lampOffset, kind.poleM - 0.18), 0.22, 0.26, steel);
    return { position: deck.at(along, lampOffset, kind.poleM - 0.2), color: STREET_LIGHT.color };
  });
}
