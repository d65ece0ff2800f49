/*
 * Plans the edge, centre-line and threshold lights of each runway as plain light sources and draws
 * them all as a single soft-light object. Approach lights are built separately, for the 09/27
 * runway only, and need their own night and update calls. The returned handle switches both kinds
 * together through one root group, while its update reaches just the approach lights.
 */
import type { Group, Object3D } from 'three';
import { rangeInclusive } from '../../../core/plan';
import { addGroup } from '../../../scene/blocks/geometry/scene-objects';
import { buildApproachLights } from '../../../scene/blocks/lights/approach-lights';
import { createSoftLights, type SoftLightSource } from '../../../scene/blocks/lights/soft-lights';
import type { SceneFeature } from '../../../scene/contracts/scene-data';
import { createRunwayAxis, type RunwayAxis } from './runway-axis';

export type KaohsiungRunwayLights = { root: Group; night(on: boolean): void; update(dt?: number): void };

const LIGHT_Y = 0.72;
const COLORS = { red: 0xff3024, yellow: 0xffcc64, edge: 0xfff1d7, centre: 0xfff3df, green: 0x42e88b };
const EDGE = { spacingM: 60, edgeDistanceM: 1, yellowWithinM: 600 };
const CENTRE = { spacingM: 15, redWithinM: 300, alternatingWithinM: 900 };
const BAR_SPACING_M = 10;
const LOOK = { size: 4.5, minPixels: 3, maxPixels: 10, brightness: 2.2 };
const APPROACH = { thresholdRef: '09', length: 720, name: 'RCKH RWY 09 MALSR' };

/** Builds the runway lights and the approach lights of runway 09. They are switched off at first. */
export function buildKaohsiungRunwayLights(
  airfield: Object3D,
  runways: readonly SceneFeature[],
): KaohsiungRunwayLights {
  const root = addGroup(airfield, 'RCKH AIP runway lights', { runtimeLighting: true });
  root.visible = false;
  // A runway without a usable axis is dropped here and gets none of the planned lights.
  const axes = runways.flatMap((runway) => createRunwayAxis(runway, runway.points?.[0], runway.points?.[1]) ?? []);
  const lights = createSoftLights(
    axes.flatMap((axis) => [...planEdgeLights(axis), ...planCentreLights(axis), ...planThresholdBars(axis)]),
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

function planEdgeLights({ length, width, thresholdDistances, createLight }: RunwayAxis): SoftLightSource[] {
  // The defaults also replace an undefined entry, so a threshold without a position counts as the
  // runway's end. The data must list the threshold nearer the start first, or the distances below
  // turn negative between the two.
  const [firstThreshold = 0, secondThreshold = length] = thresholdDistances;
  const edgeAcross = width / 2 + EDGE.edgeDistanceM;
  return rangeInclusive(0, length, EDGE.spacingM).flatMap((along) => {
    // With thresholds at 300 and 3000, a light at 240 gives min(−60, 2760) = −60 and is red; one
    // at 2460 gives min(2160, 540) = 540 and is yellow.
    const distanceInsideThresholds = Math.min(along - firstThreshold, secondThreshold - along);
    const color = edgeColorAt(distanceInsideThresholds);
    return [-edgeAcross, edgeAcross].map((across) => createLight(along, across, LIGHT_Y, color));
  });
}

/**
 * Returns the colour of an edge light by its distance to the nearer threshold, which is negative outside the
 * thresholds.
 */
function edgeColorAt(distanceInsideThresholds: number): number {
  if (distanceInsideThresholds < 0) return COLORS.red;
  return distanceInsideThresholds < EDGE.yellowWithinM ? COLORS.yellow : COLORS.edge;
}

function planCentreLights({ length, createLight }: RunwayAxis): SoftLightSource[] {
  return rangeInclusive(0, length, CENTRE.spacingM).map((along) => {
    // Measured from the ends of the runway, not from its thresholds, unlike the edge lights.
    const distanceToEnd = Math.min(along, length - along);
    // Below 300 m every light is red. From there to 900 m the odd 15 m steps are red: 300 / 15 =
    // 20 stays white, 315 / 15 = 21 is red. Rounding down keeps the alternation when the length is
    // no multiple of 15 and the distance to the far end is uneven.
    const isRed =
      distanceToEnd < CENTRE.redWithinM ||
      (distanceToEnd < CENTRE.alternatingWithinM && Math.floor(distanceToEnd / CENTRE.spacingM) % 2 === 1);
    return createLight(along, 0, LIGHT_Y, isRed ? COLORS.red : COLORS.centre);
  });
}

/** Returns the threshold lights, which are green for approaching aircraft and red for those on the runway. */
function planThresholdBars({ width, thresholdDistances, createLight }: RunwayAxis): SoftLightSource[] {
  return thresholdDistances.flatMap((along, i) => {
    if (along === undefined) return [];
    // The place in the data decides the direction, and a skipped threshold still counts. The first
    // one has the runway ahead of it, towards the end, so its red light faces 1 and its green one
    // −1.
    const [inward, outward] = i === 0 ? ([1, -1] as const) : ([-1, 1] as const);
    // Each position holds two lights back to back; a 60 m wide runway has 7 positions and so 14
    // lights per threshold.
    return rangeInclusive(-width / 2, width / 2, BAR_SPACING_M).flatMap((across) => [
      createLight(along, across, LIGHT_Y, COLORS.green, outward),
      createLight(along, across, LIGHT_Y, COLORS.red, inward),
    ]);
  });
}
