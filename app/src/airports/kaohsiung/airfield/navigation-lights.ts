/*
 * Turns the mapped runways and taxiways into one flat list of light points. Runways come first:
 * each one that yields an axis gets edge, centre-line and bar lights, placed by distance along and
 * across it. The same axes then go to the taxiway planner, which uses them to leave out points
 * that lie on a runway. Taxiway lights are also thinned where mapped lines meet or overlap.
 */
import { offsetPoint, type PlanPoint, pointsAlongPolyline, range, rangeInclusive } from '../../../core/plan';
import type { SoftLightSource } from '../../../scene/blocks/lights/soft-lights';
import type { AirportSceneData, Taxiway } from '../../../scene/contracts/scene-data';
import { isPaved } from './paved-taxiways';
import { type RunwayAxis, runwayAxis } from './runway-axis';

const EDGE = { color: 0xfff0d6, everyM: 60, outsideM: 2, y: 0.7 };
const CENTRE = { color: 0xf5f6ff, everyM: 30, y: 0.4 };
const BAR = { endColor: 0xff3b2c, thresholdColor: 0x41ed83, everyM: 6, y: 0.7 };
const TAXI = { edgeColor: 0x438bff, centreColor: 0x38d68e, everyM: 45, outsideM: 1, usualWidthM: 23, y: 0.5 };
const BESIDE_RUNWAY_M = 4;
const SAME_LIGHT_M = 3;

/** The points of light on runways and taxiways; their places are estimates that follow the mapped lines. */
export function planNavigationLights({ features, taxiways = [] }: AirportSceneData): SoftLightSource[] {
  const runways = features
    .filter(({ kind }) => kind === 'runway')
    .flatMap((runway) => runwayAxis(runway, runway.points?.[0], runway.points?.at(-1)) ?? []);
  return [...runways.flatMap(runwayLights), ...taxiwayLights(taxiways.filter(isPaved), runways)];
}

function runwayLights({ length, width, thresholds, light }: RunwayAxis): SoftLightSource[] {
  const edge = width / 2 + EDGE.outsideM;
  // A threshold bar gets the opposite facing to the end bar of its half: −1 against 1 in the first
  // half, 1 against −1 in the second.
  const bar = (station: number, color: number, facing: number) =>
    rangeInclusive(-width / 2, width / 2, BAR.everyM).map((offset) => light(station, offset, BAR.y, color, facing));
  return [
    ...rangeInclusive(0, length, EDGE.everyM).flatMap((station) =>
      [-edge, edge].map((offset) => light(station, offset, EDGE.y, EDGE.color)),
    ),
    ...range(CENTRE.everyM, length, CENTRE.everyM).map((station) => light(station, 0, CENTRE.y, CENTRE.color)),
    ...bar(0, BAR.endColor, 1),
    ...bar(length, BAR.endColor, -1),
    ...thresholds.flatMap((station) =>
      station === undefined ? [] : bar(station, BAR.thresholdColor, station < length / 2 ? -1 : 1),
    ),
  ];
}

function taxiwayLights(taxiways: readonly Taxiway[], runways: readonly RunwayAxis[]): SoftLightSource[] {
  const lights = new Map<string, SoftLightSource>();
  function add([x, z]: PlanPoint, color: number): void {
    // Rounding puts lights into 3 m squares, and the first light in a square wins: x from 1.5 to
    // just under 4.5 gives 1. The colour is part of the key, so a blue light never displaces a
    // green one.
    const key = [color, Math.round(x / SAME_LIGHT_M), Math.round(z / SAME_LIGHT_M)].join();
    if (!lights.has(key)) lights.set(key, { position: [x, TAXI.y, z], color });
  }
  const isOnRunway = (point: PlanPoint) =>
    runways.some(({ length, width, toLocal }) => {
      const [along, across] = toLocal(point);
      return along >= 0 && along <= length && Math.abs(across) < width / 2 + BESIDE_RUNWAY_M;
    });

  for (const { points, width } of taxiways) {
    // A missing or zero width counts as 23 m, which puts the edge lights 12.5 m from the centre
    // line.
    const edge = (width || TAXI.usualWidthM) / 2 + TAXI.outsideM;
    for (const { point, direction } of pointsAlongPolyline(points, 0, TAXI.everyM)) {
      // The centre point decides for all three lights, so an edge light is not tested by itself.
      if (isOnRunway(point)) continue;
      add(point, TAXI.centreColor);
      for (const right of [-edge, edge]) add(offsetPoint(point, direction, 0, right), TAXI.edgeColor);
    }
  }
  return [...lights.values()];
}
