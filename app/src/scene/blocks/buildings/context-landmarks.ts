import { type BufferGeometry, Group, type Material, Mesh } from 'three';
import { boundsCentre, distance, lerpPlanPoint, type Polyline, resample, scaleAbout } from '../../../core/plan';
import type { SceneFeature } from '../../contracts/scene-data';
import type { GroundHeight, SceneModel } from '../../contracts/scene-model';

import { mergeAndDispose } from '../geometry/join-geometries';
import { createMergedShapes, type MergedShapes } from '../geometry/merged-shapes';
import type { SlicedBuild } from '../geometry/sliced-build';
import { buildRibbonGeometry } from '../geometry/surface-geometry';
import { highestGroundUnderRoad } from '../roads/courses';
import { buildExhibitionHall, buildStationHall, buildStationTower } from './landmark-halls';
import { createLandmarkMaterials, type LandmarkMaterials } from './landmark-materials';
import { buildAthleticsStadium, buildBallPark } from './landmark-stadiums';

/** A landmark, road or open space around an airport. Positions and sizes are in scene metres. */
export type ContextFeature = {
  /** Selects the model, for example "park". Any unknown kind becomes a plain block with bands of glass. */
  kind: string;
  id?: string;
  name: string;
  /** The outline, or the centre line of roads and runways. */
  points: Polyline;
  /** The height of buildings, or the width of roads and runways. */
  height?: number;
  /** Roads: whether they have a dashed centre line. */
  paint?: boolean;
  /** Water: holes in the outline. */
  holes?: readonly Polyline[];
  /** Sports fields: "grass" or, by default, clay. */
  surface?: string;
  /** Station towers: number of storeys. */
  levels?: number;
  /** Stadiums: outline of the playing field. */
  pitch?: Polyline;
  /** Station halls: the direction across the tracks, radians. */
  crossAxis?: number;
  /** Station halls: openings in the walls. `from` and `to` are shares of the side's length. */
  portals?: readonly (readonly [side: number, from: number, to: number])[];
  /** Station halls: outlines of the long bands that make up the roof. */
  strips?: readonly Polyline[];
  /** If given, the landmark can be searched and selected. */
  place?: Partial<SceneFeature> & Pick<SceneFeature, 'id'>;
};

type LandmarkModel = Pick<SceneModel, 'features' | 'selectables'> & {
  groups: Pick<SceneModel['groups'], 'terrain' | 'roads' | 'buildings'>;
};

const NOT_BUILT = new Set(['urban', 'tower']);
const ON_THE_GROUND = new Set(['park', 'field', 'water', 'mapped-runway']);
const DEFAULT_FOCUS_DISTANCE_M = 650;

const ROAD = { stepM: 32, raise: 0.48, tileM: 2000 };
const ROAD_DASHES = { width: 0.14, dash: 4, gap: 8, raise: 0.04 };
const RUNWAY = { stepM: 20, raise: 1.15, widthFactor: 1.1 };
const RUNWAY_DASHES = { width: 0.65, dash: 28, gap: 19, raise: 0.1 };

/** Adds the landmarks to the model. Returns those that can be searched and selected. */
export function* buildContextLandmarksInSlices(
  model: LandmarkModel,
  features: readonly ContextFeature[],
  heightAt: GroundHeight,
): SlicedBuild<SceneFeature[]> {
  const materials = createLandmarkMaterials();
  const places: SceneFeature[] = [];

  for (const feature of features) {
    const { kind, name, points } = feature;
    if (NOT_BUILT.has(kind) || kind === 'road') continue;
    const group = new Group();
    group.name = name;
    const ground = heightAt(...boundsCentre(points));
    const shapes = createMergedShapes(group);
    const { water, green, clay } = materials;
    if (kind === 'mapped-runway') addRunway(shapes, materials, feature, heightAt);
    else if (kind === 'water') shapes.surface(points, 0.07, water, feature.holes);
    else if (kind === 'park') shapes.surface(points, ground + 0.12, green);
    else if (kind === 'field') shapes.surface(points, ground + 0.26, feature.surface === 'grass' ? green : clay);
    else if (kind === 'world-games-stadium') buildAthleticsStadium(shapes, materials, feature, heightAt);
    else if (kind === 'stadium') buildBallPark(shapes, materials, feature, heightAt);
    else if (kind === 'station-office' || kind === 'station-hotel')
      buildStationTower(shapes, materials, feature, ground);
    else if (kind === 'museum' || kind === 'gallery') buildExhibitionHall(shapes, materials, feature, ground);
    else if (kind.endsWith('-hall')) buildStationHall(shapes, group, materials, feature, heightAt);
    else addBlock(shapes, materials, feature, ground);
    for (const mesh of shapes.finish()) mesh.castShadow = false;
    model.groups[ON_THE_GROUND.has(kind) ? 'terrain' : 'buildings'].add(group);
    if (feature.place && kind !== 'mapped-runway') places.push(addPlace(model, group, feature, feature.place, ground));
    yield;
  }

  const roads = features.filter(({ kind }) => kind === 'road');
  for (const [tile, { paving, paint }] of buildRoadTiles(roads, heightAt)) {
    const { asphalt, silver } = materials;
    model.groups.roads.add(createRoadMesh(mergeAndDispose(paving), asphalt, `Context roads ${tile}`));
    if (paint.length === 0) continue;
    model.groups.roads.add(createRoadMesh(mergeAndDispose(paint), silver, `Context road markings ${tile}`));
  }
  return places;
}

function createRoadMesh(geometry: BufferGeometry, material: Material, name: string): Mesh {
  const mesh = new Mesh(geometry, material);
  mesh.name = name;
  mesh.receiveShadow = true;
  return mesh;
}

function addPlace(
  model: LandmarkModel,
  group: Group,
  { points, height = 0 }: ContextFeature,
  place: NonNullable<ContextFeature['place']>,
  ground: number,
): SceneFeature {
  group.traverse((object) => {
    object.userData['featureId'] = place.id;
  });
  model.features.set(place.id, group);
  model.selectables.push(group);
  return {
    ...place,
    center: boundsCentre(points),
    kind: 'place',
    focus_height: ground + 0.5 * height,
    focus_distance: place.focus_distance ?? DEFAULT_FOCUS_DISTANCE_M,
  };
}

/** Returns the width of a road or runway. The map data store it in the field `height`. */
export const getPavementWidth = ({ height: storedWidth = 0 }: ContextFeature): number => storedWidth;

/** Builds the geometries of the roads, grouped by tile. */
function buildRoadTiles(roads: readonly ContextFeature[], heightAt: GroundHeight) {
  const tiles = new Map<string, { paving: BufferGeometry[]; paint: BufferGeometry[] }>();
  const surfaceAt: GroundHeight = (x, z) => heightAt(x, z) + ROAD.raise;
  for (const road of roads) {
    const { points, paint } = road;
    const key = boundsCentre(points)
      .map((middle) => Math.floor(middle / ROAD.tileM))
      .join();
    const tile = tiles.get(key) ?? { paving: [], paint: [] };
    tiles.set(key, tile);
    const line = resample(points, ROAD.stepM);
    const heights = line.map(([x, z]) => surfaceAt(x, z));
    tile.paving.push(buildRibbonGeometry(line, getPavementWidth(road), heights));
    if (paint) tile.paint.push(...buildDashes(line, surfaceAt, ROAD_DASHES));
  }
  return tiles;
}

/** Adds the runway of a neighbouring airfield, high enough to clear the ground over its whole width. */
function addRunway(
  shapes: MergedShapes,
  { asphalt, silver }: LandmarkMaterials,
  runway: ContextFeature,
  heightAt: GroundHeight,
): void {
  const { points } = runway;
  const width = getPavementWidth(runway);
  const surfaceAt: GroundHeight = (x, z) =>
    RUNWAY.raise + highestGroundUnderRoad(heightAt, x, z, RUNWAY.widthFactor * width);
  const line = resample(points, RUNWAY.stepM);
  const heights = line.map(([x, z]) => surfaceAt(x, z));
  shapes.add(buildRibbonGeometry(line, width, heights), asphalt);
  for (const dash of buildDashes(points, surfaceAt, RUNWAY_DASHES)) shapes.add(dash, silver);
}

function addBlock(
  shapes: MergedShapes,
  { stone, glass, silver }: LandmarkMaterials,
  { kind, points, height = 0 }: ContextFeature,
  ground: number,
): void {
  shapes.slab(points, ground, ground + height, stone);
  const storeyCount = Math.max(1, Math.floor(height / 4.4));
  const middle = boundsCentre(points);
  const windows = scaleAbout(points, middle, 1.002);
  for (let storey = 0; storey < storeyCount; storey += 1) {
    const bottom = ground + ((storey + 0.55) * height) / storeyCount;
    shapes.slab(windows, bottom, bottom + 1.4, glass);
  }
  if (kind !== 'gangshan-station') return;
  const roof = ground + height;
  shapes.slab(scaleAbout(points, middle, 1.03), roof, roof + 0.55, silver);
}

type DashStyle = { width: number; dash: number; gap: number; raise: number };

/** Builds the dashes of a line. Each segment starts with half a gap. */
function buildDashes(
  line: Polyline,
  heightAt: (x: number, z: number) => number,
  { width, dash, gap, raise }: DashStyle,
): BufferGeometry[] {
  const dashes: BufferGeometry[] = [];
  for (let i = 1; i < line.length; i += 1) {
    const [from, to] = [line[i - 1]!, line[i]!];
    const length = distance(from, to);
    for (let start = gap / 2; start + dash < length; start += dash + gap) {
      const ends = [lerpPlanPoint(from, to, start / length), lerpPlanPoint(from, to, (start + dash) / length)];
      const heights = ends.map(([x, z]) => heightAt(x, z) + raise);
      dashes.push(buildRibbonGeometry(ends, width, heights));
    }
  }
  return dashes;
}
