import {
  AdditiveBlending,
  BufferAttribute,
  BufferGeometry,
  Color,
  MathUtils,
  type Object3D,
  Points,
  ShaderMaterial,
  UniformsLib,
  UniformsUtils,
  Vector4,
  type WebGLRenderer,
} from 'three';
import { hasShaderPatch } from '../geometry/shader-patch';

/** A small light, drawn as a glowing point. */
export type SoftLightSource = {
  /** Relative to the object that holds the lights. */
  position: readonly [x: number, y: number, z: number];
  color?: number;
  /** Direction in which the light shines. If undefined, the light is visible from all sides. */
  direction?: readonly [x: number, y: number, z: number];
};

export type SoftLightOptions = {
  /** Diameter of the lights, in units of 1.4 m. */
  size?: number;
  /** Three times the minimum for `size`. Despite its name, this is not a number of pixels. */
  minPixels?: number;
  /** Maximum diameter on the screen, CSS pixels. */
  maxPixels?: number;
  brightness?: number;
  /** Whether the lights fade in fog, like street lamps. Lights that do not fade are visible at any distance. */
  fades?: boolean;
};

export type SoftLights = Points<BufferGeometry, ShaderMaterial>;

// Metres for each unit of `size`. Chosen for the scene camera's field of view of 38 degrees, so that a light d metres
// away covers 2 × size / d of the screen's height.
const WORLD_PER_SIZE = 4 * Math.tan(MathUtils.degToRad(19));

/** Tells the shader that a light is visible from all sides. */
const ALL_DIRECTIONS = [0, 0, 0] as const;

const VERTEX_SHADER = /* glsl */ `
#include <common>
#include <logdepthbuf_pars_vertex>
uniform float size, minPixels, maxPixels, brightness, pixelRatio, viewportHeight, worldScale, worldPerSize;
#ifdef POOLED
  attribute vec3 lightLook;
#endif
#ifdef USE_FOG
  uniform float fogNear, fogFar;
#endif
attribute vec3 lightColor;
attribute vec3 lightDirection;
varying vec3 vLightColor;
varying float vOpacity;
varying float vSmall;
varying float vBrightness;
void main() {
  #ifndef POOLED
    vec3 lightLook = vec3(max(size, minPixels / 3.0) * worldScale, maxPixels, brightness);
  #endif
  vLightColor = lightColor;
  vBrightness = lightLook.z;
  vec4 worldPosition = modelMatrix * vec4(position, 1.0);
  vec4 mvPosition = viewMatrix * worldPosition;
  gl_Position = projectionMatrix * mvPosition;
  #include <logdepthbuf_vertex>

  float depth = isPerspectiveMatrix(projectionMatrix) ? max(0.001, -mvPosition.z) : 1.0;
  float diameter = lightLook.x * worldPerSize * viewportHeight * 0.5 * abs(projectionMatrix[1][1]) / depth;
  float smallest = max(2.0, pixelRatio);
  gl_PointSize = max(smallest, min(diameter, lightLook.y * pixelRatio));
  // Lights below the minimum size are dimmed instead, so that they do not flicker between pixels.
  float fade = min(1.0, diameter / smallest);

  vSmall = 1.0 - smoothstep(3.0, 8.0, gl_PointSize / pixelRatio);

  float sector = 1.0;
  if (length(lightDirection) > 0.1) {
    vec3 axis = normalize(mat3(modelMatrix) * lightDirection);
    sector = smoothstep(-0.08, 0.12, dot(normalize(cameraPosition - worldPosition.xyz), axis));
  }
  vOpacity = sector * fade;
  #ifdef USE_FOG
    vOpacity *= 1.0 - smoothstep(fogNear, fogFar, depth);
  #endif
}`;

const FRAGMENT_SHADER = /* glsl */ `
#include <common>
#include <logdepthbuf_pars_fragment>
varying vec3 vLightColor;
varying float vOpacity;
varying float vSmall;
varying float vBrightness;
void main() {
  float r = length(gl_PointCoord - 0.5) * 2.0;
  if (r > 1.0 || vOpacity <= 0.0) discard;
  #include <logdepthbuf_fragment>
  float core = 1.0 - smoothstep(0.12, 0.4, r);
  float halo = exp(-2.7 * r * r) * (1.0 - smoothstep(0.8, 1.0, r));
  vec3 light = vLightColor * vBrightness * 1.5;
  // Colours above 1 would be clipped to white, so the light is scaled down to keep its hue. Small lights have too few
  // pixels to show their bright core, so they get the remaining brightness as opacity.
  float strength = max(1.0, max(light.r, max(light.g, light.b)));
  float glow = min(1.0, core + 0.8 * halo) * vOpacity * mix(1.0, strength, vSmall);
  gl_FragColor = vec4(light / strength, min(1.0, glow));
  #include <colorspace_fragment>
}`;

/**
 * Draws many small lights with one draw call, as discs that face the camera. Their diameter on the screen is at least
 * two pixels and at most `maxPixels`.
 */
export function createSoftLights(
  sources: readonly SoftLightSource[],
  { size = 3, minPixels = 2, maxPixels = 14, brightness = 1, fades = false }: SoftLightOptions = {},
): SoftLights {
  const color = new Color();
  const geometry = new BufferGeometry();
  const addAttribute = (name: string, write: (source: SoftLightSource, values: Float32Array, at: number) => void) => {
    const values = new Float32Array(sources.length * 3);
    sources.forEach((source, i) => {
      write(source, values, i * 3);
    });
    geometry.setAttribute(name, new BufferAttribute(values, 3));
  };
  addAttribute('position', ({ position }, values, at) => values.set(position, at));
  addAttribute('lightColor', (source, values, at) => color.setHex(source.color ?? 0xffffff).toArray(values, at));
  addAttribute('lightDirection', ({ direction = ALL_DIRECTIONS }, values, at) => values.set(direction, at));

  const material = new ShaderMaterial({
    vertexShader: VERTEX_SHADER,
    fragmentShader: FRAGMENT_SHADER,
    uniforms: {
      ...UniformsUtils.clone(UniformsLib.fog),
      brightness: { value: brightness },
      size: { value: size },
      minPixels: { value: minPixels },
      maxPixels: { value: maxPixels },
      pixelRatio: { value: 1 },
      viewportHeight: { value: 900 },
      worldScale: { value: 1 },
      worldPerSize: { value: WORLD_PER_SIZE },
    },
    fog: fades,
    transparent: true,
    depthWrite: false,
    blending: AdditiveBlending,
  });

  const lights: SoftLights = new Points(geometry, material);
  lights.name = 'Soft light sources';
  lights.onBeforeRender = updateViewUniforms;
  return lights;
}

/**
 * Whether the object can be drawn in one draw call with others: it was created by `createSoftLights`, and still has its
 * original shader and settings.
 */
export function canMergeSoftLights(object: Object3D): object is SoftLights {
  const { onBeforeRender, material, renderOrder } = object as SoftLights;
  const isUnpatched =
    onBeforeRender === updateViewUniforms && !hasShaderPatch(material) && material.fragmentShader === FRAGMENT_SHADER;
  return isUnpatched && !material.fog && material.visible && material.depthTest && renderOrder === 0;
}

const viewport = new Vector4();

/**
 * Sets the uniforms that depend on the viewport. Reads the material from the object, because clones and fading lights
 * have a material of their own.
 */
function updateViewUniforms(this: SoftLights, renderer: WebGLRenderer): void {
  const { pixelRatio, viewportHeight, worldScale } = this.material.uniforms;
  viewportHeight.value = renderer.getCurrentViewport(viewport).w;
  pixelRatio.value = renderer.getRenderTarget() ? 1 : renderer.getPixelRatio();
  worldScale.value = this.matrixWorld.getMaxScaleOnAxis();
  this.material.uniformsNeedUpdate = true;
}
