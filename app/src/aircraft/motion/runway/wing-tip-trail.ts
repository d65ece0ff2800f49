import { BufferAttribute, BufferGeometry, DoubleSide, DynamicDrawUsage, Mesh, MeshBasicMaterial } from 'three';

// The trail is only an illustration. Its shape was chosen by eye.
const LIFE_S = 1.5;
const INTERVAL_S = 0.035;
const POINTS = 32;
const COLOR = 0xc9e7e9;
const OPACITY = { day: 0.25, night: 0.14 };

export type WingTipTrail = {
  ribbon: Mesh;
  /** Adds a point to the trail, unless the last one was added only a moment ago. */
  emit(x: number, y: number, z: number, time: number): void;
  draw(time: number, yaw: number, night: boolean): void;
  clear(): void;
  dispose(): void;
};

export const createTrailMaterial = (): MeshBasicMaterial =>
  new MeshBasicMaterial({
    color: COLOR,
    vertexColors: true, // with four components, of which the last is the opacity
    transparent: true,
    depthWrite: false,
    side: DoubleSide,
    forceSinglePass: true, // both sides look the same
  });

/** Creates a ribbon that spirals behind one wing tip. `side` is −1 for the left one and 1 for the right one. */
export function createWingTipTrail(side: -1 | 1, material: MeshBasicMaterial): WingTipTrail {
  // A ring buffer: the newest point is at `head`, and older ones follow.
  const trailPoints = new Float32Array(POINTS * 3);
  const times = new Float64Array(POINTS);
  let head = 0;
  let count = 0;

  const positions = new BufferAttribute(new Float32Array(POINTS * 2 * 3), 3).setUsage(DynamicDrawUsage);
  const colors = new BufferAttribute(new Float32Array(POINTS * 2 * 4).fill(1), 4).setUsage(DynamicDrawUsage);
  const geometry = new BufferGeometry();
  geometry.setAttribute('position', positions);
  geometry.setAttribute('color', colors);
  geometry.setIndex(Array.from({ length: POINTS - 1 }, (_, i) => [0, 1, 2, 2, 1, 3].map((at) => 2 * i + at)).flat());
  const ribbon = new Mesh(geometry, material);
  ribbon.name = side < 0 ? 'Left wing-tip trail' : 'Right wing-tip trail';
  ribbon.frustumCulled = false;
  ribbon.raycast = () => undefined;
  ribbon.visible = false;

  return {
    ribbon,
    emit(x, y, z, time) {
      if (count > 0 && time - times[head]! < INTERVAL_S) return;
      head = (head + POINTS - 1) % POINTS;
      count = Math.min(count + 1, POINTS);
      trailPoints[head * 3] = x;
      trailPoints[head * 3 + 1] = y;
      trailPoints[head * 3 + 2] = z;
      times[head] = time;
    },
    draw(time, yaw, night) {
      while (count > 0 && time - times[(head + count - 1) % POINTS]! > LIFE_S) count -= 1;
      ribbon.visible = count > 1;
      if (!ribbon.visible) return;
      const opacity = night ? OPACITY.night : OPACITY.day;
      const acrossX = Math.sin(yaw);
      const acrossZ = Math.cos(yaw);
      for (let i = 0; i < count; i += 1) {
        const point = (head + i) % POINTS;
        const age = time - times[point]!;
        const share = age / LIFE_S;
        const phase = 5.5 * age + 0.8 * side;
        const radius = 0.15 + 1.1 * share;
        const drift = side * (0.4 * age + radius * Math.sin(phase));
        const sink = Math.min(3.5, 1.6 * age) + 0.3 * radius * Math.cos(phase);
        const half = 0.12 + 0.5 * share;
        const x = trailPoints[point * 3]! + acrossX * drift;
        const y = trailPoints[point * 3 + 1]! - sink;
        const z = trailPoints[point * 3 + 2]! + acrossZ * drift;
        const alpha = opacity * Math.sin(Math.PI * Math.min(1, share + 0.07)) * (1 - share);
        positions.setXYZ(2 * i, x, y - half, z);
        positions.setXYZ(2 * i + 1, x, y + half, z);
        colors.setW(2 * i, alpha);
        colors.setW(2 * i + 1, alpha);
      }
      positions.needsUpdate = true;
      colors.needsUpdate = true;
      geometry.setDrawRange(0, (count - 1) * 6);
    },
    clear() {
      count = 0;
      ribbon.visible = false;
    },
    dispose: () => geometry.dispose(),
  };
}
