/*
 * Plans the lamps of Taoyuan's car parks and roads once per model and ties everything they light
 * to one brightness. The planned lamps are baked into a single light field, which the surface
 * materials then share; the posts, lenses and glows are built from the same list of lamps. Each
 * treated material yields a setter, and the setters are gathered before the model's lights are
 * given a callback. From then on the street level drives lenses, glows and surfaces together.
 */
import { Group, type Material, MathUtils, Mesh, MeshStandardMaterial, type Object3D } from 'three';
import { addLampPosts, createLampPostLights, type LampPostStyle } from '../../../scene/blocks/lights/lamp-posts';
import { createSoftLights, type SoftLights } from '../../../scene/blocks/lights/soft-lights';
import type { AirportSceneData } from '../../../scene/contracts/scene-data';
import type { SceneModel } from '../../../scene/contracts/scene-model';
import { CAR_PARK_DRIVES, patchT2ForecourtRoads } from '../roads/mapped-roads';
import { type ParkingLamp, type ParkingLampLayout, planParkingLamps } from './lamps';
import { applyParkingLightField, bakeParkingLightField, type ParkingLightField } from './light-field';

export type ParkingLighting = {
  root: Group;
  layout: ParkingLampLayout;
  lamps: readonly ParkingLamp[];
  glow: SoftLights;
  field: ParkingLightField;
  readonly enabled: boolean;
  /** Brightness from 0 to 1. */
  readonly level: number;
};

type BrightnessSetter = (brightness: number) => void;

const STYLE: LampPostStyle = {
  arm: { size: [1.6, 0.12, 0.12], out: 0.8, belowTop: 0.2 },
  head: { size: [1.1, 0.18, 0.5], out: 1.6, belowTop: 0.25 },
  source: { out: 1.6, belowTop: 0.15 },
  color: 0xffe6b8,
};
const GLOW = { size: 1.4, minPixels: 1.6, maxPixels: 5, brightness: 1 };
const LENS_GLOW = 1.5;
const MIN_VISIBLE_BRIGHTNESS = 0.001;

/** Adds the lamps of Taoyuan's car parks and of the roads between its terminals. Returns null for other airports. */
export function addTaoyuanParkingLighting(model: SceneModel, data: AirportSceneData): ParkingLighting | null {
  if (data.meta.icao !== 'RCTP') return null;
  // A second call returns the first result, so the posts, the light on the materials and the
  // callback are not added twice.
  if (model.parkingLighting) return model.parkingLighting as ParkingLighting;

  const layout = planParkingLamps({ ...data, roads: patchT2ForecourtRoads(data.roads) });
  const lamps = [...layout.lots.flatMap((lot) => lot.lamps), ...layout.road];
  // Lamps under roofs light the surfaces but are missing from `lamps`, so they get no post, lens
  // or glow.
  const field = bakeParkingLightField([...lamps, ...layout.roofed]);
  const brightnessSetters = layout.lots.flatMap(({ id, lamps: lotLamps }) => {
    // A car park without lamps gives false here and one without a built feature gives undefined;
    // both end up adding no setters.
    const group = lotLamps.length > 0 && model.features.get(id);
    return group ? replaceWithLampLitMaterials(group, field) : [];
  });
  // The drives are lit only if some car park got lit materials. They and the road material are
  // changed in place, not copied.
  if (brightnessSetters.length > 0) {
    const drives = findMaterial(model.groups.roads, CAR_PARK_DRIVES);
    if (drives) brightnessSetters.push(applyParkingLightField(drives, field));
  }
  if (layout.road.length + layout.roofed.length > 0)
    brightnessSetters.push(applyParkingLightField(model.materials.road, field));

  const root = new Group();
  root.name = 'Taoyuan parking and central access road lamps';
  root.userData = {
    runtimeLighting: true,
    accuracy: 'Illustrative placement, spacing and brightness, not surveyed',
  };
  model.groups.roads.add(root);
  // Starts dark; `setLampBrightness` raises the emissive intensity. All lamp heads share this
  // material, so one assignment changes them all.
  const lens = new MeshStandardMaterial({
    color: 0xe0e5df,
    roughness: 0.6,
    emissive: STYLE.color,
    emissiveIntensity: 0,
  });
  const pole = new MeshStandardMaterial({ color: 0x7e888e, roughness: 0.75 });
  const { poles, arms, heads } = addLampPosts(root, lamps, STYLE, { pole, head: lens });
  poles.name = 'Parking road lamp poles';
  arms.name = 'Parking road lamp arms';
  heads.name = 'Parking road lamp lenses';
  const glow = createSoftLights(createLampPostLights(lamps, STYLE), GLOW);
  root.add(glow);

  // Undefined until the first setting, so even a first brightness of 0 passes the equality test
  // below and hides the glow.
  let currentBrightness: number | undefined;
  function setLampBrightness(requested: number): void {
    // Clamping comes before the comparison, so requests of 1.2 and then 1.5 both become 1 and the
    // second does nothing. At 1 the lenses reach an intensity of 1.5.
    const brightness = MathUtils.clamp(requested, 0, 1);
    if (brightness === currentBrightness) return;
    currentBrightness = brightness;
    glow.visible = brightness > MIN_VISIBLE_BRIGHTNESS;
    lens.emissiveIntensity = LENS_GLOW * brightness;
    glow.material.uniforms.brightness.value = brightness;
    for (const setBrightness of brightnessSetters) setBrightness(brightness);
  }
  model.lights.add(({ street }) => setLampBrightness(street));

  const lighting: ParkingLighting = {
    root,
    layout,
    lamps,
    glow,
    field,
    // Follows the glow, so a brightness of 0.001 or less reads as off although `level` still
    // returns it.
    get enabled() {
      return glow.visible;
    },
    get level() {
      return currentBrightness ?? 0;
    },
  };
  model.parkingLighting = lighting;
  return lighting;
}

/**
 * The traversal cannot stop early, so the last match wins. A mesh with an array of materials never
 * matches, because an array has no `name`.
 */
function findMaterial(root: Object3D, name: string): Material | undefined {
  let found: Material | undefined;
  root.traverse((object) => {
    if (object instanceof Mesh && object.material.name === name) found = object.material;
  });
  return found;
}

/**
 * Makes the lamps light a car park's surfaces. The surfaces get copies of their materials, because other objects use
 * the originals, too. Returns functions that set the brightness of the light, one for each copy.
 */
function replaceWithLampLitMaterials(group: Object3D, lightField: ParkingLightField): BrightnessSetter[] {
  // Keyed by the original, so meshes that shared a material share its copy too, and the field is
  // applied once per copy.
  const copies = new Map<Material, Material>();
  const brightnessSetters: BrightnessSetter[] = [];
  const getLampLitCopy = (material: Material) => {
    let copy = copies.get(material);
    if (!copy) {
      copy = material.clone();
      brightnessSetters.push(applyParkingLightField(copy, lightField));
      copies.set(material, copy);
    }
    return copy;
  };
  group.traverse((object) => {
    if (!(object instanceof Mesh)) return;
    // Mapping keeps the order of the array, on which the material indices of the geometry's groups
    // depend.
    object.material = Array.isArray(object.material)
      ? object.material.map(getLampLitCopy)
      : getLampLitCopy(object.material);
  });
  return brightnessSetters;
}
