// @vitest-environment happy-dom
import { Vector3 } from 'three';
import { expect, test, vi } from 'vitest';
import type { SceneFeature } from '../contracts/scene-data';
import { scaleBarLength } from '../panels/map-instruments';
import type { SceneContext } from '../start/scene-context';
import { openTestScene } from '../start/scene-context.fixture';
import { createMapLabelPass } from './map-labels';

const feature = (id: string, kind: string, x = 0, more = {}): SceneFeature => ({ id, kind, center: [x, 0], ...more });

/**
 * The feature must already be in the index of the test scene, or reading its centre throws. Label
 * and feature share one id, which is how the pass finds the feature of a label.
 */
function label(context: SceneContext, id: string, type: string): void {
  const [x, z] = context.featureIndex.get(id)!.center;
  context.selection.addMapLabel(id, id, type, new Vector3(x, 0, z));
}

/**
 * The order is that in which the labels were added, not that in which the pass placed them.
 */
const shownLabels = ({ mapLabels }: SceneContext) =>
  mapLabels.filter(({ element }) => element.style.display === 'flex').map(({ id }) => id);

/** Lays the labels out as seen from that far away. */
function seenFrom(context: SceneContext, distance: number, pass = createMapLabelPass(context)): string[] {
  context.camera.position.set(0, 0, distance);
  // Projection uses the inverse of the camera's world matrix, which setting the position alone
  // leaves as it was.
  context.camera.updateMatrixWorld();
  pass();
  return shownLabels(context);
}

test.each([
  { type: 'gate', shownAt: 1340, hiddenAt: 1360 },
  { type: 'parking', shownAt: 2190, hiddenAt: 2210 },
  { type: 'bus', shownAt: 2990, hiddenAt: 3010 },
  { type: 'road', shownAt: 5990, hiddenAt: 6010 },
  { type: 'runway', shownAt: 910, hiddenAt: 890, evenSelected: true },
  { type: 'building', id: 'TOWER', shownAt: 2190, hiddenAt: 2210 },
])(
  'the name of a $type $id shows at $shownAt m, not at $hiddenAt m',
  ({ type, id = type, shownAt, hiddenAt, evenSelected }) => {
    const context = openTestScene([feature(id, type)]);
    label(context, id, type);
    expect(seenFrom(context, shownAt)).toEqual([id]);
    expect(seenFrom(context, hiddenAt)).toEqual([]);

    context.session.selection = { kind: 'feature', id };
    // Selection lifts the maximum distances only. The minimum distance of runways is checked
    // before the selected label is let through, so theirs stays hidden.
    expect(seenFrom(context, hiddenAt)).toEqual(evenSelected ? [] : [id]);
    expect(context.mapLabels[0]!.element.className).toContain('selected');
  },
);

test("of Taichung's many hangars, only close ones and the selected one have labels", () => {
  const context = openTestScene([feature('HANGAR', 'facility')], 'RCMQ');
  label(context, 'HANGAR', 'building');
  // Labels of type `building` have no maximum distance of their own, so what hides this one is the
  // limit for features of kind `facility`, measured from the camera to the label.
  expect(seenFrom(context, 890)).toEqual(['HANGAR']);
  expect(seenFrom(context, 910)).toEqual([]);
  context.session.selection = { kind: 'feature', id: 'HANGAR' };
  expect(seenFrom(context, 910)).toEqual(['HANGAR']);
});

test('of labels that are too close, the first one stays, and the selected one always does', () => {
  const context = openTestScene([]);
  // At 1000 m, a 38° field of view spans about 689 m over 800 px, or roughly 0.86 m per pixel.
  const metresPerPixel = (2 * 1000 * Math.tan((19 * Math.PI) / 180)) / 800;
  const place = (id: string, rightPx: number, downPx: number) =>
    context.selection.addMapLabel(id, id, 'gate', new Vector3(rightPx, -downPx, 0).multiplyScalar(metresPerPixel));
  place('A', 0, 0);
  place('B', 20, 10);
  place('C', 100, 0);
  place('D', 122, 10);
  // Gate labels are 35 px wide, so they collide when less than 35 × 0.6 = 21 px apart sideways and
  // less than 24 px vertically. B is 20 px from A and goes; D is 22 px from C and stays.
  expect(seenFrom(context, 1000)).toEqual(['A', 'C', 'D']);
  const { left, top } = context.mapLabels[3]!.element.style;
  expect([Number.parseFloat(left), Number.parseFloat(top)].map(Math.round)).toEqual([722, 410]);

  context.session.selection = { kind: 'feature', id: 'B' };
  // The selected label is placed before all others, so now A is the one that finds its place
  // taken.
  expect(seenFrom(context, 1000)).toEqual(['B', 'C', 'D']);
});

test('labels are hidden by their category or scenario, or because they are behind the camera', () => {
  const context = openTestScene([feature('T3', 'terminal', 0, { status: 'planned' }), feature('T1', 'terminal', 200)]);
  label(context, 'T3', 'building');
  label(context, 'T1', 'building');
  // Sharing one pass carries its remembered inputs and visibility from check to check, whereas a
  // new pass starts without any.
  const pass = createMapLabelPass(context);
  const { session, model } = context;
  expect(seenFrom(context, 1000, pass)).toEqual(['T1']);
  session.scenario = 'planned';
  expect(seenFrom(context, 1000, pass)).toEqual(['T3', 'T1']);

  const switches: [() => void, () => void][] = [
    [() => (session.labelsShown = false), () => (session.labelsShown = true)],
    [() => (session.labelCategories['building'] = false), () => (session.labelCategories['building'] = true)],
    [() => (model.groups.buildings.visible = false), () => (model.groups.buildings.visible = true)],
  ];
  for (const [off, on] of switches) {
    off();
    expect(seenFrom(context, 1000, pass)).toEqual([]);
    on();
    expect(seenFrom(context, 1000, pass)).toHaveLength(2);
  }
  // Setting the position does not turn the camera, so it now faces away from the labels, though
  // its distance is still 1000 m.
  expect(seenFrom(context, -1000, pass)).toEqual([]);
});

test('nothing is updated while the view does not change', () => {
  const context = openTestScene([feature('T1', 'terminal')]);
  label(context, 'T1', 'building');
  const pass = createMapLabelPass(context);
  pass();
  // Spying starts after the first pass, which has to project the label once.
  const project = vi.spyOn(Vector3.prototype, 'project');
  for (let frame = 0; frame < 60; frame += 1) pass();
  expect(project).not.toHaveBeenCalled();
  context.cameraChange.invalidate();
  pass();
  expect(project).toHaveBeenCalledOnce();
  project.mockRestore();
});

test('the scale bar stands for a round length of about 70 px, and the compass rotates with the view', () => {
  expect([50, 3500, 14, 16, 8000].map(scaleBarLength)).toEqual([50, 5000, 10, 20, 10_000]);
  const context = openTestScene([]);
  const pixelsToMetres = 800 / (2 * Math.tan((19 * Math.PI) / 180));
  // This distance gives 3500 / 70 = 50 m per pixel, so the rounded length of 5000 m takes up 100
  // px.
  seenFrom(context, (3500 / 70) * pixelsToMetres);
  expect(document.getElementById('scale-label')!.textContent).toBe('5 km');
  expect(Number.parseFloat(document.querySelector<HTMLElement>('.scale i')!.style.width)).toBeCloseTo(100);

  context.camera.position.set(1000, 0, 0); // from the east; the scene's +x is east
  // This turns the camera towards its target. It then looks west, with north on the right.
  context.controls.update();
  createMapLabelPass(context)();
  expect(document.querySelector<SVGElement>('#compass svg')!.style.transform).toBe('rotate(90deg)');
});
