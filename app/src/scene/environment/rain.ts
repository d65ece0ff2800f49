import { BufferGeometry, Float32BufferAttribute, LineBasicMaterial, LineSegments, Vector3 } from 'three';
import { addShaderPatch } from '../blocks/geometry/shader-patch';
import type { WindVector } from './weather';

const STREAKS = 1800;
/** The rain falls within a column around the camera. Streaks that leave it at the bottom start again at the top. */
const COLUMN_M = { width: 1000, height: 900 };
const HALF_HEIGHT = (COLUMN_M.height / 2).toFixed(1);
const MIN_HEIGHT_M = 400;
const BELOW_CAMERA_M = 100;
const STREAK_M = 14;
const FALL_M_PER_S = 140;
const SLANT_M_PER_KMH = 0.0112; // how far a streak leans for each km/h of wind, chosen by eye
const SCATTER = [
  [12.7, 43_758.5],
  [4.1, 13_986.2],
  [7.9, 9845.7],
] as const;

export type Rain = ReturnType<typeof createRain>;

export function createRain() {
  const startPositions = new Float32Array(STREAKS * 6); // of each streak, stored twice: for both ends of its line
  const size = [COLUMN_M.width, COLUMN_M.height, COLUMN_M.width];
  for (let index = 0; index < STREAKS * 3; index += 1) {
    const axis = index % 3;
    const streak = Math.floor(index / 3);
    const [frequency, amplitude] = SCATTER[axis]!;
    const value = Math.sin(streak * frequency) * amplitude;
    const offset = streak * 6 + axis;
    startPositions[offset] = startPositions[offset + 3] = (value - Math.floor(value) - 0.5) * size[axis]!;
  }
  const geometry = new BufferGeometry().setAttribute('position', new Float32BufferAttribute(startPositions, 3));
  const material = new LineBasicMaterial({ color: 0xaac6dd, opacity: 0.3, transparent: true, depthWrite: false });
  const fallenM = { value: 0 };
  const streakVector = { value: new Vector3(0, STREAK_M, 0) };
  addShaderPatch(material, 'falling-rain', (shader) => {
    Object.assign(shader.uniforms, { fallen: fallenM, streak: streakVector });
    shader.vertexShader = `uniform float fallen;\nuniform vec3 streak;\n${shader.vertexShader}`.replace(
      '#include <begin_vertex>',
      /* glsl */ `#include <begin_vertex>
      transformed.y = mod(position.y - fallen + ${HALF_HEIGHT}, 2.0 * ${HALF_HEIGHT}) - ${HALF_HEIGHT};
      transformed += float(gl_VertexID % 2) * streak;`,
    );
  });
  const streaks = new LineSegments(geometry, material);
  streaks.name = 'Rain';
  streaks.visible = false;
  streaks.frustumCulled = false;
  streaks.raycast = () => undefined;

  return {
    streaks,
    /** From 0 without rain to 1 for a downpour. */
    setAmount(amount: number): void {
      streaks.visible = amount > 0;
      geometry.setDrawRange(0, Math.floor(STREAKS * amount) * 2);
    },
    update(dt: number, camera: { x: number; y: number; z: number }, wind: WindVector): void {
      if (!streaks.visible) return;
      fallenM.value = (fallenM.value + dt * FALL_M_PER_S) % COLUMN_M.height;
      streaks.position.set(camera.x, Math.max(MIN_HEIGHT_M, camera.y - BELOW_CAMERA_M), camera.z);
      streakVector.value.x = wind.speed * SLANT_M_PER_KMH * wind.x;
      streakVector.value.z = wind.speed * SLANT_M_PER_KMH * wind.z;
    },
  };
}
