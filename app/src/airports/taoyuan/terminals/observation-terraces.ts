/*
 * Builds a terrace as a deck slab with a glass railing around its whole outline, plus a support
 * and steps where the feature calls for them. The group is placed in Terminal 2's frame, so the
 * outline is converted into that frame first. All heights follow from the deck's underside, except
 * those of the steps, which are fixed.
 */
import { DoubleSide, Group, type Object3D } from 'three';
import { createMergedShapes } from '../../../scene/blocks/geometry/merged-shapes';
import type { SceneFeature } from '../../../scene/contracts/scene-data';
import { paletteMaterial, tagForNight } from '../palette';
import { outlineEdges } from './outline-walls';
import { placeInTerminalFrame, sceneToTerminal } from './terminal-frames';

/** The model of Terminal 2 contains these terraces. Their mapped outlines only make them selectable. */
const DRAWN_WITH_TERMINAL = new Set(['OSM-256728260', 'OSM-618029527']);
const LOWER_DECK_ID = 'OSM-1222882827';
const STEPPED_ID = 'T2-NORTH-OBSERVATION-LOWER';

// Metres.
const DECK = { lowerY: 21.3, upperY: 23.6, thickness: 0.4 };
/**
 * The steps bridge the 2.3 m between the two decks: 10 × 0.23. They stand on the lower deck's top,
 * 21.3 + 0.4 = 21.7, so these values must change together with DECK.
 */
const STEPS = { count: 10, x: -2, firstZ: -170.8, run: 0.7, rise: 0.23, width: 6, depth: 0.75, foot: 21.7 };
/**
 * Heights count from the deck's underside. The glass spans 0.4 to 1.6 m and so begins on the
 * deck's top, while the posts begin at 0.3 m, inside the slab.
 */
const RAILING = { glassHeight: 1.2, glassDepth: 0.07, y: 1, railY: 1.65, postHeight: 1.4, post: 0.08, every: 2.5 };

/** Builds an outdoor deck on Terminal 2 with a glass railing. */
export function buildObservationTerrace(group: Object3D, feature: SceneFeature): void {
  if (DRAWN_WITH_TERMINAL.has(feature.id)) return;
  const terrace = placeInTerminalFrame(new Group(), 'T2');
  terrace.name = `${feature.name ?? feature.id} · 戶外露台與玻璃欄杆`;
  group.add(terrace);
  const support = paletteMaterial(0xcbd0d4, { roughness: 0.75 });
  const deck = paletteMaterial(0xb7bec7, { roughness: 0.75, metalness: 0.2 });
  const rail = paletteMaterial(0x85929c, { roughness: 0.75, metalness: 0.3 });
  const glass = tagForNight(paletteMaterial(0x526e82, { roughness: 0.3, side: DoubleSide }), { nightGlow: 0.3 });

  const shapes = createMergedShapes(terrace);
  const outline = (feature.points ?? []).map(([x, z]) => sceneToTerminal('T2', x, z));
  const isLower = feature.id === LOWER_DECK_ID || feature.terrace_level === 'lower';
  const y = isLower ? DECK.lowerY : DECK.upperY;
  const { platformBase } = feature;
  shapes.slab(outline, y, y + DECK.thickness, deck);
  // A base of 0 is valid, so only a missing one leaves out the support.
  if (platformBase !== undefined) shapes.slab(outline, platformBase, y, support);
  if (feature.id === STEPPED_ID) {
    for (let step = 0; step < STEPS.count; step++) {
      // Each step is a block down to the foot. The first is 2.3 m high and ends level with the
      // upper deck's top at 24 m, the last is 0.23 m high.
      const height = (STEPS.count - step) * STEPS.rise;
      const z = STEPS.firstZ - STEPS.run * step;
      shapes.box(STEPS.width, height, STEPS.depth, STEPS.x, STEPS.foot + height / 2, z, deck);
    }
  }
  for (const edge of outlineEdges(outline)) {
    const { length, yaw } = edge;
    const [x, z] = edge.toWorld(length / 2);
    shapes.box(length, RAILING.glassHeight, RAILING.glassDepth, x, y + RAILING.y, z, glass, yaw);
    shapes.box(length, 0.08, 0.1, x, y + RAILING.railY, z, rail, yaw);
    // No post is placed at the far end, because the next edge starts with one there. An edge of 6
    // m gets posts at 0, 2.5 and 5 m.
    for (let at = 0; at < length; at += RAILING.every) {
      const [postX, postZ] = edge.toWorld(at);
      shapes.box(RAILING.post, RAILING.postHeight, RAILING.post, postX, y + RAILING.y, postZ, rail);
    }
  }
  for (const mesh of shapes.finish()) {
    mesh.userData.featureId = feature.id;
    if (mesh.material === glass) mesh.castShadow = false;
  }
}
