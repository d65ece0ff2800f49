/*
 * Turns a terminal's outline into one of three forms. Without a height it becomes a flat surface
 * just above the ground, with a `roof_study` it gets the sawtooth roof, and otherwise it becomes a
 * flat-roofed block with walls. Walls between adjoining terminals are built only where one rises
 * above the other.
 */
import { type Group, Mesh } from 'three';
import { edgesOf, type PlanPoint, type Polyline, signedArea } from '../../../core/plan';
import { createMergedShapes } from '../../../scene/blocks/geometry/merged-shapes';
import { buildPolygonGeometry } from '../../../scene/blocks/geometry/surface-geometry';
import type { SceneFeature } from '../../../scene/contracts/scene-data';
import { addWall } from '../sheets';
import type { TaichungMaterials } from '../site';
import type { DomesticRecord } from './appearance';
import { buildDomesticCurvedRoof } from './domestic-roof';

const BASE_M = 0.05;
const HEIGHT_M = { min: 3, max: 40 };

/** Builds a plain volume for a terminal of which only the outline and perhaps the height are known. */
export function buildTerminalMassing(
  group: Group,
  terminal: SceneFeature,
  terminals: readonly SceneFeature[],
  materials: TaichungMaterials,
): void {
  const { points = [], height } = terminal;
  const addRoof = (y: number) => {
    const roof = new Mesh(buildPolygonGeometry([[points]], y), materials.roof);
    roof.receiveShadow = true;
    group.add(roof);
  };
  // Must precede the check below, which would reject a missing height.
  if (height === undefined || height === null) {
    addRoof(BASE_M);
    return;
  }
  const isPlausible = Number.isFinite(height) && height >= HEIGHT_M.min && height <= HEIGHT_M.max;
  // Both limits are allowed, so 3 and 40 pass.
  if (terminal.height_status !== 'visual-estimate' || !isPlausible) throw new Error('航廈量體必須標示有效模型估計高度');

  if ('roof_study' in terminal) {
    group.add(buildDomesticCurvedRoof(terminal as DomesticRecord, materials));
    return;
  }
  addRoof(BASE_M + height);
  const shapes = createMergedShapes(group);
  const isClockwise = signedArea(points) > 0;
  for (const edge of edgesOf(points)) {
    // No neighbour and a neighbour without a height both count as 0. Where heights of 12 and 8
    // meet, the taller terminal gets a wall from 8.05 to 12.05 and the lower one none.
    const neighbourHeight = terminals.find((other) => other !== terminal && hasEdge(other, edge))?.height ?? 0;
    if (neighbourHeight < height)
      addWall(shapes, edge, isClockwise, BASE_M + neighbourHeight, BASE_M + height, materials.wall);
  }
  shapes.finish();
}

/**
 * Compares exactly, so adjoining outlines must repeat the same corner coordinates.
 */
const isAt = (one: PlanPoint, other: PlanPoint) => one[0] === other[0] && one[1] === other[1];

/**
 * Accepts either direction, since outlines with the same winding run along a shared edge in
 * opposite directions.
 */
const hasEdge = ({ points = [] }: SceneFeature, [from, to]: Polyline) =>
  edgesOf(points).some(([a, b]) => (isAt(a, from) && isAt(b, to)) || (isAt(a, to) && isAt(b, from)));
