import { type BufferGeometry, type Group, MathUtils, type Matrix4, type Object3D } from 'three';
import { type PlanPoint, planLine, segmentsOf } from '../../../core/plan';
import { slabUnderRibbon } from '../../../scene/blocks/geometry/slab';
import { buildRibbonGeometry } from '../../../scene/blocks/geometry/surface-geometry';
import { registerDrivingSurface } from '../../../scene/blocks/roads/surfaces';
import { addInstancedMesh, boxInstanceMatrix, UNIT_BOX } from '../kit/instances';
import { addBox, addGroup, addSolid, extrudeFootprint } from '../kit/meshes';
import type { KaohsiungMaterials } from '../materials';
import { type ElevatedRoadPath, type KaohsiungFeature, VISUAL_ESTIMATE } from '../scene-data';
import type { KaohsiungSite } from '../site';
import type { TerminalDetail } from '../terminals/records';
import { correctRampElevations, DEPARTURE_RAMP_WAY, rampWidthAt } from './ramp-profile';

// Metres, by eye: this is no bridge design.
const DECK = { below: 0.02, depth: 0.9 };
const PIER = { first: 15, every: 30, fromHeight: 2.5, asideShare: 0.32, side: 1.3, footY: 0.07 };
const FOOTING = { y: 0.1, side: 2.3, height: 0.3 };
const CROSSHEAD = { share: 0.85, height: 0.6, thickness: 1.8 };
const SHORTEST_SEGMENT = 0.001;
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
  const surface = isDepartureRamp(path)
    ? buildDepartureRampRibbon(path)
    : buildRibbonGeometry(points, path.width, path.elevations_m);
  addSolid(group, `elevated-road-surface-${path.id}`, surface, site.materials.asphalt);
  registerDrivingSurface(site.groups.roads, surface, path);
  buildElevatedRoadStructure(group, path, surface, site.materials);
}

const isDepartureRamp = ({ source }: ElevatedRoadPath): boolean => source?.way === DEPARTURE_RAMP_WAY;

function buildDepartureRampRibbon({ points, elevations_m: heights }: ElevatedRoadPath): BufferGeometry {
  return buildRibbonGeometry(points, heights.map(rampWidthAt), heights);
}

/** The solid deck under a road's surface, and a pair of piers wherever the deck is high enough for them. */
function buildElevatedRoadStructure(
  parent: Object3D,
  path: ElevatedRoadPath,
  surface: BufferGeometry,
  { concrete }: KaohsiungMaterials,
): Group {
  const group = addGroup(parent, `elevated-road-structure-${path.id}`, {
    accuracy: 'Visual estimate:0.9m deck,30m support rhythm; not a surveyed bridge design',
  });
  addSolid(group, 'bridge-deck-solid', slabUnderRibbon(surface, DECK.below, DECK.depth), concrete);

  const [shafts, crossheads, footings]: Matrix4[][] = [[], [], []];
  let ahead = PIER.first;
  segmentsOf(path.points).forEach(({ length, yaw, toWorld }, i) => {
    if (length < SHORTEST_SEGMENT) return;
    for (; ahead <= length; ahead += PIER.every) {
      const height = MathUtils.lerp(path.elevations_m[i], path.elevations_m[i + 1], ahead / length);
      if (height <= PIER.fromHeight) continue;
      const width = isDepartureRamp(path) ? rampWidthAt(height) : path.width;
      const top = height - DECK.depth - CROSSHEAD.height;
      for (const side of [-1, 1]) {
        const [x, z] = toWorld(ahead, side * PIER.asideShare * width);
        shafts.push(boxInstanceMatrix(x, (PIER.footY + top) / 2, z, PIER.side, top - PIER.footY, PIER.side));
        footings.push(boxInstanceMatrix(x, FOOTING.y, z, FOOTING.side, FOOTING.height, FOOTING.side));
      }
      const [x, z] = toWorld(ahead);
      const { thickness, height: tall, share } = CROSSHEAD;
      crossheads.push(boxInstanceMatrix(x, top + tall / 2, z, thickness, tall, share * width, yaw));
    }
    ahead -= length;
  });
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
