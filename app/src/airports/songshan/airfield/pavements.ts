/*
 * Draws the airfield's paved areas in thin layers. Aprons and a mapped taxiway surface become
 * meshes at once, while strips given to `surfaceBatches` reach the scene only when its `finish`
 * runs, so this must be called before that.
 */
import type { Material } from 'three';
import type { PolygonSet, Polyline } from '../../../core/plan';
import { addSurface } from '../../../scene/blocks/geometry/scene-objects';
import { buildPolygonGeometry } from '../../../scene/blocks/geometry/surface-geometry';
import type { SongshanSite } from '../site';

/**
 * Paint must lie above the pavement that it marks; surfaces at equal heights would flicker.
 */
const LAYER_Y = { apron: 0, taxiway: 0.1, centreLine: 0.14, standLine: 0.18 };
const LINE_M = { centre: 0.55, stand: 0.45 };

/** Builds the aprons, the taxiways and their painted lines. */
export function buildPavements(
  { data, groups: { airfield, gates }, mats, surfaceBatches }: SongshanSite,
  apronMaterial: Material,
): void {
  const apronsAmongTaxiways = data.aprons.filter(({ amongTaxiways }) => amongTaxiways);
  const otherAprons = data.aprons.filter(({ amongTaxiways }) => !amongTaxiways);
  addSurface(airfield, 'Songshan aprons', buildPolygonGeometry(outlinesOf(otherAprons), LAYER_Y.apron), apronMaterial);

  if (data.taxiwaySurface) {
    const { centerlines } = data.taxiwaySurface;
    // Aprons among the taxiways join the taxiway pavement, and so get its height and material
    // instead of the apron's.
    const pavement = [...data.taxiwaySurface.pavement, ...outlinesOf(apronsAmongTaxiways)];
    addSurface(
      airfield,
      'Unified Songshan taxiway pavement',
      buildPolygonGeometry(pavement, LAYER_Y.taxiway),
      mats.taxi,
    );
    addSurface(
      airfield,
      'Unified Songshan taxiway centerlines',
      buildPolygonGeometry(centerlines, LAYER_Y.centreLine),
      mats.yellow,
    );
  } else {
    for (const { points, width } of data.taxiways) {
      surfaceBatches.ribbon(airfield, mats.taxi, points, width, LAYER_Y.taxiway);
      surfaceBatches.ribbon(airfield, mats.yellow, points, LINE_M.centre, LAYER_Y.centreLine);
    }
  }
  for (const { points } of data.stands) {
    surfaceBatches.ribbon(gates, mats.yellow, points, LINE_M.stand, LAYER_Y.standLine);
  }
}

/**
 * Wraps each outline as a polygon with a single ring, which means without holes.
 */
const outlinesOf = (areas: readonly { points: Polyline }[]): PolygonSet => areas.map(({ points }) => [points]);
