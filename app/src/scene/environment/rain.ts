import { BufferGeometry, DynamicDrawUsage, Float32BufferAttribute, LineBasicMaterial, LineSegments } from 'three';
import type { WindVector } from './weather';

const STREAKS = 1800;
/** The rain falls in a column round the camera and starts again on top when it has left it below. */
const COLUMN_M = { width: 1000, height: 900 };
const LOWEST_M = 400;
const BELOW_CAMERA_M = 100;
const STREAK_M = 14;
const FALL_M_PER_S = 140;
const SLANT = 0.14 * 0.08; // metres that a streak leans for each km/h of wind, by eye
const SCATTER = [
  [12.7, 43_758.5],
  [4.1, 13_986.2],
  [7.9, 9845.7],
] as const;

export type Rain = ReturnType<typeof createRain>;

export function createRain() {
  const places = new Float32Array(STREAKS * 3);
  for (let index = 0; index < places.length; index += 1) {
    const [turn, spread] = SCATTER[index % 3]!;
    const value = Math.sin(Math.floor(index / 3) * turn) * spread;
    places[index] = value - Math.floor(value);
  }
  const attribute = new Float32BufferAttribute(STREAKS * 6, 3).setUsage(DynamicDrawUsage);
  const points = attribute.array as Float32Array;
  const geometry = new BufferGeometry().setAttribute('position', attribute);
  const material = new LineBasicMaterial({ color: 0xaac6dd, opacity: 0.3, transparent: true, depthWrite: false });
  const streaks = new LineSegments(geometry, material);
  streaks.name = 'Rain';
  streaks.visible = false;
  streaks.frustumCulled = false;
  streaks.raycast = () => undefined;
  let time = 0;
  let shown = 0;

  return {
    streaks,
    /** 0 for a dry sky to 1 for a downpour. */
    setAmount(amount: number): void {
      shown = Math.floor(STREAKS * amount);
      streaks.visible = amount > 0;
      geometry.setDrawRange(0, shown * 2);
    },
    update(dt: number, camera: { x: number; y: number; z: number }, wind: WindVector): void {
      if (!streaks.visible) return;
      time += dt;
      streaks.position.set(camera.x, Math.max(LOWEST_M, camera.y - BELOW_CAMERA_M), camera.z);
      const leanX = wind.speed * SLANT * wind.x;
      const leanZ = wind.speed * SLANT * wind.z;
      const fallen = time * FALL_M_PER_S;
      for (let streak = 0; streak < shown; streak += 1) {
        const x = (places[streak * 3]! - 0.5) * COLUMN_M.width;
        const z = (places[streak * 3 + 2]! - 0.5) * COLUMN_M.width;
        const left = (places[streak * 3 + 1]! * COLUMN_M.height - fallen) % COLUMN_M.height;
        const y = left + (left < 0 ? COLUMN_M.height : 0) - COLUMN_M.height / 2;
        const at = streak * 6;
        points[at] = x;
        points[at + 1] = y;
        points[at + 2] = z;
        points[at + 3] = x + leanX;
        points[at + 4] = y + STREAK_M;
        points[at + 5] = z + leanZ;
      }
      attribute.clearUpdateRanges();
      attribute.addUpdateRange(0, shown * 6);
      attribute.needsUpdate = true;
    },
  };
}
