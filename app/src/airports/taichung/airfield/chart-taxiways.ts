import type { Polyline } from '../../../core/plan';
import { TAICHUNG_FRAME } from '../frame';

export type ChartTaxiwayOverlay = typeof taichungChartTaxiways;

/** `chartStrokeIds` are the numbers of the strokes in the chart's drawing from which the taxiway was traced. */
const createChartTaxiway = (id: string, designator: string, chartStrokeIds: number[], points: Polyline) => ({
  id,
  ref: designator,
  points,
  source_vectors: chartStrokeIds,
  width: 18,
  surface: 'CONC',
  source_way: null,
  visual_estimate: true,
  operational: false,
});

/** Maximum distance at which a taxiway from the chart counts as connected to another one, metres. */
const MAX_GAP_M = { toChartTaxiway: 0.6, toMappedTaxiway: 12 };

/**
 * Returns a record of how near an end of a taxiway from the aeronautical chart comes to another taxiway. `endIndex` is
 * 0 for the taxiway's first point and −1 for its last.
 */
function describeTaxiwayConnection(
  taxiwayId: string,
  endIndex: 0 | -1,
  otherDesignator: string,
  otherId: string,
  gapM: number,
) {
  const isOtherFromChart = otherId.startsWith('AIP-');
  return {
    path: taxiwayId,
    endpoint: endIndex,
    target_ref: otherDesignator,
    target_path: otherId,
    distance_m: gapM,
    maximum_m: isOtherFromChart ? MAX_GAP_M.toChartTaxiway : MAX_GAP_M.toMappedTaxiway,
    // Both taxiways touch in the scene, but have no common point in the map data.
    kind: 'estimated-visual-join-not-source-node-identity',
  };
}

/** Taxiways D, D1 and D2, which the map lacks. Their course is schematic, and no aircraft is routed along them. */
export const taichungChartTaxiways = {
  airport: 'RCMQ',
  source: 'CAA AIP04/26 chart and AD2.8',
  effective_date: '2026-10-01',
  next_effective_date: '2026-10-29',
  source_chart_sha256: '4692ceb6846390b9e6620e94cb125ba8a979feb6131051e832d44c5a32541254',
  source_points_sha256: '91f0a7d7ad502b4a97097bb132da9f816b5a5727496b9a315a4425f61618fc46',
  digest_note: 'No chart is held: the digests are those of these paths and of their points, as JSON.',
  horizontal: 'Two-threshold chart similarity; schematic approximation, not surveyed coordinates',
  pavement_height: 'Existing model terrain only; no surveyed grade/clearance',
  frame: TAICHUNG_FRAME,
  operational_graph: false,
  source_osm_modified: false,
  // biome-ignore format: rows of points
  paths: [
    createChartTaxiway('AIP-D', 'D', [8219, 8218], [
      [1255.7952, 2096.6419], [776.802, 1837.8273], [769.7538, 1832.5732], [763.8743, 1826.1436], [759.1651, 1819.1245],
      [755.6264, 1811.5159], [753.8442, 1803.3161], [752.1724, 1794.3544], [752.8468, 1785.972], [754.6913, 1777],
    ]),
    createChartTaxiway('AIP-D1', 'D1', [8230], [
      [1240.2253, 2126.2822], [1246.8274, 2131.6358], [1253.4208, 2134.0592], [1259.4181, 2132.9678], [1265.2598, 2126.5039],
      [1267.5801, 2118.2921], [1266.9682, 2109.5029], [1262.8436, 2101.896], [1255.7952, 2096.6419],
    ]),
    createChartTaxiway('AIP-D2-A', 'D2', [8228], [
      [1003.5073, 1999.2811], [1010.1617, 2004.4158], [1016.8074, 2006.6203], [1022.8569, 2005.3103], [1028.111, 1998.262],
      [1031.0172, 1990.0485], [1029.8439, 1981.8048], [1025.742, 1974.1554], [1019.3025, 1968.8577],
    ]),
    createChartTaxiway('AIP-D2-B', 'D2', [8229], [
      [1057.8199, 1989.6698], [1049.6597, 1987.2539], [1041.508, 1987.7686], [1033.9527, 1991.798], [1028.111, 1998.262],
      [1025.7907, 2006.4738], [1027.9366, 2012.4191], [1033.5954, 2017.182], [1041.5916, 2019.5939],
    ]),
  ],
  visual_joins: [
    describeTaxiwayConnection('AIP-D2-A', -1, 'D', 'AIP-D', 0.14389503820682945),
    describeTaxiwayConnection('AIP-D2-B', 0, 'D', 'AIP-D', 0.32537956114713784),
    describeTaxiwayConnection('AIP-D', -1, 'W3', '460161393:0', 1.5145365404614242),
    describeTaxiwayConnection('AIP-D1', 0, 'W', '1468130608:0', 10.302444582332388),
    describeTaxiwayConnection('AIP-D2-A', 0, 'W', '1468130608:0', 9.650160681962978),
    describeTaxiwayConnection('AIP-D2-B', -1, 'W', '1468130608:0', 9.693969666316718),
  ],
};
