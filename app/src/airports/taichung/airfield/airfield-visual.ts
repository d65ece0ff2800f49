/*
 * Puts paint and lamps on a runway and its taxiways, and returns them with the layouts and counts
 * behind them. One frame derived from the runway feature serves both the lamps and the gaps in the
 * taxiway paint, so the two agree on where the runway lies. Mapped and charted taxiways are all
 * painted, but a mapped one gets lamps only if its way is listed. Afterwards a callback registered
 * with the site's lights does the switching, and the caller drives the flashes through `update`.
 */
import { type BufferGeometry, Group, type Material, Mesh } from 'three';
import { distance, type PlanPoint, type Polyline, resample, segmentsOf } from '../../../core/plan';
import { buildRunwayMarkings } from '../../../scene/blocks/airfield/runway-markings';
import { mergeAndDispose } from '../../../scene/blocks/geometry/join-geometries';
import { buildRibbonGeometry } from '../../../scene/blocks/geometry/surface-geometry';
import { createSoftLights } from '../../../scene/blocks/lights/soft-lights';
import { hideBeyond } from '../../../scene/contracts/drawing';
import type { AirportSceneData } from '../../../scene/contracts/scene-data';
import type { GroundHeight } from '../../../scene/contracts/scene-model';
import { createPlainMaterial, type TaichungSite } from '../site';
import type { TaichungSurroundingsData } from '../surroundings/data';
import { buildTaichungApproachLighting } from './approach-lighting';
import { taichungChartTaxiways } from './chart-taxiways';
import { aipTaxiwayWays, layoutRunwayLamps, layoutTaxiLamps } from './edge-lights';
import { type RunwayFrame, runwayFrame } from './runway-frame';

export type AirfieldVisual = ReturnType<typeof buildTaichungAirfieldVisual>;
type AirfieldSurroundings = { data: Pick<TaichungSurroundingsData, 'taxiways'>; terrain: { height: GroundHeight } };

type Taxiway = TaichungSurroundingsData['taxiways'][number];

const RUNWAY_PAINT = { height: 0.075, centerlineStart: 155 };
/**
 * `liftM` keeps the paint from coinciding with the ground. `pieceM` is the spacing of the points
 * at which the ground's height is read.
 */
const TAXI_PAINT = { width: 0.16, liftM: 0.045, pieceM: 5, minLengthM: 0.01, visibleWithinM: 2000 };
const LAMP_LOOK = { size: 4.3, minPixels: 3.2, maxPixels: 11, brightness: 2.3 };
/**
 * The level must exceed this value: at exactly 0.1 the lights are still off.
 */
const MIN_STREET_LIGHT_LEVEL = 0.1;

/**
 * Builds the paint and the lights of the runway and its taxiways at estimated positions. The lights are switched off at
 * first.
 */
export function buildTaichungAirfieldVisual(
  { groups, groundLook, lights }: Pick<TaichungSite, 'groups' | 'groundLook' | 'lights'>,
  { meta, features }: AirportSceneData,
  { data, terrain }: AirfieldSurroundings,
) {
  const runway = features.find(({ id }) => id === 'RCMQ-RWY');
  // Stops before anything is added to the site, so a failure leaves no half-built airfield behind.
  if (meta.icao !== 'RCMQ' || !runway) throw new Error('台中跑道外觀範圍不符');
  const root = new Group();
  root.name = 'Taichung airfield markings and published edge lighting';
  root.userData.visualEstimate = true;
  groups.airfield.add(root);

  const frame = runwayFrame(runway);
  const { taxiways: mappedTaxiways } = data;
  const { paths: chartTaxiways } = taichungChartTaxiways;

  const createPaint = (color: number) => groundLook.addGroundDetail(createPlainMaterial(color, 0.95), 'paint');
  const runwayPaint = buildRunwayMarkings(root, runway, createPaint(0xe9e9df), RUNWAY_PAINT);
  const taxiways = [...mappedTaxiways, ...chartTaxiways];
  const taxiwayPaint = buildCentreLines(taxiways, frame, terrain.height, createPaint(0xe0bb45));

  // Charted taxiways skip this filter and get lamps in any case.
  const mappedTaxiwaysWithLights = mappedTaxiways.filter(hasEdgeLights);
  const taxiwaysWithLights = [...mappedTaxiwaysWithLights, ...chartTaxiways];
  const runwayLamps = layoutRunwayLamps(frame);
  const taxiLamps = layoutTaxiLamps(taxiwaysWithLights, frame, terrain.height);
  const edgeLights = createSoftLights([...runwayLamps, ...taxiLamps], LAMP_LOOK);
  edgeLights.name = 'RCMQ runway and AIP-listed taxiway edge lights';
  root.add(taxiwayPaint, edgeLights);
  const approachLights = buildTaichungApproachLighting(root, runway, terrain);

  // One switch for edge and approach lights, so that they change together.
  lights.add(({ street: streetLightLevel }) => {
    const isOn = streetLightLevel > MIN_STREET_LIGHT_LEVEL;
    edgeLights.visible = isOn;
    approachLights.night(isOn);
  });
  return {
    root,
    runwayPaint,
    taxiwayPaint,
    navigation: edgeLights,
    runwayLamps,
    taxiLamps,
    bluePaths: mappedTaxiwaysWithLights.length,
    chartBluePaths: chartTaxiways.length,
    approach: approachLights,
    // According to the aeronautical publication (AIP), the runway has no lights on its centre line or touchdown zones.
    centrelineLights: 0,
    touchdownZoneLights: 0,
    update: approachLights.update,
  };
}

/**
 * Without the first check, `in` would look for a key named "undefined".
 */
const hasEdgeLights = ({ source_way: way }: Taxiway): boolean => way !== undefined && way in aipTaxiwayWays;

/** Paints the centre lines of taxiways, with gaps where they cross the runway. */
function buildCentreLines(
  lines: readonly { points: Polyline }[],
  runway: RunwayFrame,
  heightAt: GroundHeight,
  material: Material,
): Mesh {
  const paintedLines: BufferGeometry[] = [];
  let linePoints: PlanPoint[] = [];
  // Turns the points collected so far into a ribbon and starts a new one. Fewer than two points
  // make no ribbon and are dropped, for instance when a segment has just one point outside the
  // runway.
  const finishLine = () => {
    const heights = linePoints.map(([x, z]) => heightAt(x, z) + TAXI_PAINT.liftM);
    if (linePoints.length > 1) paintedLines.push(buildRibbonGeometry(linePoints, TAXI_PAINT.width, heights));
    linePoints = [];
  };
  // Each segment is painted on its own, so a ribbon never continues from one taxiway into the
  // next.
  for (const [from, to] of lines.flatMap(({ points }) => segmentsOf(points))) {
    // Skips repeated points, which would give a ribbon without a direction.
    if (distance(from, to) < TAXI_PAINT.minLengthM) continue;
    for (const point of resample([from, to], TAXI_PAINT.pieceM)) {
      // Each point on the runway ends the current ribbon. For a line from z = -90 to 90 across a
      // runway 60 m wide, the points from -30 to 30 are left out, which gives ribbons from -90 to
      // -35 and from 35 to 90. Further points on the runway find an empty list and add nothing.
      if (runway.contains(point)) finishLine();
      else linePoints.push(point);
    }
    // Needed for the part after the last gap, and to keep the next segment from being joined to
    // this one.
    finishLine();
  }
  const mesh = new Mesh(mergeAndDispose(paintedLines), material);
  mesh.name = 'Mapped taxiway centre paint · visual only';
  mesh.receiveShadow = true;
  return hideBeyond(TAXI_PAINT.visibleWithinM, mesh);
}
