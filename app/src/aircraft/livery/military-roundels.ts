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
const SKIN_OFFSET_M = 0.012; // distance from the skin
const MAX_EDGE_M = 0.12; // small enough to follow the skin without cutting into it

/** The left and the right roundel for each list of fuselage sections, because roundels are fitted to the skin. */
const shapes = new WeakMap<readonly FuselageStation[], BufferGeometry[]>();

type RoundelSpot = { centreX: number; fuselageSections: readonly FuselageStation[] };

/** Adds a white sun on a blue disc to each side of the rear fuselage. */
export function addRoundels(
  model: Group,
  profile: AircraftProfile,
  fuselageSections: readonly FuselageStation[],
): void {
  const roundels = new Group();
  roundels.name = 'ROC aircraft roundels';
  const material = new MeshBasicMaterial({ vertexColors: true, side: DoubleSide });
  let sides = shapes.get(fuselageSections);
  if (!sides) {
    const spot = { centreX: -0.2 * profile.length, fuselageSections };
    sides = [createRoundel(spot, -1), createRoundel(spot, 1)];
    shapes.set(fuselageSections, sides);
  }
  for (const side of sides) roundels.add(new Mesh(side, material));
  model.add(roundels);
}

/** Returns one roundel. Its sun is cut out of the disc, because two layers so close together would flicker. */
function createRoundel({ centreX, fuselageSections }: RoundelSpot, side: -1 | 1): BufferGeometry {
  const positions: number[] = [];
  const colors: number[] = [];
  const projectToSkin = ([offsetX, offsetY]: SkinPoint) => {
    const x = centreX + offsetX;
    const y = HEIGHT_M + offsetY;
    return [x, y, side * (halfWidthAt(fuselageSections, x, y) + SKIN_OFFSET_M)];
  };
  const addShape = (shape: Shape, { r, g, b }: Color) => {
    const { position } = new ShapeGeometry(shape).toNonIndexed().attributes;
    const flatNormal = [0, 0, 1] as const;
    const readPoint = (i: number): SkinPoint => [position.getX(i), position.getY(i), 0, ...flatNormal];
    for (let i = 0; i < position.count; i += 3) {
      splitTriangle(readPoint(i), readPoint(i + 1), readPoint(i + 2), MAX_EDGE_M, (...corners) => {
        for (const point of side === 1 ? corners : corners.reverse()) {
          positions.push(...projectToSkin(point));
          colors.push(r, g, b);
        }
      });
    }
  };
  const sun = sunOutline();
  const disc = new Shape(circleOutline(DISC.radiusM, DISC.segments));
  disc.holes.push(new Path(sun));
  addShape(disc, BLUE);
  addShape(new Shape(sun), WHITE);

  const geometry = new BufferGeometry()
    .setAttribute('position', new BufferAttribute(new Float32Array(positions), 3))
    .setAttribute('color', new BufferAttribute(new Float32Array(colors), 3));
  geometry.computeVertexNormals();
  return geometry;
}

function circleOutline(radius: number, segments: number): Vector2[] {
  return Array.from({ length: segments }, (_, k) => pointAt((k / segments) * 2 * Math.PI, radius));
}

/** Returns a circle with triangular rays. */
function sunOutline(): Vector2[] {
  const rayAngle = (2 * Math.PI) / SUN.rays;
  return Array.from({ length: SUN.rays }, (_, k) => k * rayAngle).flatMap((angle) => [
    pointAt(angle - SUN.rayHalfAngle, SUN.radiusM),
    pointAt(angle, SUN.rayTipM),
    pointAt(angle + SUN.rayHalfAngle, SUN.radiusM),
    pointAt(angle + rayAngle / 2, SUN.radiusM),
  ]);
}

function pointAt(angle: number, radius: number): Vector2 {
  return new Vector2(radius * Math.sin(angle), radius * Math.cos(angle));
}
