/*
 * Builds the night lighting in front of the terminals: lamp posts with light pools on the paving,
 * glow points, kerb lights and the apron masts. The planned positions first go through a sliced
 * search for a free place, and the feet it finds then feed the posts, the pools and the glow
 * alike. Everything after that search is built in one go. The returned night() switches the light
 * group, the lens material, the pools and the masts together.
 */
import { type Group, type Material, type Object3D, PointLight } from 'three';
import { type PlanPoint, range } from '../../../core/plan';
import { createMergedShapes } from '../../../scene/blocks/geometry/merged-shapes';
import { addGroup } from '../../../scene/blocks/geometry/scene-objects';
import type { SlicedBuild } from '../../../scene/blocks/geometry/sliced-build';
import { type ApronFloodlightPool, applyApronIllumination } from '../../../scene/blocks/lights/apron-floodlight-pools';
import { type LampToPlace, placeLampsInSlices } from '../../../scene/blocks/lights/lamp-places';
import { createSoftLights, type SoftLightSource } from '../../../scene/blocks/lights/soft-lights';
import { buildSongshanFloodlights } from '../airfield/floodlights';
import { createMaterials } from '../palette';
import type { Forecourt, SongshanData } from '../scene-data';

export type ForecourtLampOptions = {
  data: Pick<SongshanData, 'features' | 'bridges'> & { forecourt: Forecourt };
  /**
   * Both parents fall back to buildings, and the lamp search then takes its roads from that object
   * too.
   */
  roadParent?: Object3D;
  apronParent?: Object3D;
  apronMaterial: Material;
  pavingMaterial: Material;
};

const MATERIALS = {
  metal: { color: 0x657078, roughness: 0.7 },
  lens: { name: 'Songshan plaza lamp lenses', color: 0xe2d7b9, emissive: 0xffdc98 },
};
/**
 * The lamp head is centred on poleM and its top reaches 6.94 m, so lightY puts the glow 1 cm above
 * the box instead of inside it.
 */
const LAMP = { poleM: 6.8, lightY: 6.95, color: 0xffcf7c, lensGlow: 1.4 };
/** Offsets along the terminals that are tried in turn if a lamp would stand in a lane. */
const LAMP_OFFSETS_M = [0, 5, -5, 10, -10];
const PAVING_POOL = { length: 13, width: 13, tint: [1, 0.58, 0.18] } as const;
const GLOW = { size: 1.8, minPixels: 2.5, maxPixels: 10, brightness: 1.15 };
/** Point lights, which illuminate the fronts of the terminals. */
const KERB_LIGHTS = [
  { x: -137, z: 695, intensity: 2200 },
  { x: -58, z: 695, intensity: 2200 },
  { x: 23, z: 695, intensity: 2200 },
  { x: -235, z: 699, intensity: 1800 },
];

/** Builds the night lighting of forecourt, terminal kerb and aprons. It is off at first. */
export function* buildSongshanForecourtLampsInSlices(
  buildings: Object3D,
  { data, roadParent = buildings, apronParent = buildings, apronMaterial, pavingMaterial }: ForecourtLampOptions,
): SlicedBuild<{ root: Group; night(on: boolean): void }> {
  const { metal, lens } = createMaterials(MATERIALS);
  // Candidates differ in x alone: a lamp planned at x = -278 tries -278, -273, -283, -268 and
  // -288. Neighbours along the terminals are 28 m apart, so even two that move 10 m towards each
  // other stay 8 m apart.
  const lampsToPlace = planLampPositions(data.forecourt).map(
    ([x, z]): LampToPlace => ({ candidates: LAMP_OFFSETS_M.map((aside) => [x + aside, z]), y: 0, height: LAMP.poleM }),
  );
  const placements = yield* placeLampsInSlices(lampsToPlace, { roads: roadParent });
  // A lamp without a free place is dropped here, so it gets no post, pool or glow.
  const lamps = placements.flatMap((placement) => (placement ? [placement.foot] : []));
  const posts = createMergedShapes(addGroup(roadParent, 'Songshan forecourt lamp posts'));
  for (const [x, z] of lamps) {
    posts.column(x, 0, z, LAMP.poleM, 0.16, 0.22, 6, metal);
    posts.box(1.8, 0.28, 0.65, x, LAMP.poleM, z, metal);
    posts.box(1.55, 0.12, 0.55, x, 6.63, z, lens);
  }
  posts.finish();

  const pools = lamps.map(
    ([x, z], i): ApronFloodlightPool => ({ gate: `lamp-${i}`, x, z, dx: 1, dz: 0, source: [x, LAMP.lightY, z] }),
  );
  const switchPools = applyApronIllumination(pavingMaterial, pools, PAVING_POOL);
  const masts = buildSongshanFloodlights(apronParent, apronMaterial, data);

  const root = addGroup(roadParent, 'Songshan terminal night illumination');
  root.userData.runtimeLighting = true;
  root.visible = false;
  const sources: SoftLightSource[] = [
    ...pools.map(({ source }) => ({ position: source, color: LAMP.color })),
    ...range(-300, 150, 36).map((x) => ({ position: [x, 12, 570] as const, color: 0xe6f0ff })),
  ];
  root.add(createSoftLights(sources, GLOW));
  for (const { x, z, intensity } of KERB_LIGHTS) {
    // The light ends at 115 m and fades with the square of the distance.
    const light = new PointLight(0xffdfad, intensity, 115, 2);
    light.position.set(x, 12, z);
    root.add(light);
  }

  return {
    root,
    night(on) {
      root.visible = on;
      lens.emissiveIntensity = on ? LAMP.lensGlow : 0;
      switchPools(on);
      masts.night(on);
    },
  };
}

function planLampPositions({ plaza: { center, radii }, walkway }: Forecourt): PlanPoint[] {
  const alongTerminals = range(-278, 55, 28).map((x): PlanPoint => [x, 732]);
  const aroundPlaza = [0.18, 0.34, 0.66, 0.82].map((share): PlanPoint => {
    // Shares run along the half turn from π to 2π, where the sine is negative, so these lamps line
    // the side of smaller z. The share 0.18 gives 1.18π and is mirrored by 0.82.
    const angle = Math.PI * (1 + share);
    return [center[0] + (radii[0] - 6) * Math.cos(angle), center[1] + (radii[1] - 4) * Math.sin(angle)];
  });
  const [x0, z0, x1, z1] = walkway.bounds;
  const walkwayCorners = [x0 + 4, x1 - 4].flatMap((x) => [z0 + 11, z1 - 9].map((z): PlanPoint => [x, z]));
  return [...alongTerminals, ...aroundPlaza, ...walkwayCorners];
}
