// @vitest-environment happy-dom
import type { Mesh, MeshStandardMaterial } from 'three';
import { beforeEach, expect, test, vi } from 'vitest';
import type { AirlineBrand } from '../../flights/airline-brands';
import { finishNow } from '../../scene/blocks/geometry/sliced-build';
import { buildAircraftModel } from '../aircraft-model';
import { disposeAircraftModel } from '../placement/model-placement';
import { describeAircraftModel } from '../types/model-description';
import { applyTailLivery } from './tail-livery';
import { fillTransparentBackground, fitTailImage, tailTexture, visibleBox } from './tail-texture';

/**
 * `vi.mock` is moved above the imports, so the map that its factory refers to is lifted there with
 * it.
 */
const brands = vi.hoisted(() => new Map<string, object>());
vi.mock('../../flights/airline-brands', () => ({
  airlineBrandFor: ({ operator_iata }: { operator_iata?: string }) => brands.get(operator_iata ?? '') ?? null,
}));

/**
 * Stands in for the drawing context, so no pixels are drawn. Code that calls any other method on
 * it would throw.
 */
const context = { fillRect: vi.fn(), drawImage: vi.fn() };
beforeEach(() => {
  brands.clear();
  vi.spyOn(HTMLCanvasElement.prototype, 'getContext').mockReturnValue(context as never);
});

const record = { operator_iata: 'QB', model: 'A321' };
/**
 * Replaces the whole brand instead of merging with the previous one, so artwork set by an earlier
 * call is gone. Without a `livery_mode` of 'image' the fin gets a plain colour.
 */
const wear = (brand: Partial<AirlineBrand>) =>
  brands.set('QB', { iata: 'QB', name: 'Quillbay Air', tail_colour: '#102030', actual_tail: true, ...brand });

/** A painted fin: the images on its two sides, and the direction of the right one. */
function paint(model = buildAircraftModel('A321')) {
  applyTailLivery(model, record);
  const fin = model.getObjectByName('Airline vertical tail') as Mesh;
  const [left, right, edge] = fin.material as MeshStandardMaterial[];
  const { position, uv } = fin.geometry.attributes;
  // Takes the second group for the right face, so the groups must be in the same order as the
  // materials.
  const { start, count } = fin.geometry.groups[1];
  const corners = Array.from({ length: count }, (_, i) => start + i);
  // The greatest x is the front of the fin. The artwork's horizontal coordinate there is 0 if the
  // right side is mirrored and 1 if it is readable.
  const foremost = corners.reduce((best, at) => (position.getX(at) > position.getX(best) ? at : best));
  return { model, fin, left, right, edge, rightStartsAt: uv.getX(foremost) };
}

test('paints the fin of an unknown airline in a neutral colour, and repaints it only if the colour changes', () => {
  const plain = paint();
  expect([plain.left.color.getHexString(), plain.left.map, plain.fin.userData['monochrome']]).toEqual([
    'd4dbe0',
    null,
    true,
  ]);
  // The image is given but must be ignored, because the mode is 'plain'.
  wear({ livery_mode: 'plain', tail: '/a.png' });
  paint(plain.model);
  expect([plain.right.color.getHexString(), plain.right.map]).toEqual(['102030', null]);

  // Black serves as a marker: the brand is unchanged, so the key matches and painting stops early.
  // A repaint would bring back 102030.
  plain.right.color.set(0);
  paint(plain.model);
  expect(plain.right.color.getHexString()).toBe('000000');
});

test('frees the texture of an artwork with the last aircraft that uses it', () => {
  wear({ livery_mode: 'image', tail: '/shared.png' });
  // Both fins get the same cached texture, and each uses it on its left and right face, so four
  // materials hold it.
  const [first, second] = [paint(), paint()];
  const freed = vi.fn();
  first.left.map!.addEventListener('dispose', freed);
  disposeAircraftModel(first.model);
  expect(freed).not.toHaveBeenCalled();
  wear({ livery_mode: 'plain' });
  // Repainting releases a texture just as disposal does, and these are its last two users.
  paint(second.model);
  expect(freed).toHaveBeenCalledOnce();
});

// A missing `tail_mirror` counts as mirrored. A picture for the right side is used only if
// mirroring is switched off.
test.each([
  ['mirrored, when nothing is said', {}, true, 0],
  ['readable', { tail_mirror: false }, true, 1],
  ['with a picture of its own', { tail_mirror: false, tail_right: '/right.png' }, false, 1],
])('the right side shows the artwork %s', (_, brand, sameAsLeft, start) => {
  wear({ livery_mode: 'image', tail: '/left.png', ...brand });
  const { left, right, edge, rightStartsAt } = paint();
  expect(left.map).not.toBeNull();
  expect(right.map === left.map).toBe(sameAsLeft);
  // The colour multiplies the texture, so a face with artwork has to be white, while the edge
  // keeps the airline's colour.
  expect([edge.map, edge.color.getHexString(), left.color.getHexString()]).toEqual([null, '102030', 'ffffff']);
  expect(rightStartsAt).toBeCloseTo(start);
});

test('gives a texture the shape of the fin, and requests an image again if it failed to load', async () => {
  // Setting `src` on the fake image stores its error handler here, so the test decides when
  // loading fails.
  let failed = () => {};
  vi.stubGlobal(
    'Image',
    class {
      onerror = () => {};
      set src(_: string) {
        failed = () => this.onerror();
      }
    },
  );
  const texture = tailTexture('/missing.png', '#102030', false, 2)!;
  // The sides have the requested ratio of 2, and 724 × 362 is about as many pixels as 512 × 512.
  expect([texture.image.width, texture.image.height]).toEqual([724, 362]);
  expect(tailTexture('/missing.png', '#102030', false, 2)).toBe(texture);
  failed();
  // The failed texture may leave the cache only after pending promises have run, hence the
  // repeated attempts.
  await vi.waitFor(() => expect(tailTexture('/missing.png', '#102030', false, 2)).not.toBe(texture));
});

test('scales artwork to cover the fin or to fit into it', () => {
  // Covering takes the larger scale, max(200 / 100, 200 / 50) = 4, which gives 400 × 200 and x =
  // (200 - 400) / 2 = -100. Fitting inside takes the smaller one, 2, and centres the height at y =
  // 50.
  expect(fitTailImage(100, 50, 200, 200)).toEqual({ x: -100, y: 0, width: 400, height: 200 });
  expect(fitTailImage(100, 50, 200, 200, 'contain')).toEqual({ x: 0, y: 50, width: 200, height: 100 });
  expect(() => fitTailImage(100, 0, 200, 200)).toThrow('Invalid tail image dimensions');
});

test('paints the transparent background and the soft edge of an artwork, and keeps its inside', () => {
  const width = 40;
  const pixels = new Uint8ClampedArray(width * width * 4);
  const at = (x: number, y: number) => [...pixels.subarray(4 * (y * width + x), 4 * (y * width + x) + 4)];
  for (let y = 10; y < 30; y++) for (let x = 10; x < 30; x++) pixels.set([200, 0, 0, 255], 4 * (y * width + x));
  expect(visibleBox(pixels, width)).toEqual({ x: 10, y: 10, width: 20, height: 20 });

  const ground = [0x10, 0x20, 0x30, 255];
  expect(finishNow(fillTransparentBackground(pixels, width, '#102030'))).toBe(true);
  // The outermost ring of the square is painted over although it was opaque, because it counts as
  // the soft edge. One pixel further in, the red must survive.
  expect([at(0, 0), at(10, 20), at(29, 20), at(20, 10), at(20, 29)]).toEqual(Array(5).fill(ground));
  for (const [x, y] of [
    [11, 11],
    [28, 20],
    [20, 28],
  ]) {
    expect(at(x, y)).toEqual([200, 0, 0, 255]);
  }
  expect(finishNow(fillTransparentBackground(pixels, width, '#000000'))).toBe(false); // nothing is transparent any more
});

test('describes which model is drawn, its livery, and the source of its type', () => {
  expect(describeAircraftModel(record, 'ZZZZ')).toEqual({
    family: 'Unknown',
    model: 'A320 CEO 備援模型（機型未辨識）',
    livery: '中性色塗裝',
    source: '—',
  });
  wear({});
  expect(describeAircraftModel({ ...record, model_source: 'Aircraft type database' })).toMatchObject({
    model: 'Airbus A320 CEO 家族 模型',
    livery: 'Quillbay Air 塗裝示意',
    source: '航機機型資料庫',
  });
  // The brand from above is still set, but the camouflage of a military type takes precedence.
  // Without a `model_source`, the record's own `source` is shown unchanged.
  expect(describeAircraftModel({ ...record, source: 'radar' }, 'C130')).toMatchObject({
    livery: '迷彩塗裝示意',
    source: 'radar',
  });
});
