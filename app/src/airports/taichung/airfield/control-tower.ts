/*
 * Sets the tower model on the airfield and registers it with the site. The model is built at the
 * origin, reduced to a textured shaft and one vertex-coloured mesh, then wrapped in a group that
 * carries position and yaw. The ground heights below the footprint decide the group's base, and
 * the feature record takes its focus height from the same base. The caller's site and its list of
 * features are changed in place, so a second call would add the tower twice.
 */
import { Group } from 'three';
import type { AirportSceneData, SceneFeature } from '../../../scene/contracts/scene-data';
import type { GroundHeight } from '../../../scene/contracts/scene-model';
import { isSameFrame } from '../frame';
import { addSelectable, type TaichungSite, tagFeature } from '../site';
import { buildTaichungTowerAppearance, mergeWithVertexColors, towerFootprint } from './tower-appearance';
import { type TowerPlacementRecord, taichungTowerPlacement } from './tower-records';

export type TaichungTower = {
  root: Group;
  feature: SceneFeature;
  placement: TowerPlacementRecord;
  /** Heights of the terrain below the tower's corners and its centre. */
  ground_samples: readonly number[];
};

/**
 * Ties the feature record, the tag on the group and the selectable entry together, so the three
 * must use the same value.
 */
const ID = 'RCMQ-TOWER';
const FOCUS = { heightM: 26, distanceM: 90 };

/** Places the tower on the terrain, merged into two meshes, and adds it to the features of the surroundings. */
export function placeTaichungTower(
  site: Pick<TaichungSite, 'groups' | 'features' | 'selectables'>,
  { meta }: AirportSceneData,
  surroundings: { terrainHeight: GroundHeight; features: SceneFeature[] },
): TaichungTower {
  const placement = taichungTowerPlacement;
  // The position has a meaning only in the frame it was derived for. The check comes before any
  // change to the site, so a mismatch leaves nothing half added.
  if (!isSameFrame(meta, placement)) throw new Error('塔台約略落位契約不符');
  const { root: tower, glazing, fittings, profile } = buildTaichungTowerAppearance();
  // The shaft stays separate because it needs its texture.
  tower.add(mergeWithVertexColors([glazing, fittings], fittings.material, 'Merged control room and exterior fittings'));

  const [x, z] = placement.translation_xz;
  // The offsets are added without turning them, which fits a yaw of 0; another yaw would need
  // rotated offsets.
  const groundHeights = [...towerFootprint, [0, 0]].map(([dx, dz]) => surroundings.terrainHeight(x + dx, z + dz));
  const base = Math.min(...groundHeights); // so that no corner floats above the ground
  const feature = {
    id: ID,
    kind: 'tower',
    name: '管制塔台',
    ref: '塔台',
    center: placement.translation_xz,
    height: profile.mast_top_m,
    height_status: 'visual-estimate',
    base_height: 0,
    focus_height: base + FOCUS.heightM,
    focus_distance: FOCUS.distanceM,
    status: 'approximate-source-placement',
    operational_status: 'unverified',
    architecture: '依照片重建迷彩塔身、外擴玻璃管制室、外平台與屋頂欄杆及天線輪廓。',
    accuracy: '塔台外觀與位置為模型估計。',
    atc_reception_required: false,
    source: { id: 'owner-corrected-military-tower-plan-20261022', date: placement.source_date },
  };

  const root = new Group();
  root.name = 'Taichung control tower · owner-map approximate placement';
  root.position.set(x, base, z);
  root.rotation.y = placement.yaw_radians;
  root.userData = {
    approximatelyLocated: true,
    georeferenced: false,
    placementStatus: placement.status,
    estimatedLatLon: placement.lat_lon,
    uncertaintyRadiusM: placement.visual_uncertainty_radius_m,
    atcReceptionRequired: false,
    trafficEligible: false,
    visualDescription: feature,
  };
  root.add(tower);
  tagFeature(root, ID);
  site.groups.buildings.add(root);
  addSelectable(site, ID, root);
  surroundings.features.push(feature);
  return { root, feature, placement, ground_samples: groundHeights };
}
