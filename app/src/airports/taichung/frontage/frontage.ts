/*
 * Assembles the street in front of the terminals from prepared outlines, the mapped roads and the
 * terminals' own records. The main generator makes one `Street` object and passes it to the
 * helpers, which add meshes to its `root` and collect painted lines in its `paint` list. The
 * pavement comes first, then markings, kerbs, stalls and lamps, and the paint is merged only after
 * the last helper has added to it. The generator yields between steps, so the caller can spread
 * the work. Besides its own meshes, it changes the materials and the paving of the terminals'
 * forecourt.
 */
import { type BufferGeometry, Group, type Material, type Mesh, type MeshStandardMaterial } from 'three';
import { distanceToSegment, meanPoint, type Polyline, segmentsOf } from '../../../core/plan';
import { mergeAndDispose } from '../../../scene/blocks/geometry/join-geometries';
import { addSurface } from '../../../scene/blocks/geometry/scene-objects';
import type { BuildResult } from '../../../scene/blocks/geometry/sliced-build';
import { buildPolygonGeometry } from '../../../scene/blocks/geometry/surface-geometry';
import type { CityLightingState } from '../../../scene/blocks/lights/city-lighting';
import { DEFAULT_ROAD_WIDTH_M, type RoadSegment } from '../../../scene/blocks/roads/surfaces';
import type { GroundHeight } from '../../../scene/contracts/scene-model';
import { FORECOURT_CARRIAGEWAY, FORECOURT_MARKINGS, FORECOURT_PAVING, FORECOURT_Y } from '../forecourt/layout';
import { toPlanPoint } from '../sheets';
import { addSelectable, createPlainMaterial, type TaichungSite, tagFeature } from '../site';
import type { TaichungLandsideRecord, TaichungSurroundingsData } from '../surroundings/data';
import { drapePolygons } from '../surroundings/draping';
import type { PlacedTerminalStudy } from '../terminals/terminal-pair';
import { markCarParksInSlices } from './car-parks';
import { buildConnectionSurface, planConnections } from './contacts';
import { registerCarriagewayInSlices } from './driven-roads';
import { taichungFrontageGeometry } from './frontage-geometry';
import { addFixtures, createGroundLightSwitch, MIN_STREET_LIGHT_LEVEL, placeLampsInSlices } from './lighting';
import { addKerbFaces, addMedianKerbsAndShrubs, paintLanesInSlices } from './roadside';
import { STREET_NAME, STREET_Y, type Street } from './street';

export type TaichungLandside = NonNullable<BuildResult<typeof buildTaichungFrontageInSlices>>;

const ID = 'RCMQ-ZHONGHANG-1';
/**
 * A road counts as a deck where it is higher than `minHeightM`. `marginM` widens the strip below
 * it on both sides.
 */
const DECK = { minHeightM: 0.12, marginM: 0.65 };

/**
 * Builds the street in front of the terminals and connects it to their roads. Returns null if the data of the street or
 * of the terminals is missing.
 */
export function* buildTaichungFrontageInSlices(
  site: TaichungSite,
  { landside, roads }: Pick<TaichungSurroundingsData, 'landside' | 'roads'>,
  { height: heightAt }: { height: GroundHeight },
  carParkPaving: Material,
) {
  const { terminalAppearance: terminals, groups, groundLook } = site;
  // This check comes before the group is added, so a null result leaves the scene unchanged.
  if (landside?.version !== 2 || !terminals) return null;
  const geometry = taichungFrontageGeometry;
  const root = new Group();
  root.name = 'Taichung environment v2 · Zhonghang Road and frontage';
  groups.roads.add(root);
  const street: Street = {
    root,
    geometry,
    terminals,
    heightAt,
    isUnderDeck: createUnderDeckTest(terminals),
    paint: [],
  };

  // Roads without a smoothed version keep their mapped points.
  const smoothedLineOf = (road: RoadSegment) =>
    geometry.render_roads.find(({ id }) => id === road.id)?.points ?? road.points;
  // These roads, chosen by name, get lane paint and lamps. `streetRoads` below is chosen by id and
  // serves for the connections and the driving surface, so the two lists need not match.
  const mainRoads = roads
    .filter(({ name }) => name === STREET_NAME)
    .map((road) => ({
      points: smoothedLineOf(road),
      width: road.width ?? DEFAULT_ROAD_WIDTH_M,
      isOneWay: road.oneway === 'yes',
    }));
  const detailRoadIds = new Set<RoadSegment['id']>(landside.detail_road_ids);
  const streetRoads = roads.filter(({ id }) => detailRoadIds.has(id));
  const connections = planConnections(street, streetRoads);

  const asphalt = groundLook.addGroundDetail(createPlainMaterial(0x525b60, 0.94), 'paving');
  const materials = { stone: createPlainMaterial(0xb5b5a6, 0.96), planting: createPlainMaterial(0x667b49, 1) };
  const carriageways = drapePolygons(geometry.pavement, heightAt, STREET_Y.pavement).deleteAttribute('uv');
  // This must come before the merge below, which takes over `carriageways` and disposes of it.
  yield* registerCarriagewayInSlices(street, { carriageways, roads, streetRoads, smoothedLineOf }, groups.roads);
  const paved = mergeAndDispose([carriageways, ...connections.map(buildConnectionSurface)]);
  const pavement = addSurface(root, 'Restored source streets and parking aisles', paved, asphalt);
  tagFeature(pavement, ID);
  addSelectable(site, ID, pavement);
  addSidewalksAndMedian(street, materials);

  // These are the materials of the terminals' own meshes, not copies, so the changes below also
  // show on the forecourt.
  const forecourt = {
    asphalt: findForecourtMesh(terminals, FORECOURT_CARRIAGEWAY).material,
    paint: findForecourtMesh(terminals, FORECOURT_MARKINGS).material,
    paving: findForecourtMesh(terminals, FORECOURT_PAVING).material,
  };
  groundLook.addGroundDetail(forecourt.asphalt, 'paving');
  groundLook.addGroundDetail(forecourt.paint, 'paint');
  // Gives the street the colour of the forecourt's asphalt, so that no seam shows where they meet.
  // The value is copied, so a later change of one does not reach the other.
  asphalt.color.copy(forecourt.asphalt.color);
  replaceForecourtPaving(street);
  yield;

  for (const road of mainRoads) yield* paintLanesInSlices(street, road);
  addKerbFaces(street, materials.stone);
  addMedianKerbsAndShrubs(street, materials);
  yield;
  // `yield*` passes on the pauses of the inner generator and evaluates to its return value, here
  // the number of stalls.
  const parkingBays = yield* markCarParksInSlices(street, landside.parking_areas);
  yield;
  const lampPositions = yield* placeLampsInSlices(street, mainRoads);
  yield;
  // Also adds the line of the waiting area to `street.paint`, so it has to run before the paint is
  // merged below.
  const { night, shelterLightCount } = addFixtures(street, lampPositions);
  const lines = groundLook.addGroundDetail(createPlainMaterial(0xe8e4d3), 'paint');
  addSurface(root, 'Estimated lane, parking and sheltered waiting markings', mergeAndDispose(street.paint), lines);
  const carParks = landside.parking_areas.map(({ rectangle }) => rectangle);
  // The set holds each material once, even if forecourt meshes share one, so that the ground light
  // is not applied to it twice.
  const ground = new Set([asphalt, materials.stone, lines, carParkPaving, ...Object.values(forecourt)]);
  const switchGroundLight = createGroundLightSwitch([...ground], lampPositions, carParks);
  return {
    root,
    features: [
      describeStreet(
        mainRoads.flatMap(({ points }) => points),
        landside,
      ),
    ],
    connections,
    parkingBays,
    lampCount: lampPositions.length,
    lampPositions,
    detailRoadIds,
    shelterLightCount,
    // Inside this method, `night` is the function from `addFixtures`, not the method itself. The
    // fixtures' glow pools and glazing follow the level, while the ground light is only on or off:
    // at level 0.5 the pools have half their opacity, but the ground light is fully on.
    night(state: Pick<CityLightingState, 'street'>): void {
      night(state);
      switchGroundLight(state.street > MIN_STREET_LIGHT_LEVEL);
    },
  };
}

function addSidewalksAndMedian(
  { root, geometry, heightAt }: Street,
  { stone, planting }: Record<'stone' | 'planting', Material>,
): void {
  const sidewalks = drapePolygons(geometry.sidewalks, heightAt, STREET_Y.sidewalk);
  addSurface(root, 'Estimated roadside pedestrian paving', sidewalks, stone);
  const median = drapePolygons(geometry.median, heightAt, STREET_Y.median);
  addSurface(root, 'Estimated planted carriageway separator', median, planting);
}

/** Returns a test for whether a point lies below one of the terminals' elevated roads. */
function createUnderDeckTest({ study, toScene }: PlacedTerminalStudy): Street['isUnderDeck'] {
  // The width of the entry road serves for both roads. With a width of 8, points less than 4.65 m
  // from a centre line count as below the deck.
  const { uphillVehicleEntry: entryRoad, longElevatedRoad: exitRoad } = study.records;
  const halfWidth = entryRoad.width / 2 + DECK.marginM;
  // A segment is kept if either end is above the limit, so the piece of a ramp that leaves the
  // ground counts as well. Heights must be compared in scene coordinates, before `toPlanPoint`
  // drops them.
  const elevatedSegments = [entryRoad, exitRoad]
    .flatMap(({ samples }) => segmentsOf(samples.map(toScene)))
    .filter((ends) => ends.some(([, y]) => y > DECK.minHeightM))
    .map((ends) => ends.map(toPlanPoint));
  return ([x, z]) => elevatedSegments.some(([from, to]) => distanceToSegment(from, to, x, z) < halfWidth);
}

/**
 * The cast rests on a precondition: the terminals' roads contain a mesh of this name with a single
 * standard material.
 */
const findForecourtMesh = ({ roads }: PlacedTerminalStudy, name: string) =>
  roads.getObjectByName(name) as Mesh<BufferGeometry, MeshStandardMaterial>;

/** Replaces the paving of the forecourt by one that also covers the ground between the street's kerb and the doors. */
function replaceForecourtPaving({ terminals, geometry }: Street): void {
  const paving = findForecourtMesh(terminals, FORECOURT_PAVING);
  // `invert` changes a matrix in place, hence the clone. `matrixWorld` is read as it stands, so
  // the terminals must have been placed and their matrices updated before.
  const sceneToForecourt = terminals.roads.matrixWorld.clone().invert();
  paving.geometry.dispose();
  // The outlines are in scene coordinates, but the mesh hangs below the terminals' roads, whose
  // transform would move them a second time. The inverse matrix cancels that.
  paving.geometry = buildPolygonGeometry(geometry.forecourt_paving, FORECOURT_Y.paving).applyMatrix4(sceneToForecourt);
}

/**
 * `points` joins the lines of all main roads one after another, so neighbouring points can belong
 * to different roads. It also sets the centre of the feature.
 */
function describeStreet(points: Polyline, { main_way_ids, main_length_m }: TaichungLandsideRecord) {
  return {
    id: ID,
    kind: 'road',
    name: STREET_NAME,
    ref: '台10乙',
    points,
    center: meanPoint(points),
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
