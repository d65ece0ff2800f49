import { expect, test } from 'vitest';
import { pointInPolygon } from '../../core/plan';
import { aircraftProfileFor } from '../types/profiles';
import { aircraftFootprint, footprintTemplate } from './footprints';

test('returns one template per type, however its designator is written', () => {
  expect(footprintTemplate('a320')).toBe(footprintTemplate('A320'));
  expect(footprintTemplate(undefined).parts).toHaveLength(8);
  expect(footprintTemplate('B77W').parts).toHaveLength(6); // raked tips have no device
});

test("lets an obstacle 3 m high pass under a 777's wing, but not under its fuselage", () => {
  const { parts } = aircraftFootprint('B77W', [100, 50], [0, 1]);
  const blockedBy = (x: number, z: number) =>
    parts.filter(({ polygon, minY }) => minY < 3 && pointInPolygon(polygon, x, z)).length;
  expect(blockedBy(100, 50)).toBe(1);
  expect(blockedBy(112, 44)).toBe(0);
  expect(parts.some(({ polygon }) => pointInPolygon(polygon, 112, 44))).toBe(true);
  expect(parts[0].minY).toBeCloseTo(2.15);
  expect(parts[1].minY).toBeCloseTo(3.71);
});

test('turns a footprint with its aircraft', () => {
  const { length, width, span } = aircraftProfileFor('A320');
  const east = aircraftFootprint('A320', [0, 0], [1, 0]);
  expect(east.wheels[0]).toEqual([0.34 * length, expect.closeTo(0)]);
  expect(east.wheels[2][1]).toBeCloseTo(0.66 * width);
  const south = aircraftFootprint('A320', [10, 20], [0, 1]);
  expect(south.wheels[2][0]).toBeLessThan(10);
  expect(south.bounds.maxZ).toBeCloseTo(20 + length / 2);
  expect(south.bounds.maxX - south.bounds.minX).toBeCloseTo(span + 0.6);
});

test('places the tail of a Global on top of its fin, and that of a 737 at its fuselage', () => {
  const tailBand = (type: string) => {
    const { minY, maxY } = footprintTemplate(type).parts[3];
    return [minY, maxY];
  };
  expect(tailBand('GL7T')).toEqual([expect.closeTo(6.7), expect.closeTo(8.2)]);
  expect(tailBand('B738')).toEqual([expect.closeTo(4.0, 1), expect.closeTo(4.94, 1)]);
});
