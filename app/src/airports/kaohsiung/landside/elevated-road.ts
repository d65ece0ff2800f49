import { type BufferGeometry, type Group, MathUtils, type Matrix4, type Object3D } from 'three';
import {
  distancesAlong,
  type PlanPoint,
  type Polyline,
  placeFrom,
  planLine,
  pointAlong,
  seriesBelow,
} from '../../../core/plan';
import { slabUnderRibbon } from '../../../scene/blocks/geometry/slab';
import { buildRibbonGeometry } from '../../../scene/blocks/geometry/surface-geometry';
import { registerDrivingSurface } from '../../../scene/blocks/roads/surfaces';
import { addInstancedMesh, boxInstanceMatrix, UNIT_BOX } from '../kit/instances';
import { addBox, addGroup, addSolid, extrudeFootprint } from '../kit/meshes';
import { SIGNS } from '../kit/profiles';
import type { KaohsiungMaterials } from '../materials';
import { type ElevatedRoadPath, type KaohsiungFeature, VISUAL_ESTIMATE } from '../scene-data';
import type { KaohsiungSite } from '../site';
import type { TerminalDetail } from '../terminals/records';
import { placeBesideLanes } from './footings';
import { correctRampElevations, DEPARTURE_RAMP_WAY, rampWidthAt } from './ramp-profile';

// Metres, by eye: this is no bridge design.
const DECK = { below: 0.02, depth: 0.9 };
const PIER = { first: 15, every: 30, fromHeight: 2.5, side: 1.3, footY: 0.07 };
/** How far a pier's feet stand from the middle; nearer where lanes run all along the deck. */
const ASIDE_SHARES = [0.32, 0.2];
const FOOTING = { y: 0.1, side: 2.3, height: 0.3 };
const CROSSHEAD = { share: 0.85, height: 0.6, thickness: 1.8 };
const RAMP_FOOT = { length: 15, width: 7 };
const LANDING = { depth: 9, bottom: 11.18, top: 12.08 };
const LANES = { lines: 4, width: 3.5, every: 9, dash: 4, y: 12.035, thickness: 0.025, dashWidth: 0.12 };

/** The ramps and viaducts of a road feature; the departure road also gets the kerb before the hall. */
export function buildElevatedRoads(group: Object3D, feature: KaohsiungFeature, site: KaohsiungSite): void {
  for (const path of feature.paths ?? []) buildElevatedRoadPath(group, path, site);
  if (feature.id !== 'DEPARTURE-ROAD') return;
  const hall = site.data.features.find(({ id }) => id === 'INT')?.terminal_detail;
  if (hall) buildUpperCurbLanding(group, hall, site.materials);
}

function buildElevatedRoadPath(group: Object3D, given: ElevatedRoadPath, site: KaohsiungSite): void {
  const { points, elevations_m: heights, height_status: status } = given;
  const hasHeights = Array.isArray(heights) && heights.length === points.length && heights.every(Number.isFinite);
  if (status !== VISUAL_ESTIMATE || !hasHeights || points.length < 2) return;
  const path = site.isIntegrated ? correctRampElevations(given) : given;
  const deck = isDepartureRamp(path) ? departureRampDeck(path) : deckOf(path);
  const surface = buildRibbonGeometry(deck.points, deck.widths, deck.heights);
  addSolid(group, `elevated-road-surface-${path.id}`, surface, site.materials.asphalt);
  registerDrivingSurface(site.groups.roads, surface, path);
  buildElevatedRoadStructure(group, path.id, deck, surface, site.materials);
}

const isDepartureRamp = ({ source }: ElevatedRoadPath): boolean => source?.way === DEPARTURE_RAMP_WAY;

/** A road's middle line, with height and width at each of its points. */
type Deck = { points: Polyline; heights: readonly number[]; widths: readonly number[] };

const deckOf = ({ points, elevations_m: heights, width }: ElevatedRoadPath): Deck => {
  return { points, heights, widths: points.map(() => width) };
};

/** It begins and ends as wide as the roads on the ground. */
function departureRampDeck(path: ElevatedRoadPath): Deck {
  const stations = distancesAlong(path.points);
  const length = stations.at(-1)!;
  const all = [...stations, RAMP_FOOT.length, length - RAMP_FOOT.length].sort((a, b) => a - b);
  const places = all.map((along) => placeOnDeck(deckOf(path), stations, along));
  return {
    points: places.map(({ point }) => point),
    heights: places.map(({ height }) => height),
    widths: places.map(({ height }, i) => {
      const share = Math.min(1, Math.min(all[i], length - all[i]) / RAMP_FOOT.length);
      return MathUtils.lerp(RAMP_FOOT.width, rampWidthAt(height), share);
    }),
  };
}

function placeOnDeck({ points, heights, widths }: Deck, stations: readonly number[], along: number) {
  const { point, segment: i } = pointAlong(points, along, stations);
  const share = MathUtils.inverseLerp(stations[i], stations[i + 1], along);
  return {
    point,
    height: MathUtils.lerp(heights[i], heights[i + 1], share),
    width: MathUtils.lerp(widths[i], widths[i + 1], share),
    line: planLine(points[i], points[i + 1]),
  };
}

/** The solid deck under a road's surface, and a pair of piers wherever the deck is high enough for them. */
function buildElevatedRoadStructure(
  parent: Object3D,
  id: string,
  deck: Deck,
  surface: BufferGeometry,
  { concrete }: KaohsiungMaterials,
): Group {
  const group = addGroup(parent, `elevated-road-structure-${id}`, {
    accuracy: 'Visual estimate:0.9m deck,30m support rhythm; not a surveyed bridge design',
  });
  addSolid(group, 'bridge-deck-solid', slabUnderRibbon(surface, DECK.below, DECK.depth), concrete);

  const [shafts, crossheads, footings]: Matrix4[][] = [[], [], []];
  const stations = distancesAlong(deck.points);
  function feetAt(along: number, asideShare: number): PlanPoint[] {
    const { point, width, line } = placeOnDeck(deck, stations, along);
    return SIGNS.map((side) => placeFrom(point, [line.ux, line.uz], 0, side * asideShare * width));
  }
  function standNear(due: number) {
    const stretch = [due - PIER.every / 2, due + PIER.every / 2] as const;
    for (const share of ASIDE_SHARES) {
      const along = placeBesideLanes(due, stretch, FOOTING.side, (place) => feetAt(place, share));
      if (along !== undefined) return { ...placeOnDeck(deck, stations, along), feet: feetAt(along, share) };
    }
    return undefined;
  }
  for (const due of seriesBelow(PIER.first, stations.at(-1)!, PIER.every)) {
    const place = standNear(due);
    if (!place || place.height <= PIER.fromHeight) continue;
    const { point, height, width, line, feet } = place;
    const top = height - DECK.depth - CROSSHEAD.height;
    for (const [x, z] of feet) {
      shafts.push(boxInstanceMatrix(x, (PIER.footY + top) / 2, z, PIER.side, top - PIER.footY, PIER.side));
      footings.push(boxInstanceMatrix(x, FOOTING.y, z, FOOTING.side, FOOTING.height, FOOTING.side));
    }
    const { thickness, height: tall, share } = CROSSHEAD;
    crossheads.push(boxInstanceMatrix(point[0], top + tall / 2, point[1], thickness, tall, share * width, line.yaw));
  }
  addInstancedMesh(group, 'bridge-pier-shafts', UNIT_BOX, concrete, shafts);
  addInstancedMesh(group, 'bridge-pier-crossheads', UNIT_BOX, concrete, crossheads);
  addInstancedMesh(group, 'bridge-pier-footings', UNIT_BOX, concrete, footings);
  return group;
}

/** The pavement between the hall's doors and the departure road, and the lanes beyond it. */
function buildUpperCurbLanding(
  group: Object3D,
  { frontage: [west, east] }: TerminalDetail,
  { concrete, paint }: KaohsiungMaterials,
): void {
  const southOf = ([x, z]: PlanPoint, metres: number): PlanPoint => [x, z + metres];
  const outline = [west, east, southOf(east, LANDING.depth), southOf(west, LANDING.depth)];
  const landing = extrudeFootprint(outline, LANDING.top - LANDING.bottom, LANDING.bottom, concrete);
  landing.name = 'upper-curb-landing';
  group.add(landing);

  const { length, yaw, toWorld } = planLine(west, east);
  for (let line = 1; line <= LANES.lines; line++) {
    for (let from = 0; from < length; from += LANES.every) {
      const [x, z] = southOf(toWorld(from + LANES.dash / 2), LANDING.depth + line * LANES.width);
      const dash = Math.min(LANES.dash, length - from);
      addBox(group, 'frontage-lane-dash', [dash, LANES.thickness, LANES.dashWidth], [x, LANES.y, z], yaw, paint);
    }
  }
}
