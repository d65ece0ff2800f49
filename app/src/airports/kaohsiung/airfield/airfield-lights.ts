/*
 * Turns mapped runways and paved taxiways into one list of light sources. Runways first become
 * axes, which place lights by distance along and across. The taxiway step uses the same axes to
 * leave out lights on a runway, so the axes must exist before it runs.
 */
import { offsetPoint, type PlanPoint, pointsAlongPolyline, range, rangeInclusive } from '../../../core/plan';
import type { SoftLightSource } from '../../../scene/blocks/lights/soft-lights';
import type { AirportSceneData, Taxiway } from '../../../scene/contracts/scene-data';
import { isPaved } from './paved-taxiways';
import { createRunwayAxis, type RunwayAxis } from './runway-axis';

const EDGE = { color: 0xfff0d6, spacingM: 60, edgeDistanceM: 2, y: 0.7 };
const CENTRE = { color: 0xf5f6ff, spacingM: 30, y: 0.4 };
const BAR = { endColor: 0xff3b2c, thresholdColor: 0x41ed83, spacingM: 6, y: 0.7 };
const TAXI = { edgeColor: 0x438bff, centreColor: 0x38d68e, spacingM: 45, edgeDistanceM: 1, defaultWidthM: 23, y: 0.5 };
const RUNWAY_MARGIN_M = 4;
const MIN_LIGHT_SPACING_M = 3;

/** Plans the lights of runways and taxiways. Their positions are estimated along the mapped lines. */
export function planAirfieldLights({ features, taxiways = [] }: AirportSceneData): SoftLightSource[] {
  // Only the first and last map points define the axis. A runway that yields no axis drops out
  // here and then doesn't hold back taxiway lights either.
  const runways = features
    .filter(({ kind }) => kind === 'runway')
    .flatMap((runway) => createRunwayAxis(runway, runway.points?.[0], runway.points?.at(-1)) ?? []);
  return [...runways.flatMap(planRunwayLights), ...planTaxiwayLights(taxiways.filter(isPaved), runways)];
}

function planRunwayLights({ length, width, thresholdDistances, createLight }: RunwayAxis): SoftLightSource[] {
  const edgeAcross = width / 2 + EDGE.edgeDistanceM;
  const planLightBar = (along: number, color: number, facing: 1 | -1) =>
    rangeInclusive(-width / 2, width / 2, BAR.spacingM).map((across) =>
      createLight(along, across, BAR.y, color, facing),
    );
  // The centre line starts one spacing in, so it adds no light at 0, where the end bar stands.
  return [
    ...rangeInclusive(0, length, EDGE.spacingM).flatMap((along) =>
      [-edgeAcross, edgeAcross].map((across) => createLight(along, across, EDGE.y, EDGE.color)),
    ),
    ...range(CENTRE.spacingM, length, CENTRE.spacingM).map((along) => createLight(along, 0, CENTRE.y, CENTRE.color)),
    ...planLightBar(0, BAR.endColor, 1),
    ...planLightBar(length, BAR.endColor, -1),
    ...thresholdDistances.flatMap((along) => {
      if (along === undefined) return [];
      // A threshold in the first half faces -1, opposite to the end bar at 0. With a length of
      // 3000, a threshold at 300 gives -1 and one at 2700 gives 1.
      const towardsLandingAircraft = along < length / 2 ? -1 : 1;
      return planLightBar(along, BAR.thresholdColor, towardsLandingAircraft);
    }),
  ];
}

function planTaxiwayLights(taxiways: readonly Taxiway[], runways: readonly RunwayAxis[]): SoftLightSource[] {
  // Shared by all taxiways, so that where two meet, the first light in a cell stays and later ones
  // are dropped.
  const lights = new Map<string, SoftLightSource>();
  /** Adds a light, unless there is already one of the same colour in its grid cell. */
  function addLight([x, z]: PlanPoint, color: number): void {
    // The colour is part of the key, so a green and a blue light can share a cell. Cells are no
    // strict minimum distance: x = 1.4 and x = 1.6 fall into cells 0 and 1.
    const cell = [color, Math.round(x / MIN_LIGHT_SPACING_M), Math.round(z / MIN_LIGHT_SPACING_M)].join();
    if (!lights.has(cell)) lights.set(cell, { position: [x, TAXI.y, z], color });
  }
  const isOnRunway = (point: PlanPoint) =>
    runways.some(({ length, width, toLocal }) => {
      const [along, across] = toLocal(point);
      return along >= 0 && along <= length && Math.abs(across) < width / 2 + RUNWAY_MARGIN_M;
    });

  for (const { points, width } of taxiways) {
    // A width of 0 also takes the default, which puts the edge lights 23 / 2 + 1 = 12.5 m from the
    // centre line.
    const edgeAcross = (width || TAXI.defaultWidthM) / 2 + TAXI.edgeDistanceM;
    for (const { point, direction } of pointsAlongPolyline(points, 0, TAXI.spacingM)) {
      // The centre point decides for its two edge lights as well.
      if (isOnRunway(point)) continue;
      addLight(point, TAXI.centreColor);
      for (const across of [-edgeAcross, edgeAcross])
        addLight(offsetPoint(point, direction, 0, across), TAXI.edgeColor);
    }
  }
  return [...lights.values()];
}
