/*
 * Compares each aircraft close up with the simplified form that the LOD manager shows from afar. A
 * small software rasteriser draws both into grids of colours, so no GPU is needed. Two models of a
 * family are used: the first makes the shared distant shape, and the second, with another fin
 * colour, is pictured before and after it joins the scene. The pictures are then compared by their
 * colours, fin cells and windows.
 */
import { Color, Group, type Mesh, type MeshStandardMaterial, PerspectiveCamera, Vector3 } from 'three';
import { expect, test } from 'vitest';
import type { RenderProfile } from '../scene/contracts/render-profile';
import { updateAircraftLights } from './aircraft-lights';
import { type AircraftModel, buildAircraftModel } from './aircraft-model';
import { updateAircraftEngines } from './engines/fans';
import type { AircraftFamily } from './types/families';
import { aircraftProfiles } from './types/profiles';
import { createVisualLodManager } from './visual-lod';

const [OWN_FIN, OTHER_FIN] = [0xff00ff, 0x00ff00];
const CELL_M = 0.15;
/**
 * With cells of 0.15 m the picture is 90 m wide and high, enough only for models within 45 m of
 * the origin to either side.
 */
const CELLS = 600;
const DARK_GLASS = 0x182c40;
/**
 * Negative, so that they cannot equal a colour, which is at least 0. The pictures therefore need
 * signed integers.
 */
const [NOTHING, LAMP] = [-1, -2]; // in place of a colour
/**
 * Each view returns across, up and depth, where a greater depth is nearer to the viewer.
 */
const VIEWS = { side: ({ x, y, z }: Vector3) => [x, y, z], front: ({ x, y, z }: Vector3) => [-z, y, x] };

/** Builds a model in flight, with the fin in an airline's colour. */
function aircraft(family: AircraftFamily, finColour: number): AircraftModel {
  const model = buildAircraftModel(family);
  const fin = model.getObjectByName('Airline vertical tail') as Mesh<never, MeshStandardMaterial[]>;
  if (!model.userData.profile.cargo) for (const { color } of fin.material) color.set(finColour);
  for (let i = 0; i < 20; i++) updateAircraftEngines(model, { dt: 0.1 }); // turns the propellers
  return model;
}

/** Draws a model without light and perspective. Returns the visible colours. */
function picture(model: AircraftModel, view: keyof typeof VIEWS): Int32Array {
  const colours = new Int32Array(CELLS ** 2).fill(NOTHING);
  const depths = new Float32Array(CELLS ** 2).fill(-Infinity);
  const corners = [new Vector3(), new Vector3(), new Vector3()] as const;
  const colour = new Color();
  model.updateMatrixWorld(true);
  // Cancels the model's own place in the scene, so near and distant pictures line up.
  const toModel = model.matrixWorld.clone().invert();
  model.traverseVisible((part) => {
    if (!('isMesh' in part)) return;
    const { geometry, material, matrixWorld } = part as Mesh;
    const { index, attributes, groups } = geometry;
    const { position, color } = attributes;
    const place = toModel.clone().multiply(matrixWorld);
    // Without a list of materials the groups are ignored and the geometry is drawn once as a
    // whole.
    const whole = { start: 0, count: (index ?? position).count, materialIndex: 0 };
    for (const { start, count, materialIndex = 0 } of Array.isArray(material) ? groups : [whole]) {
      const paint = [material].flat()[materialIndex] as MeshStandardMaterial;
      if (!paint.visible || !paint.color || paint.opacity < 0.5) continue; // transparent, or the glare of a lamp
      // A material without `emissive` gives NaN here, which is not above 0.5, so it counts as
      // unlit.
      const shines = paint.emissive?.r * paint.emissiveIntensity > 0.5;
      for (let i = start; i < start + count; i += 3) {
        const first = index?.getX(i) ?? i;
        corners.forEach((corner, k) => {
          corner.fromBufferAttribute(position as never, index?.getX(i + k) ?? i + k).applyMatrix4(place);
          const [across, up, depth] = VIEWS[view](corner);
          // Moves the origin to column 300 and row 200, which leaves more room above the model
          // than below. A point 30 m along and 3 m up lands at column 500, row 220.
          corner.set(across / CELL_M + CELLS / 2, up / CELL_M + CELLS / 3, depth);
        });
        colour.copy(paint.color);
        // The first corner's colour is used for the whole triangle, without blending.
        if (paint.vertexColors) colour.multiply(new Color().fromBufferAttribute(color as never, first));
        const seen = shines ? LAMP : colour.getHex();
        fill(corners, (cell, depth) => {
          // Keeps the nearest surface whatever the drawing order. At equal depth the one drawn
          // first stays.
          if (depth <= depths[cell]) return;
          depths[cell] = depth;
          colours[cell] = seen;
        });
      }
    }
  });
  return colours;
}

function fill([a, b, c]: readonly [Vector3, Vector3, Vector3], draw: (cell: number, depth: number) => void): void {
  const area = (b.x - a.x) * (c.y - a.y) - (c.x - a.x) * (b.y - a.y);
  // A triangle seen edge-on covers nothing, and would cause a division by zero below.
  if (area === 0) return;
  for (let y = Math.ceil(Math.min(a.y, b.y, c.y)); y <= Math.max(a.y, b.y, c.y); y++) {
    for (let x = Math.ceil(Math.min(a.x, b.x, c.x)); x <= Math.max(a.x, b.x, c.x); x++) {
      // `toB` and `toC` are the weights of corners b and c. For corners (0,0), (4,0) and (0,4) the
      // area term is 16, and the point (1,2) gets 0.25 and 0.5, which leaves 0.25 for a. Dividing
      // by the signed area makes both windings work, so back faces are drawn too.
      const toB = ((x - a.x) * (c.y - a.y) - (c.x - a.x) * (y - a.y)) / area;
      const toC = ((b.x - a.x) * (y - a.y) - (x - a.x) * (b.y - a.y)) / area;
      if (toB >= 0 && toC >= 0 && toB + toC <= 1) draw(y * CELLS + x, a.z + toB * (b.z - a.z) + toC * (c.z - a.z));
    }
  }
}

function look(model: AircraftModel) {
  // Night comes first so that the model is left in its daytime state.
  updateAircraftLights(model, { night: true });
  const night = picture(model, 'side');
  updateAircraftLights(model, { night: false });
  return { night, side: picture(model, 'side'), front: picture(model, 'front') };
}

/** Returns the share of cells of the near image that differ in the distant one. */
function difference(near: Int32Array, far: Int32Array): number {
  // Markers must match exactly. Colours may differ by up to 40 of 255 in each channel, so slight
  // changes of shade do not count.
  const isOther = (one: number, other: number) =>
    one < 0 || other < 0
      ? one !== other
      : [16, 8, 0].some((k) => Math.abs(((one >> k) & 255) - ((other >> k) & 255)) > 40);
  return (
    near.reduce((sum, colour, i) => sum + Number(isOther(colour, far[i])), 0) / near.filter((c) => c !== NOTHING).length
  );
}

const amount = (colours: Int32Array, wanted: number) => colours.filter((colour) => colour === wanted).length;

const families = (Object.keys(aircraftProfiles) as AircraftFamily[]).filter((family) => family !== 'Unknown');
test.each(families)(
  '%s has the same colours and lit windows from afar, and nothing solid in its propellers',
  (family) => {
    const root = new Group();
    const camera = new PerspectiveCamera(45, 1.5);
    const profile = () => ({}) as RenderProfile;
    const lod = createVisualLodManager({ root, camera, profile, height: () => 800, clock: () => 0 });
    let now = 0;
    const step = () => lod.update((now += 500));

    const first = aircraft(family, OTHER_FIN); // all models share the simplified shape that is made from this one
    // Lit when the shared shape is made, so that night lighting baked into it would show in the
    // second model's daytime picture.
    updateAircraftLights(first, { night: true });
    const { length, span } = first.userData.profile;
    // At 20 times its size, with a 45° view and a height of 800, the aircraft covers 800 / (2 ×
    // tan 22.5° × 20) ≈ 48 px.
    camera.position.z = 20 * Math.max(length, span); // 48 px
    camera.updateMatrixWorld();
    root.add(first);
    step();

    const model = aircraft(family, OWN_FIN);
    // Must be taken before the model joins the scene, as the next step replaces its near form.
    const near = look(model);
    root.add(model);
    step();
    const far = look(model);
    expect(lod.stats.far).toBe(2);
    lod.dispose();

    expect(difference(near.side, far.side)).toBeLessThan(0.05);
    expect(difference(near.front, far.front)).toBeLessThan(0.08);
    // The first model's fin colour must not be stored in the shape that both use.
    expect(amount(far.side, OTHER_FIN)).toBe(0);
    expect(Math.abs(amount(far.side, OWN_FIN) - amount(near.side, OWN_FIN))).toBeLessThan(5);
    for (const [view, window] of [
      ['side', DARK_GLASS],
      ['night', LAMP],
    ] as const) {
      const wanted = amount(near[view], window); // narrow windows may be missed by the cells of the image
      // If the near picture has no such cells, `wanted &&` yields 0 and the distant one may have
      // none either. With 100 cells, a difference of 40 is accepted.
      expect(Math.abs(amount(far[view], window) - wanted)).toBeLessThanOrEqual(wanted && 5 + 0.35 * wanted);
    }
  },
);
