import type { Group, Object3D } from 'three';
import { rangeInclusive } from '../../../core/plan';
import { buildApproachLights } from '../../../scene/blocks/lights/approach-lights';
import { createSoftLights, type SoftLightSource } from '../../../scene/blocks/lights/soft-lights';
import type { SceneFeature } from '../../../scene/contracts/scene-data';
import { addGroup } from '../kit/meshes';
import { type RunwayAxis, runwayAxis } from './runway-axis';

export type KaohsiungRunwayLights = { root: Group; night(on: boolean): void; update(dt?: number): void };

const LIGHT_Y = 0.72;
const COLORS = { red: 0xff3024, yellow: 0xffcc64, edge: 0xfff1d7, centre: 0xfff3df, green: 0x42e88b };
const EDGE = { everyM: 60, outsideM: 1, yellowM: 600 };
const CENTRE = { everyM: 15, redM: 300, alternatingM: 900 };
const BAR_EVERY_M = 10;
const LOOK = { size: 4.5, minPixels: 3, maxPixels: 10, brightness: 2.2 };
const APPROACH = { thresholdRef: '09', length: 720, name: 'RCKH RWY 09 MALSR' };

/** The lights of the runways, and the flash that runs in to runway 09. Built dark. */
export function buildKaohsiungRunwayLights(
  airfield: Object3D,
  runways: readonly SceneFeature[],
): KaohsiungRunwayLights {
  const root = addGroup(airfield, 'RCKH AIP runway lights', { runtimeLighting: true });
  root.visible = false;
  const axes = runways.flatMap((runway) => runwayAxis(runway, runway.points?.[0], runway.points?.[1]) ?? []);
  const lights = createSoftLights(
    axes.flatMap((axis) => [...edgeLights(axis), ...centreLights(axis), ...thresholdBars(axis)]),
    LOOK,
  );
  lights.name = 'RCKH runway edge, centreline, threshold and end lights';
  root.add(lights);

  const approaches = runways
    .filter(({ id, name }) => name === '09/27' || id === 'RWY-09-27')
    .flatMap((runway) => buildApproachLights(root, runway, APPROACH) ?? []);
  return {
    root,
    night(on) {
      root.visible = on;
      for (const approach of approaches) approach.night(on);
    },
    update(dt = 0) {
      for (let i = 0; i < approaches.length; i++) approaches[i].update(dt);
    },
  };
}

function edgeLights({ length, width, thresholds, light }: RunwayAxis): SoftLightSource[] {
  const [first = 0, second = length] = thresholds;
  const offset = width / 2 + EDGE.outsideM;
  return rangeInclusive(0, length, EDGE.everyM).flatMap((station) => {
    const inside = Math.min(station - first, second - station);
    const color = inside < 0 ? COLORS.red : inside < EDGE.yellowM ? COLORS.yellow : COLORS.edge;
    return [light(station, -offset, LIGHT_Y, color), light(station, offset, LIGHT_Y, color)];
  });
}

function centreLights({ length, light }: RunwayAxis): SoftLightSource[] {
  return rangeInclusive(0, length, CENTRE.everyM).map((station) => {
    const toEnd = Math.min(station, length - station);
    const isRed = toEnd < CENTRE.redM || (toEnd < CENTRE.alternatingM && Math.floor(toEnd / CENTRE.everyM) % 2 === 1);
    return light(station, 0, LIGHT_Y, isRed ? COLORS.red : COLORS.centre);
  });
}

/** Green for whoever comes in to land, red from the runway. */
function thresholdBars({ width, thresholds, light }: RunwayAxis): SoftLightSource[] {
  return thresholds.flatMap((station, i) => {
    if (station === undefined) return [];
    const inward = i === 0 ? 1 : -1;
    return rangeInclusive(-width / 2, width / 2, BAR_EVERY_M).flatMap((offset) => [
      light(station, offset, LIGHT_Y, COLORS.green, -inward),
      light(station, offset, LIGHT_Y, COLORS.red, inward),
    ]);
  });
}
