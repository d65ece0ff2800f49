/*
 * Draws a runway's surface and markings, and separately plans and adds its lights. The steady
 * lights of all runways are first planned as plain data, with positions, colours and directions,
 * and then become one object. Flashing lights are built only for the runway named 10/28. The
 * returned `night` and `update` control both kinds, and nothing is lit until `night(true)` is
 * called.
 */
import type { Object3D } from 'three';
import { planLine, rangeInclusive } from '../../../core/plan';
import { buildRunwayEndPaving } from '../../../scene/blocks/airfield/runway-end-paving';
import { buildRunwayMarkings } from '../../../scene/blocks/airfield/runway-markings';
import type { Point } from '../../../scene/blocks/geometry/merged-shapes';
import { BOTH_SIDES } from '../../../scene/blocks/geometry/scene-objects';
import { surfaceLayerHeights } from '../../../scene/blocks/geometry/surface-geometry';
import {
  buildApproachLights,
  buildThresholdFlashers,
  type RunwayFlasherLights,
} from '../../../scene/blocks/lights/approach-lights';
import { createSoftLights, type SoftLightSource } from '../../../scene/blocks/lights/soft-lights';
import type { SceneFeature } from '../../../scene/contracts/scene-data';
import type { GroundHeight } from '../../../scene/contracts/scene-model';
import type { FeatureBehaviour, SongshanSite } from '../site';

const COLOURS = { edge: 0xfff1d7, white: 0xfff3df, red: 0xff3024, green: 0x42e88b };
const EDGE = { spacingM: 60, offsetM: 31 };
const CENTRE = { spacingM: 30, redWithinM: 300, alternatingWithinM: 900 };
const END_LIGHT_OFFSETS_M = rangeInclusive(-29, 29, 10);
const LIGHT_LIFT_M = 0.72;
const LOOK = { size: 4.5, minPixels: 3, maxPixels: 10, brightness: 2.2 };

export function buildRunway(group: Object3D, runway: SceneFeature, { surfaceBatches, mats }: SongshanSite): void {
  // A runway without points gets no strip here, as `ribbon` ignores lines of fewer than two
  // points.
  surfaceBatches.ribbon(group, mats.asphalt, runway.points ?? [], runway.width ?? 0, surfaceLayerHeights.runway);
  buildRunwayEndPaving(group, runway, surfaceLayerHeights.runway);
  buildRunwayMarkings(group, runway, mats.paint, { height: surfaceLayerHeights.runwayPaint });
}

/**
 * Uses only the first two points as the runway's ends, and returns no lights if there are fewer.
 * Distances along the runway count from the first point.
 */
export function planRunwayLights({ points = [] }: SceneFeature, heightAt: GroundHeight): SoftLightSource[] {
  if (points.length < 2) return [];
  const [from, to] = points;
  const { length, ux, uz, toWorld } = planLine(from, to);
  const lights: SoftLightSource[] = [];
  const addLight = (alongRunway: number, toTheRight: number, color: number, direction?: Point) => {
    const [x, z] = toWorld(alongRunway, toTheRight);
    // The ground height is looked up for each lamp, so the rows follow uneven ground.
    const position: Point = [x, heightAt(x, z) + LIGHT_LIFT_M, z];
    lights.push(direction ? { position, color, direction } : { position, color });
  };

  for (const along of rangeInclusive(0, length, EDGE.spacingM)) {
    for (const side of BOTH_SIDES) addLight(along, side * EDGE.offsetM, COLOURS.edge);
  }
  for (const along of rangeInclusive(0, length, CENTRE.spacingM)) {
    // Measuring to the nearer end makes the colour pattern the same from both directions.
    const distanceToEnd = Math.min(along, length - along);
    // At 270 m from an end a light is red. At 330 m it is red as well, because 330 / 30 = 11 is
    // odd, and at 360 m it is white, because 12 is even. From 900 m on all are white.
    const isRed =
      distanceToEnd < CENTRE.redWithinM ||
      (distanceToEnd < CENTRE.alternatingWithinM && Math.floor(distanceToEnd / CENTRE.spacingM) % 2 === 1);
    addLight(along, 0, isRed ? COLOURS.red : COLOURS.white);
  }
  const forward: Point = [ux, 0, uz];
  const backward: Point = [-ux, 0, -uz];
  // At the start, outward is against the runway's direction; at the far end, it is along it.
  const runwayEnds = [
    { alongRunway: 0, outward: backward, inward: forward },
    { alongRunway: length, outward: forward, inward: backward },
  ];
  for (const { alongRunway, outward, inward } of runwayEnds) {
    // Each place holds two lights: a green one directed away from the runway and a red one
    // directed along it.
    for (const toTheRight of END_LIGHT_OFFSETS_M) {
      addLight(alongRunway, toTheRight, COLOURS.green, outward);
      addLight(alongRunway, toTheRight, COLOURS.red, inward);
    }
  }
  return lights;
}

/** Adds the steady runway lights, the approach lights of runway 10 and the threshold flashers of runway 28. */
export function addRunwayLights({ data, groups: { airfield }, heightAt }: SongshanSite): Required<FeatureBehaviour> {
  const runways = data.features.filter(({ kind }) => kind === 'runway');
  const steady = createSoftLights(
    runways.flatMap((runway) => planRunwayLights(runway, heightAt)),
    LOOK,
  );
  steady.name = 'RCSS runway edge, centreline and threshold lights';
  // `mergeMeshesBySharedMaterial` leaves out meshes that have this flag.
  steady.userData.runtimeLighting = true;
  steady.visible = false;
  airfield.add(steady);

  // The builders may return null; such entries are dropped here, so the callbacks below need no
  // check.
  const flashers = runways
    .filter(({ name }) => name === '10/28')
    .flatMap((runway): (RunwayFlasherLights | null)[] => [
      buildApproachLights(airfield, runway, {
        thresholdRef: '10',
        length: 720,
        height: heightAt,
        name: 'RCSS RWY 10 SSALR',
      }),
      buildThresholdFlashers(airfield, runway, { thresholdRef: '28', height: heightAt, name: 'RCSS RWY 28 RTIL' }),
    ])
    .filter((lights) => lights !== null);
  return {
    night(on) {
      steady.visible = on;
      for (const lights of flashers) lights.night(on);
    },
    // Passes the time step on by day, too; only `night` switches the lights.
    update(dt) {
      for (let i = 0; i < flashers.length; i++) flashers[i].update(dt);
    },
  };
}
