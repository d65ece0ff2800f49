import type { Material } from 'three';
import { addSurface } from '../../../scene/blocks/geometry/scene-objects';
import { buildPolygonGeometry } from '../../../scene/blocks/geometry/surface-geometry';
import { createApronPanelMaterial } from '../city/paving';
import type { SongshanSite } from '../site';

const Y = { apron: 0, taxiway: 0.1, centreLine: 0.14, standLine: 0.18 };
const LINE_M = { centre: 0.55, stand: 0.45 };

/** Builds the aprons, the taxiways and their painted lines. Returns the material of the aprons. */
export function buildPavements({ data, groups: { airfield, gates }, mats, batches, look }: SongshanSite): Material {
  const apronMaterial = look.addGroundDetail(createApronPanelMaterial(mats.concrete), 'panels');
  const selectAprons = (isAmongTaxiways: boolean) =>
    data.aprons.filter(({ amongTaxiways = false }) => amongTaxiways === isAmongTaxiways).map(({ points }) => [points]);
  addSurface(airfield, 'Songshan aprons', buildPolygonGeometry(selectAprons(false), Y.apron), apronMaterial);

  if (data.taxiwaySurface) {
    const { centerlines } = data.taxiwaySurface;
    const pavement = [...data.taxiwaySurface.pavement, ...selectAprons(true)];
    addSurface(airfield, 'Unified Songshan taxiway pavement', buildPolygonGeometry(pavement, Y.taxiway), mats.taxi);
    addSurface(
      airfield,
      'Unified Songshan taxiway centerlines',
      buildPolygonGeometry(centerlines, Y.centreLine),
      mats.yellow,
    );
  } else {
    for (const { points, width } of data.taxiways) {
      batches.ribbon(airfield, mats.taxi, points, width, Y.taxiway);
      batches.ribbon(airfield, mats.yellow, points, LINE_M.centre, Y.centreLine);
    }
  }
  for (const { points } of data.stands) batches.ribbon(gates, mats.yellow, points, LINE_M.stand, Y.standLine);
  return apronMaterial;
}
