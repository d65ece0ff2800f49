import { Group, type Mesh, type MeshStandardMaterial } from 'three';
import { distance, distanceToSegment, mean, type PlanPoint, type Polyline, stepsOf } from '../../../core/plan';
import type { Built } from '../../../scene/blocks/geometry/build-steps';
import { mergeAndRelease } from '../../../scene/blocks/geometry/join-geometries';
import { buildPolygonGeometry } from '../../../scene/blocks/geometry/surface-geometry';
import { roadPointKey } from '../../../scene/blocks/roads/ramps';
import { type RoadSegment, registerDrivingSurface, USUAL_ROAD_WIDTH_M } from '../../../scene/blocks/roads/surfaces';
import type { GroundHeight } from '../../../scene/contracts/scene-model';
import { FORECOURT_CARRIAGEWAY, FORECOURT_PAVING, FORECOURT_Y } from '../forecourt/layout';
import { addMesh, inPlan } from '../sheets';
import { addSelectable, matte, type TaichungSite, tagFeature } from '../site';
import type { TaichungLandsideRecord, TaichungSurroundingsData } from '../surroundings/data';
import { drapePolygons } from '../surroundings/draping';
import type { PlacedTerminalStudy } from '../terminals/terminal-pair';
import { markCarParkSteps } from './car-parks';
import { contactRibbon, planContacts } from './contacts';
import { taichungFrontageGeometry } from './frontage-geometry';
import { addFixtures, placeBenches, placeLampSteps } from './lighting';
import { addKerbFaces, dressSeparator, paintLaneSteps } from './roadside';
import { STREET_NAME, STREET_Y, type Street } from './street';

export type TaichungLandside = NonNullable<Built<typeof buildTaichungFrontageSteps>>;

const ID = 'RCMQ-ZHONGHANG-1';
const DECK = { fromHeightM: 0.12, marginM: 0.65 };

/** Rounding moves the roads a little: for who drives on them, those that meet on the map meet again. */
function joinEnds(roads: readonly RoadSegment[], lineOf: (road: RoadSegment) => Polyline) {
  const meetings = new Map<number, PlanPoint[]>();
  const meetAt = (mapped: PlanPoint) => {
    const key = roadPointKey(mapped);
    if (!meetings.has(key)) meetings.set(key, []);
    return meetings.get(key)!;
  };
  const endsOf = (line: Polyline) => [line[0], line.at(-1)!];
  for (const road of roads) {
    const ends = endsOf(lineOf(road));
    endsOf(road.points).forEach((mapped, i) => {
      meetAt(mapped).push(ends[i]);
    });
  }
  for (const road of roads) {
    for (const mapped of road.points.slice(1, -1)) {
      const ends = meetings.get(roadPointKey(mapped));
      if (!ends) continue;
      const [nearest] = lineOf(road).toSorted((a, b) => distance(a, mapped) - distance(b, mapped));
      ends.splice(0, ends.length, nearest); // who ends at a road ends at one of its corners
    }
  }
  return (road: RoadSegment): PlanPoint[] => {
    const [first, last] = endsOf(road.points).map((mapped) => mean(meetAt(mapped)));
    return [first, ...lineOf(road).slice(1, -1), last];
  };
}

/** The street before the terminals, joined to their roads. Without its record or without the terminals there is none. */
export function* buildTaichungFrontageSteps(
  site: TaichungSite,
  { landside, roads }: Pick<TaichungSurroundingsData, 'landside' | 'roads'>,
  { height: heightAt }: { height: GroundHeight },
) {
  const { terminalAppearance: terminals, groups, groundLook } = site;
  if (landside?.version !== 2 || !terminals) return null;
  const geometry = taichungFrontageGeometry;
  const root = new Group();
  root.name = 'Taichung environment v2 · Zhonghang Road and frontage';
  groups.roads.add(root);
  const street: Street = { root, geometry, terminals, heightAt, isUnderDeck: createDeckTest(terminals), paint: [] };

  const lineOf = (road: RoadSegment) => geometry.render_roads.find(({ id }) => id === road.id)?.points ?? road.points;
  const main = roads
    .filter(({ name }) => name === STREET_NAME)
    .map((road) => ({
      points: lineOf(road),
      width: road.width ?? USUAL_ROAD_WIDTH_M,
      isOneWay: road.oneway === 'yes',
    }));
  const detailRoadIds = new Set<RoadSegment['id']>(landside.detail_road_ids);
  const detailRoads = roads.filter(({ id }) => detailRoadIds.has(id));
  const connections = planContacts(street, detailRoads);

  const asphalt = groundLook.dress(matte(0x525b60, 0.94), 'paving');
  const materials = { stone: matte(0xb5b5a6, 0.96), planting: matte(0x667b49, 1) };
  const carriageways = drapePolygons(geometry.pavement, heightAt, STREET_Y.pavement).deleteAttribute('uv');
  const joined = joinEnds(detailRoads, lineOf);
  for (const road of detailRoads) {
    const profilePoints = joined(road);
    const profileElevations = profilePoints.map(([x, z]) => heightAt(x, z) + STREET_Y.pavement);
    registerDrivingSurface(groups.roads, carriageways, { ...road, profilePoints, profileElevations });
  }
  const corners = detailRoads.flatMap(joined);
  for (const { id, points, width = USUAL_ROAD_WIDTH_M } of roads) {
    if (detailRoadIds.has(id)) continue;
    yield;
    for (const end of [points[0], points.at(-1)!]) {
      const corner = corners.find((place) => distance(place, end) < width / 2);
      if (!corner) continue;
      const profilePoints = [end, corner]; // a side road is drawn up to the street's pavement only
      const profileElevations = profilePoints.map(([x, z]) => heightAt(x, z) + STREET_Y.pavement);
      registerDrivingSurface(groups.roads, carriageways, { width, profilePoints, profileElevations });
    }
  }
  const paved = mergeAndRelease([carriageways, ...connections.map(contactRibbon)]);
  const pavement = addMesh(root, 'Restored source streets and parking aisles', paved, asphalt);
  tagFeature(pavement, ID);
  addSelectable(site, ID, pavement);
  addMesh(
    root,
    'Estimated roadside pedestrian paving',
    drapePolygons(geometry.sidewalks, heightAt, STREET_Y.sidewalk),
    materials.stone,
  );
  addMesh(
    root,
    'Estimated planted carriageway separator',
    drapePolygons(geometry.median, heightAt, STREET_Y.median),
    materials.planting,
  );
  matchForecourt(street, asphalt);
  yield;

  for (const road of main) yield* paintLaneSteps(street, road);
  addKerbFaces(street, materials.stone);
  dressSeparator(street, materials);
  yield;
  const parkingBays = yield* markCarParkSteps(street, landside.parking_areas);
  yield;
  const lampPositions = yield* placeLampSteps(street, main);
  yield;
  const night = addFixtures(street, lampPositions);
  const lines = groundLook.dress(matte(0xe8e4d3), 'paint');
  addMesh(root, 'Estimated lane, parking and sheltered waiting markings', mergeAndRelease(street.paint), lines);
  return {
    root,
    features: [
      describeStreet(
        main.flatMap(({ points }) => points),
        landside,
      ),
    ],
    connections,
    parkingBays,
    lampCount: lampPositions.length,
    lampPositions,
    shelterLightCount: placeBenches(terminals).length,
    detailRoadIds,
    night,
  };
}

function createDeckTest({ study: { records }, toScene }: PlacedTerminalStudy): Street['isUnderDeck'] {
  const reach = records.uphillVehicleEntry.width / 2 + DECK.marginM;
  const spans = [records.uphillVehicleEntry, records.longElevatedRoad]
    .flatMap(({ samples }) => stepsOf(samples.map(toScene)))
    .filter((span) => span.some(([, y]) => y > DECK.fromHeightM))
    .map((span) => span.map(inPlan));
  return ([x, z]) => spans.some((span) => distanceToSegment(span[0], span[1], x, z) < reach);
}

/** Street and forecourt get one asphalt, and one paving that runs through from the kerb to the doors. */
function matchForecourt({ terminals: { roads }, geometry }: Street, asphalt: MeshStandardMaterial): void {
  asphalt.color.copy(((roads.getObjectByName(FORECOURT_CARRIAGEWAY) as Mesh).material as MeshStandardMaterial).color);
  const paving = roads.getObjectByName(FORECOURT_PAVING) as Mesh;
  paving.geometry.dispose();
  paving.geometry = buildPolygonGeometry(geometry.forecourt_paving, FORECOURT_Y.paving).applyMatrix4(
    roads.matrixWorld.clone().invert(),
  );
}

function describeStreet(points: Polyline, { main_way_ids, main_length_m }: TaichungLandsideRecord) {
  return {
    id: ID,
    kind: 'road',
    name: STREET_NAME,
    ref: '台10乙',
    points,
    center: mean(points),
    focus_height: 0,
    focus_distance: 1800,
    road_context: true,
    source_way_ids: main_way_ids,
    length_m: main_length_m,
    status: 'source-snapshot',
    height_status: 'visual-estimate',
    operational_status: 'unverified',
    architecture: '來源道路線形、雙向分隔與航廈銜接外觀；路寬、分隔島、車格、候車邊帶及路燈為模型估計。',
    accuracy:
      '© OpenStreetMap contributors · ODbL；保留中航路一段八個來源路段。此模型不提供營運路徑、真實車位數或公車月台配置。',
  };
}
