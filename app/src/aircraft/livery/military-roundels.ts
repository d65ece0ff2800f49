import {
  BufferAttribute,
  BufferGeometry,
  Color,
  DoubleSide,
  Group,
  Mesh,
  MeshBasicMaterial,
  Path,
  Shape,
  ShapeGeometry,
  Vector2,
} from 'three';
import { type FuselageStation, halfWidthAt } from '../airframe/fuselage-loft';
import type { SkinPoint } from '../airframe/skin-surfaces';
import { splitTriangle } from '../airframe/triangle-splitting';
import type { AircraftProfile } from '../types/profiles';

const BLUE = new Color(0x183a68);
const WHITE = new Color(0xe7e9df);
const DISC = { radiusM: 0.6, segments: 40 };
const SUN = { radiusM: 0.235, rays: 12, rayTipM: 0.45, rayHalfAngle: 0.115 };
const HEIGHT_M = 0.55; // above the fuselage axis
const PROUD_M = 0.012; // distance from the skin
const MAX_EDGE_M = 0.12; // small enough to follow the skin without cutting into it

/** The left and the right roundel, by the fuselage sections that they were fitted to. */
const shapes = new WeakMap<readonly FuselageStation[], BufferGeometry[]>();

type RoundelSpot = { centreX: number; rings: readonly FuselageStation[] };

/** Adds a white sun on a blue disc to each side of the rear fuselage. */
export function addRoundels(model: Group, profile: AircraftProfile, rings: readonly FuselageStation[]): void {
  const roundels = new Group();
  roundels.name = 'ROC aircraft roundels';
  const material = new MeshBasicMaterial({ vertexColors: true, side: DoubleSide });
  let sides = shapes.get(rings);
  if (!sides) {
    const spot = { centreX: -0.2 * profile.length, rings };
    shapes.set(rings, (sides = [roundel(spot, -1), roundel(spot, 1)]));
  }
  for (const side of sides) roundels.add(new Mesh(side, material));
  model.add(roundels);
}

/** Returns one roundel. Its sun is cut out of the disc, because two layers so close together would flicker. */
function roundel({ centreX, rings }: RoundelSpot, side: -1 | 1): BufferGeometry {
  const positions: number[] = [];
  const colors: number[] = [];
  const onSkin = ([x, y]: SkinPoint) => {
    return [centreX + x, HEIGHT_M + y, side * (halfWidthAt(rings, centreX + x, HEIGHT_M + y) + PROUD_M)];
  };
  const fill = (shape: Shape, { r, g, b }: Color) => {
    const { position } = new ShapeGeometry(shape).toNonIndexed().attributes;
    const corner = (i: number): SkinPoint => [position.getX(i), position.getY(i), 0, 0, 0, 1];
    for (let i = 0; i < position.count; i += 3) {
      splitTriangle(corner(i), corner(i + 1), corner(i + 2), MAX_EDGE_M, (...corners) => {
        for (const point of side === 1 ? corners : corners.reverse()) {
          positions.push(...onSkin(point));
          colors.push(r, g, b);
        }
      });
    }
  };
  const sun = sunOutline();
  const disc = new Shape(circle(DISC.radiusM, DISC.segments));
  disc.holes.push(new Path(sun));
  fill(disc, BLUE);
  fill(new Shape(sun), WHITE);

  const geometry = new BufferGeometry()
    .setAttribute('position', new BufferAttribute(new Float32Array(positions), 3))
    .setAttribute('color', new BufferAttribute(new Float32Array(colors), 3));
  geometry.computeVertexNormals();
  return geometry;
}

function circle(radius: number, segments: number): Vector2[] {
  return Array.from({ length: segments }, (_, k) => pointAt((k / segments) * 2 * Math.PI, radius));
}

/** Returns a circle with triangular rays. */
function sunOutline(): Vector2[] {
  const pitch = (2 * Math.PI) / SUN.rays;
  return Array.from({ length: SUN.rays }, (_, k) => k * pitch).flatMap((angle) => [
    pointAt(angle - SUN.rayHalfAngle, SUN.radiusM),
    pointAt(angle, SUN.rayTipM),
    pointAt(angle + SUN.rayHalfAngle, SUN.radiusM),
    pointAt(angle + pitch / 2, SUN.radiusM),
  ]);
}

function pointAt(angle: number, radius: number): Vector2 {
  return new Vector2(radius * Math.sin(angle), radius * Math.cos(angle));
}
