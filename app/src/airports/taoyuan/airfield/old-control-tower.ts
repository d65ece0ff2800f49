/*
 * Stacks storeys cut from scaled copies of one mapped outline, then rings the cab with leaning
 * glass panes. Heights are shares of the tower's height, so the body stretches with it while the
 * mast's length and the strips' width stay fixed. Shapes are queued first, and `finish()` has to
 * come last because it returns the meshes that get tagged.
 */
import { DoubleSide, type Object3D } from 'three';
import { distance, type PlanPoint, scaleAbout } from '../../../core/plan';
import { createMergedShapes, type Point } from '../../../scene/blocks/geometry/merged-shapes';
import type { SceneFeature } from '../../../scene/contracts/scene-data';
import { paletteMaterial, tagForNight } from '../palette';

export const OLD_TOWER_NAME = '舊塔台';

// Only the outline of the tower's head is mapped; the rest is estimated. `from` and `to` are shares of the tower's
// height, and scales apply to that outline.
const SHAFT = { scale: 0.52, to: 0.74 };
/**
 * Starts below the shaft's top at 0.74, so the two overlap without a gap. The scale is (0.52 + 1)
 * / 2 = 0.76.
 */
const COLLAR = { from: 0.7, to: 0.76, scale: (SHAFT.scale + 1) / 2 };
const GALLERY = { from: 0.76, to: 0.8 };
const CAB = { from: 0.82, to: 0.93, footScale: 0.72, topScale: 0.86 };
const CAB_CORE_SCALE = CAB.topScale * 0.3;
const ROOF = { to: 0.96, scale: 0.92 };
const WINDOW_STRIP = { width: 1.1, from: 0.06, to: 0.68 };
const WINDOW_GLOW = 0.2;
const MAST = { width: 0.3, above: 5 };

/** Builds the previous control tower: a slim shaft below a wide head with a glazed control room. */
export function buildOldControlTower(group: Object3D, { id, points = [], center, height = 0 }: SceneFeature): void {
  const [x, z] = center;
  const scaleOutline = (scale: number) => scaleAbout(points, center, scale);
  const shapes = createMergedShapes(group);
  const { box, quad } = shapes;
  const wall = paletteMaterial(0xd3d2ca, { roughness: 0.92 });
  const glass = tagForNight(paletteMaterial(0x3f5c68, { roughness: 0.3, side: DoubleSide }), {
    nightGlow: WINDOW_GLOW,
    glazingNightGlow: WINDOW_GLOW,
    glazingOpacity: 0.8,
  });

  const addStorey = (outlineScale: number, fromShare: number, toShare: number) =>
    shapes.slab(scaleOutline(outlineScale), fromShare * height, toShare * height, wall);
  addStorey(SHAFT.scale, 0, SHAFT.to);
  addStorey(COLLAR.scale, COLLAR.from, COLLAR.to);
  addStorey(1, GALLERY.from, GALLERY.to);
  addStorey(CAB.footScale, GALLERY.to, CAB.from);
  addStorey(CAB_CORE_SCALE, CAB.from, CAB.to);
  addStorey(ROOF.scale, CAB.to, ROOF.to);

  const [foot, top] = [scaleOutline(CAB.footScale), scaleOutline(CAB.topScale)];
  const [low, high] = [CAB.from * height, CAB.to * height];
  const atHeight = ([px, pz]: PlanPoint, y: number): Point => [px, y, pz];
  // Both rings come from the same outline, so index i is the same corner in each. The remainder
  // closes the ring: of four corners, the last pane joins 3 to 0.
  foot.forEach((corner, i) => {
    const next = (i + 1) % foot.length;
    quad(atHeight(corner, low), atHeight(foot[next]!, low), atHeight(top[next]!, high), atHeight(top[i]!, high), glass);
  });

  // Needs at least one outline point. If that point is 10 m out, the shaft's corner is at 5.2 m
  // and the strips are centred at about 5.1 m.
  const radius = (SHAFT.scale * distance(points[0]!, center)) / 1.02;
  const strip = (WINDOW_STRIP.to - WINDOW_STRIP.from) * height;
  for (let side = 0; side < 4; side++) {
    const turn = (side * Math.PI) / 2;
    const [wx, wz] = [x + radius * Math.cos(turn), z + radius * Math.sin(turn)];
    // Placed by its centre: on a 50 m tower the strip is 31 m long, centred at 18.5 m.
    box(0.5, strip, WINDOW_STRIP.width, wx, WINDOW_STRIP.from * height + strip / 2, wz, glass, -turn);
  }
  box(MAST.width, MAST.above, MAST.width, x, ROOF.to * height + MAST.above / 2, z, wall);

  for (const mesh of shapes.finish()) mesh.userData['featureId'] = id;
}
