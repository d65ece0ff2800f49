/*
 * Computes where the lamps of the runway and taxiways stand, as plain records with position,
 * colour and role; nothing is drawn here. Runway lamps come from the runway's own frame at fixed
 * heights and carry a direction. Taxiway lamps follow the centre lines, take their height from the
 * terrain and have no direction. The taxiway layout also needs the runway frame, to keep blue
 * lamps off the runway.
 */
import { offsetPoint, type PlanPoint, type Polyline, pointsAlongPolyline, rangeInclusive } from '../../../core/plan';
import type { SoftLightSource } from '../../../scene/blocks/lights/soft-lights';
import type { GroundHeight } from '../../../scene/contracts/scene-model';
import { bothSides, type RunwayEnd, type RunwayFrame } from './runway-frame';

export type AirfieldLamp = SoftLightSource & { role: 'threshold' | 'end' | 'threshold-wingbar' | 'edge' | 'taxi-edge' };

/** Refs of the taxiways for which the aeronautical publication (AIP) lists edge lights, by their OSM way. */
export const aipTaxiwayWays: Readonly<Record<number, string>> = {
  107202040: 'W2',
  360808890: 'W',
  460161393: 'W3',
  491706498: 'W6',
  677444601: 'C2',
  677444602: 'C',
  677444603: 'C1',
  1381290848: 'W2',
  1468130608: 'W',
  1468130609: 'W4',
  1468130610: 'W5',
};

const COLORS = { green: 0x41e887, red: 0xff3b30, yellow: 0xffcc64, white: 0xffefd5, blue: 0x4288ff };
/**
 * `wingsM` are distances outwards from the runway's edge, not from its centre line.
 */
const BAR = { y: 0.4, spacingM: 5, wingsM: [3, 6, 9, 12] };
const EDGE = { y: 0.5, spacingM: 60, edgeDistanceM: 1, cautionM: 600 };
const TAXI = { liftM: 0.4, spacingM: 45, edgeDistanceM: 0.7, cellM: 3 };

export function layoutRunwayLamps({ length, width, ends, pointAt }: RunwayFrame): AirfieldLamp[] {
  const lamps: AirfieldLamp[] = [];
  const addLamp = (role: AirfieldLamp['role'], [x, z]: PlanPoint, direction: RunwayEnd['inward'], color: number) =>
    lamps.push({ role, position: [x, role === 'edge' ? EDGE.y : BAR.y, z], direction, color });

  ends.forEach(({ outward, inward }, endIndex) => {
    // Relies on the order of `ends`: the first is the threshold where `along` is 0, the second
    // lies at the full length.
    const endAlong = endIndex === 0 ? 0 : length;
    for (const across of rangeInclusive(-width / 2, width / 2, BAR.spacingM)) {
      // Green and red share a point but face opposite ways: arriving aircraft see green, those
      // rolling towards this end see red.
      addLamp('threshold', pointAt(endAlong, across), outward, COLORS.green);
      addLamp('end', pointAt(endAlong, across), inward, COLORS.red);
    }
    for (const across of bothSides(BAR.wingsM.map((wing) => width / 2 + wing))) {
      addLamp('threshold-wingbar', pointAt(endAlong, across), outward, COLORS.green);
    }
  });
  // Each edge light is a pair, one for each direction. A pilot sees yellow only towards the far end of the runway.
  const [end18, end36] = ends;
  for (const along of rangeInclusive(0, length, EDGE.spacingM)) {
    // On a 3000 m runway, lamps seen from 18 are yellow beyond 2400 m; the one at exactly 2400 m
    // is still white.
    const colorFrom18 = along > length - EDGE.cautionM ? COLORS.yellow : COLORS.white;
    const colorFrom36 = along < EDGE.cautionM ? COLORS.yellow : COLORS.white;
    for (const across of bothSides([width / 2 + EDGE.edgeDistanceM])) {
      addLamp('edge', pointAt(along, across), end18.outward, colorFrom18);
      addLamp('edge', pointAt(along, across), end36.outward, colorFrom36);
    }
  }
  return lamps;
}

export function layoutTaxiLamps(
  lines: readonly { points: Polyline; width: number }[],
  runway: RunwayFrame,
  heightAt: GroundHeight,
): AirfieldLamp[] {
  // Keeps one lamp per 3 m grid cell, so that overlapping lines do not double them. Points (99,
  // 51) and (100, 50) both give the key "33/17", and the first one found stays. The order of
  // `lines` therefore matters.
  const cells = new Map<string, AirfieldLamp>();
  for (const { points, width } of lines) {
    for (const { point, direction } of pointsAlongPolyline(points, 0, TAXI.spacingM)) {
      if (runway.contains(point)) continue;
      for (const across of bothSides([width / 2 + TAXI.edgeDistanceM])) {
        const [x, z] = offsetPoint(point, direction, 0, across);
        const cell = `${Math.round(x / TAXI.cellM)}/${Math.round(z / TAXI.cellM)}`;
        // The lamp is tested as well as the centre point, because its sideways offset can bring it
        // onto the runway.
        if (cells.has(cell) || runway.contains([x, z])) continue;
        cells.set(cell, { role: 'taxi-edge', position: [x, heightAt(x, z) + TAXI.liftM, z], color: COLORS.blue });
      }
    }
  }
  return [...cells.values()];
}
