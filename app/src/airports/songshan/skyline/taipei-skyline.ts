import type { Group, Object3D } from 'three';
import type { SlicedBuild } from '../../../scene/blocks/geometry/sliced-build';
import type { SceneLight } from '../../../scene/contracts/scene-lights';
import type { GroundHeight } from '../../../scene/contracts/scene-model';
import { addGroup } from '../build-tools';
import type { CityLandmarkRecord } from '../scene-data';
import { buildGrandHotelInSlices } from './grand-hotel';
import { buildTaipeiMainStation } from './main-station';
import { createSkylineMaterials } from './materials';
import { buildNanshanPlaza } from './nanshan-plaza';
import { buildSteppedTower } from './shinkong';
import { buildTaipei101InSlices } from './taipei-101';
import { buildPlannedTower } from './taipei-twins';

type Lit = { lighting(light: Partial<SceneLight>): void };

export type TaipeiSkylineContext = Lit & {
  /** Holds a group for each record, under the record's name. */
  root: Group;
  taipei101: Object3D | null;
  taipei101Mall: Object3D | null;
  scenario(name: string): void;
};

/** The high buildings by which the city is known from the airport. */
export function* buildTaipeiSkylineInSlices(
  parent: Object3D,
  records: readonly CityLandmarkRecord[] = [],
  heightAt: GroundHeight = () => 0,
): SlicedBuild<TaipeiSkylineContext> {
  const root = addGroup(parent, 'Taipei skyline context · no labels');
  const materials = createSkylineMaterials();
  const lit: Lit[] = [];
  const twins: ReturnType<typeof buildPlannedTower>[] = [];
  const skyline: TaipeiSkylineContext = {
    root,
    taipei101: null,
    taipei101Mall: null,
    scenario(name) {
      for (const { snapshot, massing } of twins) {
        massing.visible = name === 'planned';
        snapshot.visible = !massing.visible;
      }
    },
    lighting(state) {
      for (const building of lit) building.lighting(state);
      materials.setDaylight(state.daylight ?? 1 - (state.darkness ?? 0));
    },
  };

  for (const record of records) {
    const group = addGroup(root, record.name);
    group.userData = { cityContext: true, sourceIds: record.source_ids };
    const ground = heightAt(...record.center);
    switch (record.kind) {
      case 'bamboo_tower': {
        const tower = yield* buildTaipei101InSlices(group, record, ground, materials);
        skyline.taipei101 = group;
        skyline.taipei101Mall = tower.mall;
        lit.push(tower);
        break;
      }
      case 'stepped_tower':
        buildSteppedTower(group, record, ground, materials);
        break;
      case 'planned_tower':
        twins.push(buildPlannedTower(group, record, ground, materials));
        break;
      case 'station': {
        const { setLighting, floodlights, plaza } = buildTaipeiMainStation(group, record, ground);
        lit.push({
          lighting(light) {
            setLighting(light.decorative ?? 0);
            // Dark, but there: with their number every material of the scene would be compiled anew at eleven.
            floodlights.visible ||= light.night ?? false;
            plaza.lighting(light); // its lamps burn on when the floodlights are out
          },
        });
        break;
      }
      case 'grand_hotel':
        lit.push(yield* buildGrandHotelInSlices(group, record, ground, heightAt));
        break;
      case 'nanshan_plaza': {
        const { setWindowLighting } = buildNanshanPlaza(group, record, ground);
        lit.push({ lighting: setWindowLighting });
        break;
      }
    }
    yield;
  }
  skyline.scenario('current');
  return skyline;
}
