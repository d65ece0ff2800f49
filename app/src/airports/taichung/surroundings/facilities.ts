/*
 * Builds the facilities around the airport in slices, so that the caller can spread the work over
 * time. Records without a model of their own go to the shared builder of context buildings first.
 * Each remaining record is then drawn into its own group, whose meshes are also handed to one
 * batch per material. The measured group yields the feature that describes it, and its id links
 * group, tag and feature.
 */
import { Box3, Group, type Material, type Object3D, Vector3 } from 'three';
import { buildContextBuildingSteps } from '../../../scene/blocks/buildings/context-buildings';
import { createMergedShapes } from '../../../scene/blocks/geometry/merged-shapes';
import { createMeshBatch } from '../../../scene/blocks/geometry/mesh-batch';
import type { BuildResult } from '../../../scene/blocks/geometry/sliced-build';
import type { SceneFeature } from '../../../scene/contracts/scene-data';
import type { GroundHeight } from '../../../scene/contracts/scene-model';
import { createPlainMaterial, tagFeature } from '../site';
import type { FacilityRecord } from './data';
import { drawHangar, drawPillbox, type FacilityPlot, isVaulted } from './facility-shapes';

export type TaichungFacilities = BuildResult<typeof buildTaichungFacilitiesInSlices>;

/**
 * The keys are values of `kind`. This map decides both which records are left out of the plain
 * buildings and which are drawn below, so a new entry moves its kind from one to the other.
 */
const MODELS = new Map([
  ['hangar', { label: '機庫外觀', name: 'Mapped hangar exterior', draw: drawHangar }],
  ['shelter', { label: '碉堡外觀', name: 'Mapped pillbox exterior', draw: drawPillbox }],
]);
const MIN_FOCUS_M = 100;

/**
 * Builds hangars and pillboxes. Each can be tapped, but only four meshes are drawn for all of them. Other facilities
 * become plain buildings.
 */
export function* buildTaichungFacilitiesInSlices(
  parent: Object3D,
  records: readonly FacilityRecord[],
  heightAt: GroundHeight,
) {
  const root = new Group();
  root.name = 'CCK publicly mapped facility exteriors';
  parent.add(root);
  const plain = records.filter(({ kind }) => !MODELS.has(kind));
  // Passes on the slices of the other builder and receives its return value once it has finished.
  const context = yield* buildContextBuildingSteps(root, plain, { terrainHeight: heightAt, sparseLighting: true });

  const materials = {
    roof: createPlainMaterial(0x8a9a88),
    wall: createPlainMaterial(0xb0b4a8, 0.94),
    dark: createPlainMaterial(0x58635e),
    seam: createPlainMaterial(0x79877e, 0.82),
  };
  materials.seam.name = 'Estimated roof seams and closed-door panel divisions';
  // Keyed by the material object itself. The draw functions may therefore use only these four
  // materials, or the lookup of a batch below fails.
  const batches = new Map(
    Object.entries(materials).map(([part, material]) => [
      material as Material,
      createMeshBatch(root, `Facility ${part}s`),
    ]),
  );
  const objects = new Map<string, Group>();
  const features: SceneFeature[] = [];
  for (const record of records) {
    const model = MODELS.get(record.kind);
    if (!model) continue;
    // Only the corners are sampled. A record needs at least one, since the minimum of an empty
    // list is Infinity.
    const ground = record.points.map(([x, z]) => heightAt(x, z));
    const plot = { record, lowestGround: Math.min(...ground), highestGround: Math.max(...ground), heightAt };
    const group = new Group();
    group.name = model.name;
    const shapes = createMergedShapes(group);
    model.draw(shapes, plot, materials);
    for (const mesh of shapes.finish()) {
      if (mesh.material === materials.roof && isVaulted(record)) mesh.name = 'Estimated closed hangar vault';
      // Doors and seams lie within centimetres of a wall or roof that already casts the shadow.
      mesh.castShadow = mesh.material === materials.roof || mesh.material === materials.wall;
      batches.get(mesh.material as Material)!.add(mesh);
    }
    root.add(group);
    // The box can be measured only after `finish` has created the meshes, and tagging must wait
    // for them too, because it marks just the parts that exist at that moment.
    const feature = createFeature(plot, model.label, new Box3().setFromObject(group));
    tagFeature(group, feature.id);
    // Ids must be unique: a repeated one would replace the earlier group here, while both features
    // stay in the list.
    objects.set(feature.id, group);
    features.push(feature);
    yield;
  }
  for (const batch of batches.values()) batch.refresh();
  return { root, context, objects, features };
}

/**
 * The stated height is that of the drawn model, rounded to 0.1 m, not the record's. A vaulted
 * hangar 10 m high and 10 m wide rises 7.5 + 1.8 m, plus 0.035 m for the ribs, and is given as
 * 9.3. The focus height still uses half the record's 10 m.
 */
function createFeature({ record, highestGround }: FacilityPlot, label: string, bounds: Box3): SceneFeature {
  const { id, name, points, center, height, timestamp, version, kind_estimated: isKindEstimated } = record;
  return {
    id: `RCMQ-FACILITY-${id}`,
    kind: 'facility',
    name: `${name ? `${name} · ` : ''}${label}（公開圖資）`,
    ref: label,
    points,
    center,
    height: Math.round((bounds.max.y - highestGround) * 10) / 10,
    height_status: 'visual-estimate',
    focus_height: highestGround + height / 2,
    focus_distance: Math.max(MIN_FOCUS_M, 2 * bounds.getSize(new Vector3()).length()),
    base_height: 0,
    status: 'source-snapshot',
    operational_status: 'unverified',
    architecture: '公開圖資建物外觀；屋頂與封閉門片為模型估計。',
    accuracy:
      `© OpenStreetMap contributors · ODbL；${timestamp.slice(0, 10)}物件版本，資料快照日期另見來源。標註類型為${label}` +
      `，高度、屋頂與細部未實測；不代表現況用途或占用。${isKindEstimated ? '類型依尺寸與位置推估。' : ''}`,
    source: { id: 'rcmq-surroundings-osm', way: id, version },
  };
}
