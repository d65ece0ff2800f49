import type { Group, Material, Object3D } from 'three';
import type { ScenarioName } from '../../core/capabilities';
import type { GroundLook } from '../blocks/geometry/ground-look';
import type { LampPost } from '../blocks/lights/lamp-posts';
import type { RoadLampNetwork } from '../blocks/lights/road-lamps';
import type { RoadSegment } from '../blocks/roads/surfaces';
import type { SceneFeature } from './scene-data';
import type { SceneLighting } from './scene-lights';

export type SceneGroupName = 'terrain' | 'airfield' | 'roads' | 'buildings' | 'gates';

export type GroundHeight = (x: number, z: number) => number;

/** Heights of the mapped roads. */
export type RoadSurface = {
  roads: readonly RoadSegment[];
  /** Height on a road, at the share `t` of the way from its point i − 1 to its point i. */
  at(road: RoadSegment, i: number, t: number): number;
  /** Height of the nearest road, or of the terrain if there is no road nearby. */
  near(x: number, z: number): number;
};

/** What stands around an airport. The airport's builder adds it, or a later step of the scene's start. */
export type SceneSurroundings = {
  root: Object3D;
  terrain?: { height: GroundHeight };
  data?: unknown;
  features?: SceneFeature[];
  buildingCount?: number;
  roadCount?: number;
  roadLights?: Pick<RoadLampNetwork, 'lamps'> | undefined;
  [member: string]: unknown;
};

export type StaticBatches = {
  /** Number of box-shaped meshes that were replaced. */
  meshes: number;
  /** Number of instanced meshes that replaced them. */
  draws: number;
  savedDraws: number;
};

/** The airport as its builder returns it. Everything that runs in the scene knows an airport only by this type. */
export type SceneModel = SceneLighting & {
  root: Group;
  groups: Record<SceneGroupName, Group> & { aircraft?: Group; bus?: Group };
  features: Map<string, Object3D>;
  selectables: Object3D[];
  materials: Record<string, Material>;
  planned?: Object3D[];
  scenario(name: ScenarioName): void;
  update?(dt: number): void;
  terrainHeight?: GroundHeight;
  dispose?(): void;
  cityLandmarkFeatures?: SceneFeature[];
  passengerBridges?: { count: number; update(dt: number): void; dispose?(): void };
  perimeterWall?: { root: Object3D; plan: unknown; dispose(): void };
  surroundings?: SceneSurroundings;
  city?: SceneSurroundings & {
    streetLights?: Pick<RoadLampNetwork, 'lamps'>;
    landmarks?: { features: SceneFeature[] };
  };
  roadSurface?: RoadSurface;
  /** Shared look of all ground surfaces. Surfaces that are added later use it as well. */
  groundLook?: GroundLook;
  t1BusStation?: { station: Object3D; heightAt: GroundHeight } | null;
  staticBatches?: StaticBatches;
  parkingLighting?: { lamps: readonly LampPost[] };
  airportLighting?: unknown;
  highwayLighting?: { lamps: readonly unknown[]; roadCount: number };
  coreContextFacade?: unknown;
  /** Road lamps that exist already. New ones keep a distance from them. */
  contextReviewLights?: Pick<RoadLampNetwork, 'lamps'>[];
};

/**
 * Returns the height of the terrain at a point. Uses the city's terrain if there is one, else that of the surroundings,
 * else the airport's own. Without any terrain, returns 0.
 */
export function terrainHeightAt(model: SceneModel, x: number, z: number): number {
  const terrain = model.city?.terrain ?? model.surroundings?.terrain;
  return terrain ? terrain.height(x, z) : (model.terrainHeight?.(x, z) ?? 0);
}

/**
 * Returns the name that the page shows for a feature. The model's own name comes first, because most mapped buildings
 * have none.
 */
export function featureDisplayName(model: Pick<SceneModel, 'features'>, feature: SceneFeature): string {
  return visualDescription(model, feature.id)?.name || feature.name || '未命名建築';
}

/**
 * Name, height and architecture of a feature, as given by the code that builds its 3D model. The page shows them
 * instead of those in the airport's data.
 */
export type VisualDescription = Pick<SceneFeature, 'name' | 'height' | 'height_status' | 'architecture' | 'accuracy'>;

export function visualDescription(model: Pick<SceneModel, 'features'>, id: string): VisualDescription | undefined {
  return model.features.get(id)?.userData['visualDescription'] as VisualDescription | undefined;
}
