/*
 * Builds the city's landmarks from a list of records and returns handles to switch them later.
 * Each record gets a group at its own ground height, and its `kind` selects the builder that fills
 * it. Buildings with lights and twin towers are also collected in two lists, through which
 * `lighting` and `scenario` reach them after the build. The generator pauses after each record,
 * and inside the larger builders too.
 */
import type { Group, Object3D } from 'three';
import { addGroup } from '../../../scene/blocks/geometry/scene-objects';
import type { SlicedBuild } from '../../../scene/blocks/geometry/sliced-build';
import type { SceneLight } from '../../../scene/contracts/scene-lights';
import type { GroundHeight } from '../../../scene/contracts/scene-model';
import type { CityLandmarkRecord } from '../scene-data';
import { buildGrandHotelInSlices } from './grand-hotel';
import { buildTaipeiMainStation } from './main-station';
import { createSkylineMaterials } from './materials';
import { buildNanshanPlaza } from './nanshan-plaza';
import { buildSteppedTower } from './shinkong';
import { buildTaipei101InSlices } from './taipei-101';
import { buildCurrentAndPlannedTower } from './taipei-twins';

type Lit = { lighting(light: Partial<SceneLight>): void };

export type TaipeiSkylineContext = Lit & {
  /** Contains one group for each landmark, named after it. */
  root: Group;
  /**
   * Stays null unless a `bamboo_tower` record is built. With several, the last one wins.
   */
  taipei101: Object3D | null;
  taipei101Mall: Object3D | null;
  scenario(name: string): void;
};

/** Builds the tall buildings that are visible from the airport. */
export function* buildTaipeiSkylineInSlices(
  parent: Object3D,
  records: readonly CityLandmarkRecord[] = [],
  heightAt: GroundHeight = () => 0,
): SlicedBuild<TaipeiSkylineContext> {
  const root = addGroup(parent, 'Taipei skyline context · no labels');
  // One set of materials for the whole skyline, so a change of daylight reaches the builders'
  // meshes that use it.
  const materials = createSkylineMaterials();
  const litBuildings: Lit[] = [];
  const twins: ReturnType<typeof buildCurrentAndPlannedTower>[] = [];
  const skyline: TaipeiSkylineContext = {
    root,
    taipei101: null,
    taipei101Mall: null,
    // Any name other than `planned` shows the construction site.
    scenario(name) {
      const isPlanned = name === 'planned';
      for (const { constructionSite, finishedTower } of twins) {
        finishedTower.visible = isPlanned;
        constructionSite.visible = !isPlanned;
      }
    },
    lighting(state) {
      for (const building of litBuildings) building.lighting(state);
      // Without `daylight`, a darkness of 0.7 gives 0.3. With neither value it is full day.
      materials.setDaylight(state.daylight ?? 1 - (state.darkness ?? 0));
    },
  };

  for (const record of records) {
    const group = addGroup(root, record.name);
    group.userData = { cityContext: true, sourceIds: record.source_ids };
    const ground = heightAt(...record.center);
    // There is no default case: an unknown kind keeps its empty, named group.
    switch (record.kind) {
      case 'bamboo_tower': {
        const tower = yield* buildTaipei101InSlices(group, record, ground, materials);
        skyline.taipei101 = group;
        skyline.taipei101Mall = tower.mall;
        litBuildings.push(tower);
        break;
      }
      case 'stepped_tower':
        buildSteppedTower(group, record, ground, materials);
        break;
      case 'planned_tower':
        twins.push(buildCurrentAndPlannedTower(group, record, ground, materials));
        break;
      case 'station': {
        const { setLighting, floodlights, plaza } = buildTaipeiMainStation(group, record, ground);
        litBuildings.push({
          lighting(light) {
            // Comes before the override below, which has the last word on visibility at night.
            setLighting(light.decorative ?? 0);
            // The lights stay in the scene all night, after eleven with zero intensity: if their number changed,
            // three.js would recompile every material.
            if (light.night) floodlights.visible = true;
            plaza.lighting(light); // the plaza's lamps stay on after the floodlights go out
          },
        });
        break;
      }
      case 'grand_hotel':
        // Needs the height function besides `ground`, because its base follows the hillside.
        litBuildings.push(yield* buildGrandHotelInSlices(group, record, ground, heightAt));
        break;
      case 'nanshan_plaza': {
        const { setWindowLighting } = buildNanshanPlaza(group, record, ground);
        litBuildings.push({ lighting: setWindowLighting });
        break;
      }
    }
    yield;
  }
  // Must wait until the loop has filled `twins`. Before this, both versions of a tower are
  // visible.
  skyline.scenario('current');
  return skyline;
}
