/*
 * Turns the records of the landmark table into groups of meshes and returns them with a function
 * for their night lighting. A builder picked by landmark type fills a group from the plan and a
 * shared palette; the group is then merged, placed on the terrain and registered with the model.
 * Builders work around the landmark's centre with the ground at height zero, so position and
 * rotation belong to the group alone. Lighting changes only materials, which is why no mesh has to
 * be visited when the state changes.
 */
import type { Group, Object3D } from 'three';
import type { SourceLink } from '../../../../core/capabilities';
import type { PlanPoint, Polyline } from '../../../../core/plan';
import { addGroup } from '../../../../scene/blocks/geometry/scene-objects';
import type { SlicedBuild } from '../../../../scene/blocks/geometry/sliced-build';
import type { CityLightingState } from '../../../../scene/blocks/lights/city-lighting';
import { applyWindowLighting } from '../../../../scene/blocks/lights/window-lighting';
import type { SceneFeature } from '../../../../scene/contracts/scene-data';
import type { GroundHeight, SceneModel } from '../../../../scene/contracts/scene-model';
import { kaohsiungLandmarkData } from '../landmarks-table';
import type { KaohsiungLandmark } from '../records';
import { buildExhibitionCentre } from './exhibition-centre';
import {
  type LandmarkPalette,
  type LandmarkPlan,
  landmarkPalette,
  mergeChildrenByMaterial,
  orientLandmarkPlan,
} from './kit';
import { buildMusicCentre } from './music-centre';
import { build85SkyTower } from './sky-tower';
import { buildKaohsiungStation } from './station';

export type KaohsiungLandmarks = { root: Group; features: SceneFeature[]; lighting(state: CityLightingState): void };

/**
 * The parts of the scene model that the build writes to, so a caller need not have a whole
 * `SceneModel`.
 */
type LandmarkModel = Pick<SceneModel, 'features' | 'selectables'> & { groups: Pick<SceneModel['groups'], 'buildings'> };
/** How a landmark is built. If `isTurned` is set, the model's x axis lies along the long side of its site. */
type LandmarkBuilder = {
  build(group: Object3D, plan: LandmarkPlan, palette: LandmarkPalette): void;
  isTurned: boolean;
};

/**
 * `satisfies` demands a builder for each landmark type, so a new type cannot be added to the
 * records without an entry here.
 */
const MODELS = {
  sky85: { build: build85SkyTower, isTurned: true },
  station: { build: buildKaohsiungStation, isTurned: false },
  music: { build: buildMusicCentre, isTurned: false },
  exhibition: { build: buildExhibitionCentre, isTurned: true },
} satisfies Record<KaohsiungLandmark['landmark_type'], LandmarkBuilder>;
const OFFICE_WINDOWS = { windowUse: 1, range: [8500, 16_000], strength: 1.3 } as const;
/**
 * Emissive intensity of each material at light level 1. A street light level of 0.5 gives `warm`
 * 0.5 · 1.7 = 0.85.
 */
const NIGHT_GLOW = { warm: 1.7, cyan: 0.9, purple: 0.75, glass: 0.008 };

export const kaohsiungLandmarkSources: SourceLink[] = kaohsiungLandmarkData.features.map(({ name, source_url }) => ({
  title: `${name} · 建築外觀參考`,
  url: source_url,
  date: `${kaohsiungLandmarkData.osm_base} 圖資`,
}));

/** Returns the footprints of all landmarks, on which no plain buildings are drawn. */
export const landmarkFootprints = (): Polyline[] =>
  kaohsiungLandmarkData.features.flatMap(({ points, parts }) => [points, ...parts.map((part) => part.points)]);

/**
 * Builds the 85 Sky Tower, the station, the music centre and the exhibition centre, and adds them to the model's
 * features.
 */
export function* buildKaohsiungLandmarksInSlices(
  model: LandmarkModel,
  terrainHeight: GroundHeight = () => 0,
): SlicedBuild<KaohsiungLandmarks> {
  const root = addGroup(model.groups.buildings, 'Kaohsiung architectural landmarks', { cityContext: true });
  const palette = landmarkPalette();
  // A separate material, so that window lighting is applied to the tower's glass and not to
  // `palette.glass`, which the other builders get.
  const windowBays = Object.assign(palette.glass.clone(), { name: '85 Sky Tower window bays' });
  const lightWindows = applyWindowLighting(windowBays, OFFICE_WINDOWS);
  // Copies each record with its own `center` array, so that changing either leaves the table as it
  // is. `points` and `parts` are still shared with the table.
  const features = kaohsiungLandmarkData.features.map(
    (record): KaohsiungLandmark => ({ ...record, center: [...record.center] }),
  );

  for (const record of features) {
    const { id: featureId, name, center, landmark_type: type } = record;
    const group = addGroup(root, name, {
      featureId,
      cityContext: true,
      architecturalEstimate: true,
      visualDescription: record,
    });
    const { build, isTurned } = MODELS[type];
    let plan: LandmarkPlan = record;
    if (isTurned) {
      // The builder gets outlines in the model's own axes, and the group's rotation turns the
      // finished model onto its site. Both must come from the same call, or the model would not
      // fit its footprint.
      const { rotationY, toLocal } = orientLandmarkPlan(record);
      group.rotation.y = group.userData.planRotationRadians = rotationY;
      plan = convertPlan(record, toLocal);
    }
    build(group, plan, type === 'sky85' ? { ...palette, glass: windowBays } : palette);
    // At this pause the group exists under `root` but is neither merged, placed nor registered.
    // That happens in the next slice.
    yield;
    // Comes before the loop over `group.children`, so that the flags are set on the meshes that
    // remain after merging.
    mergeChildrenByMaterial(group);
    // The second plan coordinate is the scene's z. The height is taken once, at the centre, so the
    // whole landmark stands level even on a slope.
    group.position.set(center[0], terrainHeight(...center), center[1]);
    for (const mesh of group.children) Object.assign(mesh.userData, { featureId, skipSelection: true });
    model.features.set(featureId, group);
    model.selectables.push(group);
    yield;
  }

  // Street lights drive `warm` and `glass`; obstruction lights drive `cyan` and `purple`, scaled
  // by darkness. With darkness 0.8 and obstruction 0.5 the level is 0.4, so `cyan` gets 0.36.
  function setLighting(state: CityLightingState): void {
    const { street: streetLightLevel, darkness, obstruction } = state;
    const obstructionLightLevel = darkness * obstruction;
    lightWindows(state);
    palette.warm.emissiveIntensity = streetLightLevel * NIGHT_GLOW.warm;
    palette.glass.emissiveIntensity = streetLightLevel * NIGHT_GLOW.glass;
    palette.cyan.emissiveIntensity = obstructionLightLevel * NIGHT_GLOW.cyan;
    palette.purple.emissiveIntensity = obstructionLightLevel * NIGHT_GLOW.purple;
  }
  return { root, features, lighting: setLighting };
}

/** Converts the outlines of a landmark to coordinates whose origin is its centre. */
function convertPlan({ points, parts }: LandmarkPlan, toLocal: (point: PlanPoint) => PlanPoint): LandmarkPlan {
  // The centre becomes zero because the points are already relative to it. Builders subtract
  // `center` again, which must then change nothing.
  return {
    center: [0, 0],
    points: points.map(toLocal),
    parts: parts.map((part) => ({ points: part.points.map(toLocal) })),
  };
}
