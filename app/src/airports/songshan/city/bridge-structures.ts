import type { Material } from 'three';
import { rangeInclusive } from '../../../core/plan';
import type { Point } from '../../../scene/blocks/geometry/merged-shapes';
import { buildRibbonGeometry } from '../../../scene/blocks/geometry/surface-geometry';
import { BOTH_SIDES } from '../build-tools';
import type { BridgeMembers, DeckLine } from './bridge-deck';

/** What a bridge is known by: the colour of its structure, and the glow of that at night. */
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

/** How far aside something stands that should stand `aside` metres from the middle of the deck. */
export type BesideLanes = (along: number, aside: number) => number;

/** The stretch of a deck that carries the structure, from `start` to `end` metres along it. */
export type StructureSite = BridgeMembers & {
  deck: DeckLine;
  start: number;
  end: number;
  width: number;
  material: Material;
  plaza: Material;
  besideLanes: BesideLanes;
  accent(place: Point): void;
};

type Arch = {
  riseM(spanM: number): number;
  ribM: number;
  hangerM: number;
  /** One plane over the middle of the deck, in place of one on each side. */
  single?: boolean;
  /** A cable between towers. */
  hanging?: boolean;
  /** The arches lean inward, and their hangers cross. */
  leaning?: boolean;
};
const SLENDER = { ribM: 0.65, hangerM: 0.17 };
const HEAVY = { ribM: 1.22, hangerM: 0.24, riseM: (spanM: number) => Math.min(26, 0.17 * spanM) };
const ARCH_PIECES = 24;

export const SIGNATURE_STRUCTURES: Record<SignatureStyle, (site: StructureSite) => void> = {
  dazhi: buildPylon,
  eye: buildEye,
  rainbow: (site) => buildArches(site, { ...SLENDER, riseM: () => 13, single: true }),
  suspension: (site) => buildArches(site, { ...SLENDER, riseM: () => 8, hanging: true }),
  'arch-m1': (site) => buildArches(site, HEAVY),
  'arch-m2': (site) => buildArches(site, { ...HEAVY, riseM: () => 35, leaning: true }),
  'double-arch': (site) => buildArches(site, HEAVY),
};

/** One inclined pylon with a fan of stays over the river and back-stays behind it. */
function buildPylon({ deck, start, end, width, material, beam, rod, accent }: StructureSite): void {
  const anchor = deck.at(end - 7);
  const top = deck.at(end + 13, 0, 47);
  const onPylon = (share: number): Point => {
    const [x, y, z] = anchor.map((from, axis) => from + (top[axis] - from) * share);
    return [x, y, z];
  };
  beam([anchor[0], -0.7, anchor[2]], top, 5.4, 5.8, material);
  for (const side of BOTH_SIDES) {
    for (let k = 1; k <= 10; k++) {
      const foot = deck.at(end - (end - start) * (0.13 + 0.074 * k), side * 0.39 * width, 0.4);
      rod(foot, onPylon(0.63 + 0.033 * k), 0.31, material);
    }
    for (const behind of [16, 30, 52]) rod(deck.at(end + behind, side * 0.37 * width, 0.4), top, 0.27, material);
  }
  for (let k = 1; k < 7; k++) accent(onPylon(k / 7));
}

/** The footbridge widens to a lens over the middle of the river. */
function buildEye({ deck, start, end, width, material, plaza, rod, surface, accent }: StructureSite): void {
  const sections = rangeInclusive(0, Math.PI, Math.PI / 20).map((angle) => ({
    along: (start + end) / 2 - 18 * Math.cos(angle),
    half: width / 2 + 6 * Math.sin(angle),
  }));
  const middle = sections.map(({ along }) => deck.at(along, 0, 0.035));
  const widths = sections.map(({ half }) => 2 * half);
  surface(
    buildRibbonGeometry(
      middle.map(([x, , z]) => [x, z]),
      widths,
      middle.map(([, y]) => y),
    ),
    plaza,
  );
  for (const side of BOTH_SIDES) {
    const rail = sections.map(({ along, half }) => deck.at(along, side * half, 0.6));
    for (let j = 1; j < rail.length; j++) {
      rod(rail[j - 1], rail[j], 0.35, material);
      if (j % 3 === 0) accent(rail[j]);
    }
  }
}

function buildArches(site: StructureSite, { riseM, ribM, hangerM, single, hanging, leaning }: Arch): void {
  const { deck, start, end, width, material, besideLanes, beam, rod, accent } = site;
  const rise = riseM(end - start);
  const along = (k: number) => start + ((end - start) * k) / ARCH_PIECES;
  for (const side of single ? [0] : BOTH_SIDES) {
    const reach = rangeInclusive(0, ARCH_PIECES, 1).map((k) => Math.abs(besideLanes(along(k), side * 0.44 * width)));
    const offset = side * Math.max(...reach);
    const rib = rangeInclusive(0, ARCH_PIECES, 1).map((k) => {
      const share = k / ARCH_PIECES;
      const height = hanging ? 0.3 + 0.7 * (2 * share - 1) ** 2 : 4 * share * (1 - share);
      return deck.at(along(k), leaning ? offset * (1 - 0.3 * height) : offset, 0.6 + rise * height);
    });
    for (let k = 1; k <= ARCH_PIECES; k++) rod(rib[k - 1], rib[k], ribM, material);
    for (let k = 3; k < ARCH_PIECES; k += 3) {
      const crossed = k % 2 === 0 ? k + 2 : k - 2;
      rod(deck.at(along(leaning ? crossed : k), offset, 0.3), rib[k], hangerM, material);
      accent(rib[k]);
    }
    if (!hanging) continue;
    for (const at of [start, end]) beam(deck.at(at, offset, -0.2), deck.at(at, offset, rise + 1), 0.68, 0.68, material);
  }
}
