import { BufferAttribute, BufferGeometry, Color, Points, ShaderMaterial, SRGBColorSpace, Vector3 } from 'three';
import type { AircraftModel } from '../../aircraft-model';

// The smoke is only an illustration. Its shape was chosen by eye.
const LIFE_S = 5;
const PARTICLES = 384;
const MAX_GEARS = 4; // if an aircraft has more main gears, later ones replace the smoke of the first
const COLORS = {
  day: new Color().setRGB(0.72, 0.79, 0.85, SRGBColorSpace),
  night: new Color().setRGB(0.24, 0.28, 0.33, SRGBColorSpace),
};
const OPACITY = { day: 0.72, night: 0.38 };

// The shader calculates where each particle is now, so that a burst is written only once.
const VERTEX_SHADER = /* glsl */ `
#include <common>
#include <logdepthbuf_pars_vertex>
uniform float time, pixelRatio, opacity;
attribute vec4 puff; // sideways drift in x and z, size, time of birth
varying float vAlpha;
void main() {
  float age = time - puff.w;
  bool seen = age >= 0.0 && age <= ${LIFE_S.toFixed(1)};
  vec3 place = position + vec3(puff.x, 0.9, puff.y) * age;
  vec4 mvPosition = modelViewMatrix * vec4(place, 1.0);
  gl_Position = seen ? projectionMatrix * mvPosition : vec4(0.0, 0.0, 2.0, 1.0);
  #include <logdepthbuf_vertex>
  float size = puff.z * (1.0 + 0.8 * age);
  gl_PointSize = pixelRatio * min(110.0, size * 900.0 / max(1.0, -mvPosition.z));
  vAlpha = seen ? opacity * pow(1.0 - age / ${LIFE_S.toFixed(1)}, 1.4) : 0.0;
}`;

const FRAGMENT_SHADER = /* glsl */ `
#include <common>
#include <logdepthbuf_pars_fragment>
uniform vec3 color;
varying float vAlpha;
void main() {
  vec2 offset = gl_PointCoord * 2.0 - 1.0;
  float r2 = dot(offset, offset);
  if (r2 > 1.0 || vAlpha <= 0.0) discard;
  #include <logdepthbuf_fragment>
  gl_FragColor = vec4(color, vAlpha * exp(-3.2 * r2));
  #include <colorspace_fragment>
}`;

type TyreSmokeMaterial = { material: ShaderMaterial; update(time: number, night: boolean): void };

/**
 * Creates the smoke's material, which all aircraft share. Its `update` sets the time from which the shader calculates
 * the age of the particles.
 */
export function createTyreSmokeMaterial(): TyreSmokeMaterial {
  const uniforms = {
    time: { value: 0 },
    pixelRatio: { value: 1 },
    opacity: { value: OPACITY.day },
    color: { value: COLORS.day },
  };
  const material = new ShaderMaterial({
    vertexShader: VERTEX_SHADER,
    fragmentShader: FRAGMENT_SHADER,
    uniforms,
    transparent: true,
    depthWrite: false,
  });
  return {
    material,
    update(time, night) {
      uniforms.time.value = time;
      uniforms.opacity.value = night ? OPACITY.night : OPACITY.day;
      uniforms.color.value = night ? COLORS.night : COLORS.day;
    },
  };
}

export type TyreSmoke = {
  cloud: Points;
  /** Adds smoke at each main gear of an aircraft that touches down. `speed` is in m/s. */
  burst(aircraft: AircraftModel, options: { perGear: number; time: number; yaw: number; speed: number }): void;
  /** Hides the cloud when all smoke is gone. Returns whether any is left. */
  update(time: number): boolean;
  clear(): void;
  dispose(): void;
};

export function createTyreSmoke({ material }: TyreSmokeMaterial): TyreSmoke {
  const origins = new BufferAttribute(new Float32Array(PARTICLES * 3), 3);
  const puffs = new BufferAttribute(new Float32Array(PARTICLES * 4), 4);
  const geometry = new BufferGeometry();
  geometry.setAttribute('position', origins);
  geometry.setAttribute('puff', puffs);
  const cloud = new Points(geometry, material);
  cloud.name = 'Tyre smoke';
  cloud.frustumCulled = false;
  cloud.raycast = () => undefined;
  cloud.visible = false;
  cloud.onBeforeRender = (renderer) => {
    material.uniforms['pixelRatio']!.value = renderer.getRenderTarget() ? 1 : renderer.getPixelRatio();
    material.uniformsNeedUpdate = true;
  };
  const gearPosition = new Vector3();
  let goneAt = -Infinity;
  let writtenCount = 0; // particles written since the last time that no smoke was visible

  return {
    cloud,
    burst(aircraft, { perGear, time, yaw, speed }) {
      const capacity = Math.min(PARTICLES, MAX_GEARS * perGear);
      const { mainGear } = aircraft.userData;
      if (time > goneAt) writtenCount = 0;
      for (const [gear, point] of mainGear.entries()) {
        const { x, y, z } = aircraft.localToWorld(gearPosition.fromArray(point));
        const height = Math.min(1, Math.max(0.4, y));
        for (let i = 0; i < perGear; i += 1) {
          const angle = 2.399 * i + 0.7 * gear; // the golden angle spreads the particles evenly
          const delay = 0.12 * (i % 3);
          const drift = 1 + 0.025 * i;
          const ahead = speed * delay;
          const slot = writtenCount++ % capacity;
          origins.setXYZ(slot, x + Math.cos(yaw) * ahead, height, z - Math.sin(yaw) * ahead);
          puffs.setXYZW(slot, Math.cos(angle) * drift, Math.sin(angle) * drift, 3.2 + 0.25 * (i % 11), time + delay);
          goneAt = time + delay + LIFE_S;
        }
      }
      geometry.setDrawRange(0, Math.min(writtenCount, capacity));
      origins.needsUpdate = true;
      puffs.needsUpdate = true;
    },
    update(time) {
      cloud.visible = time <= goneAt;
      return cloud.visible;
    },
    clear() {
      writtenCount = 0;
      goneAt = -Infinity;
      cloud.visible = false;
    },
    dispose: () => geometry.dispose(),
  };
}
