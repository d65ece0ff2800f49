import type { Material } from 'three';
import { evenlySpaced, rangeInclusive, segmentsOf } from '../../../core/plan';
import { lerpPoint, type Point } from '../../../scene/blocks/geometry/merged-shapes';
import { BOTH_SIDES } from '../../../scene/blocks/geometry/scene-objects';
import { buildRibbonGeometry } from '../../../scene/blocks/geometry/surface-geometry';
import type { BridgeMemberTools, DeckLine } from './bridge-deck';

/** Colours of each kind of structure, and of its glow at night. */
export const SIGNATURE_COLOURS = {
  dazhi: { color: 0xdad7c8, emissive: 0xffdab0 },
  rainbow: { color: 0xc04438, emissive: 0xff724d },
  'arch-m1': { color: 0xa3a1a8, emissive: 0xc88aff },
  'arch-m2': { color: 0x8eab98, emissive: 0x6dacf9 },
  suspension: { color: 0xc69a73, emissive: 0xffca82 },
  'double-arch': { color: 0xb9b6a8, emissive: 0xdab6ff },
  eye: { color: 0xe8eee6, emissive: 0xc7f2ff },
};
export type SignatureStyle = keyof typeof SIGNATURE_COLOURS;

/** Returns an offset from the middle of the deck, moved outward until it is clear of traffic lanes. */
export type MoveOffLanes = (along: number, offset: number) => number;

/** The stretch of deck above which a structure is built, from `start` to `end` metres along it. */
export type StructureSite = BridgeMemberTools & {
  deck: DeckLine;
  start: number;
  end: number;
  width: number;
  material: Material;
  plaza: Material;
  moveOffLanes: MoveOffLanes;
  addAccentLight(place: Point): void;
};

type ArchOrCable = {
  riseM(spanM: number): number;
  thicknessM: number;
  hangerThicknessM: number;
  /** One arch above the middle of the deck instead of one on each side. */
  isSingle?: boolean;
  /** A suspension cable between two towers instead of an arch. */
  isSuspension?: boolean;
  /** The arches lean inward. */
  isLeaning?: boolean;
  hasCrossedHangers?: boolean;
};
const SLENDER = { thicknessM: 0.65, hangerThicknessM: 0.17 };
const HEAVY = { thicknessM: 1.22, hangerThicknessM: 0.24, riseM: (spanM: number) => Math.min(26, 0.17 * spanM) };
const ARCH_PIECES = 24;

export const SIGNATURE_STRUCTURES: Record<SignatureStyle, (site: StructureSite) => void> = {
  dazhi: buildPylon,
  eye: buildEyePlatform,
  rainbow: (site) => buildArchesOrCables(site, { ...SLENDER, riseM: () => 13, isSingle: true }),
  suspension: (site) => buildArchesOrCables(site, { ...SLENDER, riseM: () => 8, isSuspension: true }),
  'arch-m1': (site) => buildArchesOrCables(site, HEAVY),
  'arch-m2': (site) =>
    buildArchesOrCables(site, { ...HEAVY, riseM: () => 35, isLeaning: true, hasCrossedHangers: true }),
  'double-arch': (site) => buildArchesOrCables(site, HEAVY),
};

/** Builds one inclined pylon with a fan of stay cables over the river and back-stays behind it. */
function buildPylon({ deck, start, end, width, material, addBeam, addRod, addAccentLight }: StructureSite): void {
  const foot = deck.at(end - 7);
  const top = deck.at(end + 13, 0, 47);
  const pointOnPylon = (shareToTop: number) => lerpPoint(foot, top, shareToTop);
  addBeam([foot[0], -0.7, foot[2]], top, 5.4, 5.8, material);
  for (const side of BOTH_SIDES) {
    for (let cable = 1; cable <= 10; cable++) {
      const distanceFromPylon = (end - start) * (0.13 + 0.074 * cable);
      const anchor = deck.at(end - distanceFromPylon, side * 0.39 * width, 0.4);
      const shareToTop = 0.63 + 0.033 * cable;
      addRod(anchor, pointOnPylon(shareToTop), 0.31, material);
    }
    for (const distanceBehind of [16, 30, 52]) {
      const anchor = deck.at(end + distanceBehind, side * 0.37 * width, 0.4);
      addRod(anchor, top, 0.27, material);
    }
  }
  for (let light = 1; light < 7; light++) addAccentLight(pointOnPylon(light / 7));
}

/** Builds the platform and railings where the footbridge widens in the shape of an eye over the middle of the river. */
function buildEyePlatform({
  deck,
  start,
  end,
  width,
  material,
  plaza,
  addRod,
  addGeometry,
  addAccentLight,
}: StructureSite): void {
  const sections = rangeInclusive(0, Math.PI, Math.PI / 20).map((angle) => ({
    along: (start + end) / 2 - 18 * Math.cos(angle),
    halfWidth: width / 2 + 6 * Math.sin(angle),
  }));
  const middle = sections.map(({ along }) => deck.at(along, 0, 0.035));
  const widths = sections.map(({ halfWidth }) => 2 * halfWidth);
  addGeometry(
    buildRibbonGeometry(
      middle.map(([x, , z]) => [x, z]),
      widths,
      middle.map(([, y]) => y),
    ),
    plaza,
  );
  for (const side of BOTH_SIDES) {
    const rail = sections.map(({ along, halfWidth }) => deck.at(along, side * halfWidth, 0.6));
    for (let j = 1; j < rail.length; j++) {
      addRod(rail[j - 1], rail[j], 0.35, material);
      if (j % 3 === 0) addAccentLight(rail[j]);
    }
  }
}

function buildArchesOrCables(site: StructureSite, shape: ArchOrCable): void {
  const { start, end, width, moveOffLanes } = site;
  const distancesAlongDeck = evenlySpaced(start, end, ARCH_PIECES);
  if (shape.isSingle) {
    buildArchOrCable(site, shape, distancesAlongDeck, 0);
    return;
  }
  for (const side of BOTH_SIDES) {
    const clearOffsets = distancesAlongDeck.map((along) => Math.abs(moveOffLanes(along, side * 0.44 * width)));
    const widestOffset = Math.max(...clearOffsets);
    buildArchOrCable(site, shape, distancesAlongDeck, side * widestOffset);
  }
}

// Return the height as a share of the full rise. `position` runs from 0 at one end to 1 at the other.
const archHeightAt = (position: number): number => 4 * position * (1 - position);
const cableHeightAt = (position: number): number => 0.3 + 0.7 * (2 * position - 1) ** 2;

/** Builds one arch or suspension cable with its hangers, `offset` metres to the right of the deck's middle. */
function buildArchOrCable(
  site: StructureSite,
  { riseM, thicknessM, hangerThicknessM, isSuspension, isLeaning, hasCrossedHangers }: ArchOrCable,
  distancesAlongDeck: readonly number[],
  offset: number,
): void {
  const { deck, start, end, material, addRod, addAccentLight } = site;
  const rise = riseM(end - start);
  const curve = distancesAlongDeck.map((along, i) => {
    const position = i / ARCH_PIECES;
    const heightShare = isSuspension ? cableHeightAt(position) : archHeightAt(position);
    const leaningOffset = isLeaning ? offset * (1 - 0.3 * heightShare) : offset;
    return deck.at(along, leaningOffset, 0.6 + rise * heightShare);
  });
  for (const [from, to] of segmentsOf(curve)) addRod(from, to, thicknessM, material);
  for (let i = 3; i < ARCH_PIECES; i += 3) {
    const footIndex = hasCrossedHangers ? crossedHangerFoot(i) : i;
    const hangerFoot = deck.at(distancesAlongDeck[footIndex], offset, 0.3);
    addRod(hangerFoot, curve[i], hangerThicknessM, material);
    addAccentLight(curve[i]);
  }
  if (isSuspension) addCableTowers(site, offset, rise + 1);
}

function addCableTowers({ deck, start, end, material, addBeam }: StructureSite, offset: number, height: number): void {
  for (const along of [start, end])
    addBeam(deck.at(along, offset, -0.2), deck.at(along, offset, height), 0.68, 0.68, material);
}

/**
 * Returns the index of a slanted hanger's foot. Neighbouring hangers slant in opposite directions, so that they cross.
 */
const crossedHangerFoot = (topIndex: number): number => (topIndex % 2 === 0 ? topIndex + 2 : topIndex - 2);
