/*
 * Turns the computed layout of approach lights into three sets of glowing points and one mesh of
 * fixtures. The layout is the only source of positions, so lights and fixtures stay together.
 * Flashers and steady lights are handed to a shared helper, whose `night` switches them and whose
 * `update` advances the flashes. The PAPI units count as steady lights, but their shader is
 * extended so that their colour depends on the viewer's height.
 */
import { Float32BufferAttribute, type Mesh, type Object3D } from 'three';
import { createMergedShapes } from '../../../scene/blocks/geometry/merged-shapes';
import { addShaderPatch } from '../../../scene/blocks/geometry/shader-patch';
import { addFlashersAndSteadyLights } from '../../../scene/blocks/lights/approach-lights';
import { createSoftLights, type SoftLights } from '../../../scene/blocks/lights/soft-lights';
import { hideBeyond } from '../../../scene/contracts/drawing';
import type { SceneFeature } from '../../../scene/contracts/scene-data';
import type { GroundHeight } from '../../../scene/contracts/scene-model';
import { createPlainMaterial } from '../site';
import { type ApproachLightLayout, layoutTaichungApproachLights } from './approach-layout';

export type ApproachLighting = ReturnType<typeof buildTaichungApproachLighting>;

const HOUSINGS_VISIBLE_WITHIN_M = 1500;
const STEADY_LOOK = { size: 6, minPixels: 3, maxPixels: 10, brightness: 2 };
const FLASH_LOOK = { size: 7, minPixels: 3, maxPixels: 11, brightness: 2.2 };
const PAPI_LOOK = { size: 7, minPixels: 5, maxPixels: 12, brightness: 2.8 };

/**
 * Shader code that makes a PAPI unit red below its angle and white above it. The unit is bright within about 10 degrees
 * of the approach direction and dark beyond 20.
 */
const PAPI_BEAM = /* glsl */ `
  vec3 toViewer = cameraPosition - worldPosition.xyz;
  float level = max(0.001, length(toViewer.xz));
  float white = smoothstep(papiAngle - 0.025, papiAngle + 0.025, degrees(atan(toViewer.y, level)));
  vLightColor = mix(vec3(1.0, 0.025, 0.012), vec3(1.0, 0.96, 0.86), white);
  sector *= smoothstep(0.94, 0.985, dot(toViewer.xz / level, normalize((mat3(modelMatrix) * lightDirection).xz)));`;

/**
 * The line of the soft lights' shader before which `PAPI_BEAM` is inserted. At that point the shader has computed
 * `sector`, the light's brightness as seen from the viewer's direction.
 */
const SHADER_LINE_AFTER_BEAM = 'vOpacity = sector';

/** Builds the approach lights of both runway ends. They are switched off at first. */
export function buildTaichungApproachLighting(
  parent: Object3D,
  runway: SceneFeature,
  terrain: { height: GroundHeight },
) {
  const layout = layoutTaichungApproachLights(runway, terrain.height);
  const steady = createSoftLights(layout.steady, STEADY_LOOK);
  steady.name = 'Estimated RWY36 ALSF-1 steady approach bars';
  const flashers = createSoftLights(layout.flashers, FLASH_LOOK);
  flashers.name = 'Estimated RWY18 RAI and RWY36 ALSF-1 sequenced flashers';
  const papi = createPapi(layout.papi);
  // Must keep the order of `layout.flashers`, because a phase belongs to a light only by its
  // index.
  const phases = layout.flashers.map(({ phase }) => phase);
  const { night, update } = addFlashersAndSteadyLights(parent, flashers, phases, [steady, papi]);
  return { layout, steady, flashers, papi, housings: addHousings(parent, layout), night, update };
}

/**
 * Gives each unit its own angle as a vertex attribute, so that all units share one material. The
 * angles must be in the same order as the units.
 */
function createPapi(units: ApproachLightLayout['papi']): SoftLights {
  const papi = createSoftLights(units, PAPI_LOOK);
  papi.name = 'Estimated pilot-left 3 degree PAPI rows';
  const papiAngles = units.map(({ aim }) => aim);
  papi.geometry.setAttribute('papiAngle', new Float32BufferAttribute(papiAngles, 1));
  addShaderPatch(papi.material, 'papi-beam', (shader) => {
    // `replace` changes nothing if the text is not found, and raises no error. If the soft lights'
    // shader is reworded, these two strings must follow, or the units would lose their change from
    // white to red. The attribute is declared before `main`, since GLSL allows that only outside
    // functions.
    shader.vertexShader = shader.vertexShader
      .replace('void main() {', 'attribute float papiAngle;\nvoid main() {')
      .replace(SHADER_LINE_AFTER_BEAM, `${PAPI_BEAM}\n  ${SHADER_LINE_AFTER_BEAM}`);
  });
  return papi;
}

function addHousings(parent: Object3D, { steady, flashers, papi }: ApproachLightLayout): Mesh {
  const metal = createPlainMaterial(0x8b8e83, 0.85);
  const { box, finish } = createMergedShapes(parent);
  // The layout puts a light 0.65 m above the ground. Its post reaches from 0.03 to 0.59 m, and the
  // head ends at 0.62 m, so the light sits just above its fixture and is not buried in it.
  for (const { position } of [...steady, ...flashers]) {
    const [x, y, z] = position;
    box(0.08, 0.56, 0.08, x, y - 0.34, z, metal);
    box(0.25, 0.12, 0.25, x, y - 0.09, z, metal);
  }
  for (const { position, direction } of papi) {
    // Moves the housing 0.6 m back, against the direction of the light. With half its depth, 0.525
    // m, its front then ends 0.075 m behind the light and does not cover it.
    const [x, y, z] = [position[0] - 0.6 * direction[0], position[1], position[2] - 0.6 * direction[2]];
    // The angle turns the box's z axis into the light's direction: for [-1, 0, 0] it is atan2(-1,
    // 0), a quarter turn, and the 1.8 m side stands across the beam.
    box(1.8, 0.45, 1.05, x, y - 0.05, z, metal, Math.atan2(direction[0], direction[2]));
    box(0.3, 0.3, 0.3, x, y - 0.45, z, metal);
  }
  // Only the first merged mesh is named and given a viewing limit, which suffices as long as all
  // boxes use the same metal.
  const [housings] = finish();
  housings.name = 'Estimated approach and PAPI fixture housings';
  housings.castShadow = false;
  return hideBeyond(HOUSINGS_VISIBLE_WITHIN_M, housings);
}
