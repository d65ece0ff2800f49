/*
 * Checks the aircraft tables against each other, so that a wrong number shows up without drawing a
 * model. The first three tests pin chosen entries: the number of families, values derived from
 * another family, and the computed dorsal fin of the ATR 72. The last two run over each family and
 * each nose section, and require that neighbouring parts meet and that the nose widens steadily
 * from its point.
 */
import { expect, test } from 'vitest';
import type { AircraftFamily } from '../types/families';
import { noseSections } from '../types/nose-shapes';
import { aircraftPlanforms } from '../types/planforms';
import { aircraftProfileFor, aircraftProfiles } from '../types/profiles';
import { aircraftTails } from './tails';

const families = Object.keys(aircraftProfiles) as AircraftFamily[];

test('gives each of the 36 families a profile object and a name of its own', () => {
  expect(families).toHaveLength(36);
  // A set compares objects by identity, so two families that share one profile object would bring
  // the size below 36.
  expect(new Set(Object.values(aircraftProfiles)).size).toBe(36);
  expect(new Set(Object.values(aircraftProfiles).map(({ name }) => name)).size).toBe(36);
});

test('derives profiles, planforms and tails from those of another family', () => {
  expect(aircraftProfileFor(undefined)).toMatchObject({ name: '機型未辨識', length: 37.57, baseFamily: 'A320' });
  expect(aircraftProfileFor('737-8')).toMatchObject({
    name: 'Boeing 737 MAX 8',
    width: 3.76,
    flatEngine: false,
    tip: 'split',
  });
  expect(aircraftProfiles.B748F).toMatchObject({
    baseFamily: '747',
    tip: 'raked',
    chevrons: true,
    humpEnd: 25,
    width: 6.5,
  });
  expect(aircraftProfiles.B738BCF).toMatchObject({ flatEngine: true, tip: 'blended' });
  expect(aircraftPlanforms.B77F.wing[0]).toEqual([2.17, expect.closeTo(20.97), expect.closeTo(34.82)]);
  expect(aircraftPlanforms.B37M.engines[0][0]).toBeCloseTo(10.77);
  expect(aircraftTails.B37M.fin[0][0]).toBeCloseTo(31.85 - 3.91);
  expect(aircraftTails.B37M.sheets).toEqual(['MAX-25']);
  expect(aircraftTails.A340.horizontal.tipTE).toBeCloseTo(63.73);
});

test("joins the ATR 72's dorsal fin to the leading edge of its fin", () => {
  const { dorsal, fin } = aircraftTails.ATR72;
  expect(dorsal).toHaveLength(27);
  const [[rootD, rootY], [tipD, tipY]] = fin;
  const slope = (tipY - rootY) / (tipD - rootD);
  // The curve fills indices 0 to 24, so these are its last two points; the two corners after them
  // lie in the fin.
  const [before, end] = dorsal!.slice(23, 25);
  expect(end[1]).toBeCloseTo(rootY + slope * (end[0] - rootD));
  expect((end[1] - before[1]) / (end[0] - before[0])).toBeCloseTo(slope, 0);
});

test.each(families)('%s: nose, tail and wing fit the fuselage', (family) => {
  const profile = aircraftProfiles[family];
  // An oversize family needs a nose under its own key; others share that of their base family, if
  // they have one.
  const nose = noseSections[profile.oversize ? family : (profile.baseFamily ?? family)]!;
  const noseEnd = nose.stations.at(-1)!;
  const { aft, fin, horizontal } = aircraftTails[family];
  const { wing } = aircraftPlanforms[family];

  const halfWidth = (profile.bodyWidth ?? profile.width) / 2;
  expect(noseEnd[3]).toBeCloseTo(halfWidth, 1);
  expect(aft[0][3]).toBeCloseTo(halfWidth, 1);
  if (!nose.humpTop && !profile.oversize) {
    expect(noseEnd[1]).toBeCloseTo(noseEnd[3] * (nose.bodyAspect ?? 1) + (nose.bodyCenterY ?? 0), 2);
  }
  expect(aft[0][0]).toBeGreaterThanOrEqual(noseEnd[0]);
  for (const d of [fin[2][0], horizontal.tipTE, aft.at(-1)![0]]) expect(d).toBeLessThan(profile.length + 0.05);
  expect(wing.at(-1)![0]).toBeLessThanOrEqual(profile.span / 2 + 0.01);
});

test.each(Object.entries(noseSections))('the nose of %s starts as a point, and its windows are convex', (_, nose) => {
  const { stations, panes } = nose;
  expect(stations[0][0]).toBe(0);
  expect(stations[0][3]).toBeLessThanOrEqual(0.02);
  for (let i = 1; i < stations.length; i++) {
    const [d, top, bottom, halfWidth] = stations[i];
    const before = stations[i - 1];
    expect(d).toBeGreaterThan(before[0]);
    expect(top).toBeGreaterThanOrEqual(before[1]);
    expect(bottom).toBeLessThanOrEqual(before[2]);
    expect(halfWidth).toBeGreaterThanOrEqual(before[3]);
  }
  for (const pane of panes) {
    const turns = pane.map(([d, y], i) => {
      const [d1, y1] = pane[(i + 1) % pane.length];
      const [d2, y2] = pane[(i + 2) % pane.length];
      // The cross product of two successive edges gives the direction of the turn. Either winding
      // passes, but three corners in a line give 0 and fail.
      return Math.sign((d1 - d) * (y2 - y1) - (y1 - y) * (d2 - d1));
    });
    expect(new Set(turns).size, 'convex').toBe(1);
    const [rearD, rearY] = pane.reduce((rear, point) => (point[0] > rear[0] ? point : rear));
    // Takes the first station at or behind the pane's rearmost corner. Tops never fall towards the
    // rear, so its top is the upper limit there.
    const section = stations.find(([d]) => d >= rearD)!;
    expect(rearY, 'on the skin').toBeLessThan(section[1]);
  }
});
