import { Group, type Material, MathUtils, ShapeUtils, Vector2 } from 'three';
import {
  clipAlong,
  edgesOf,
  lerpPlanPoint,
  type PlanPoint,
  rangeInclusive,
  segmentsOf,
  signedArea,
} from '../../../core/plan';
import type { Point } from '../../../scene/blocks/geometry/merged-shapes';
import { createSheet } from '../sheets';
import type { DomesticRecord } from './appearance';
import { checkDomesticRoof } from './appearance-checks';

export type DomesticMaterials = Record<'roof' | 'wall' | 'glazing', Material>;

/** Height of the domestic terminal's floor, from which its other heights are measured. */
export const DOMESTIC_BASE_M = 0.05;
const TOLERANCE = 1e-8;

/**
 * Builds a sawtooth roof of equal bays. Each bay rises like a quarter of a sine wave, and drops back to the eave at a
 * clerestory.
 */
export function buildDomesticCurvedRoof(record: DomesticRecord, materials: DomesticMaterials): Group {
  checkDomesticRoof(record);
  const { height: ridge, points, roof_study: study } = record;
  const { bays, segments_per_bay: facetsPerBay, eave_height_m: eave } = study;
  // Plan points below are [along the roof's axis, across it], from the first corner.
  const [[x0, z0], angle] = [points[0], MathUtils.degToRad(study.axis_degrees)];
  const [cos, sin] = [Math.cos(angle), Math.sin(angle)];
  const ring = points.map(([x, z]): PlanPoint => [(x - x0) * cos + (z - z0) * sin, (z - z0) * cos - (x - x0) * sin]);
  const toTerminal = ([along, across]: PlanPoint, y: number): Point => [
    x0 + along * cos - across * sin,
    y + DOMESTIC_BASE_M,
    z0 + along * sin + across * cos,
  ];
  const start = Math.min(...ring.map(([along]) => along));
  const bayM = (Math.max(...ring.map(([along]) => along)) - start) / bays;
  if (!(bayM > 0)) throw new Error('Degenerate domestic roof footprint');
  if (signedArea(ring) < 0) ring.reverse();

  const foldPositions = rangeInclusive(0, bays * facetsPerBay).map((fold) => start + (bayM * fold) / facetsPerBay);
  const profileHeight = (facet: number) => eave + (ridge - eave) * Math.sin(((Math.PI / 2) * facet) / facetsPerBay);
  function roofPoint(place: PlanPoint, bay: number): Point {
    const along = MathUtils.clamp((place[0] - start) / bayM - bay, 0, 1) * facetsPerBay;
    const facet = Math.min(facetsPerBay - 1, Math.floor(along));
    return toTerminal(place, MathUtils.lerp(profileHeight(facet), profileHeight(facet + 1), along - facet));
  }

  const group = new Group();
  group.name = 'Domestic curved roof / clerestory · model estimates';
  const [roof, wall, glazing] = (['roof', 'wall', 'glazing'] as const).map((key) =>
    createSheet(group, `Estimated domestic ${key}`, materials[key]),
  );

  for (const corners of ShapeUtils.triangulateShape(
    ring.map((place) => new Vector2(...place)),
    [],
  )) {
    const triangle = corners.map((corner) => ring[corner]);
    segmentsOf(foldPositions).forEach(([from, to], strip) => {
      const piece = clipAlong(triangle, from, to);
      const toRoof = (place: PlanPoint) => roofPoint(place, Math.floor(strip / facetsPerBay));
      for (const [b, c] of segmentsOf(piece.slice(1))) {
        const area = signedArea([piece[0], b, c]);
        const [second, third] = area > 0 ? [c, b] : [b, c];
        if (Math.abs(2 * area) >= TOLERANCE) roof.triangle(toRoof(piece[0]), toRoof(second), toRoof(third));
      }
    });
  }

  const { facade_glass_bottom_m: sill, facade_glass_top_m: lintel } = study;
  for (const [from, to] of edgesOf(ring)) {
    wall.addVerticalFace(toTerminal(from, sill), toTerminal(to, sill), DOMESTIC_BASE_M);
    glazing.addVerticalFace(toTerminal(from, lintel), toTerminal(to, lintel), DOMESTIC_BASE_M + sill);
    const alongSpan = to[0] - from[0];
    const cuts =
      Math.abs(alongSpan) > TOLERANCE
        ? foldPositions.map((fold) => (fold - from[0]) / alongSpan).filter((t) => t > TOLERANCE && t < 1 - TOLERANCE)
        : [];
    for (const [a, b] of segmentsOf(
      [0, ...cuts.sort((one, other) => one - other), 1].map((t) => lerpPlanPoint(from, to, t)),
    )) {
      const bay = MathUtils.clamp(Math.floor(((a[0] + b[0]) / 2 - start) / bayM), 0, bays - 1);
      wall.addVerticalFace(roofPoint(a, bay), roofPoint(b, bay), DOMESTIC_BASE_M + lintel);
    }
  }

  for (let bay = 1; bay < bays; bay++) {
    const along = start + bay * bayM;
    const crossings = edgesOf(ring)
      .filter(([from, to]) => from[0] <= along !== to[0] <= along)
      .map(([from, to]) => lerpPlanPoint(from, to, (along - from[0]) / (to[0] - from[0])))
      .sort((one, other) => one[1] - other[1]);
    for (let i = 1; i < crossings.length; i += 2) {
      glazing.addVerticalFace(
        toTerminal(crossings[i - 1], ridge),
        toTerminal(crossings[i], ridge),
        DOMESTIC_BASE_M + eave,
      );
    }
  }
  for (const sheet of [roof, wall, glazing]) sheet.finish();
  return group;
}
