// Geometry of rail cars. In a car's frame, x points along the car, y up from the rail, and z across.
import { BufferGeometry, Float32BufferAttribute, ShapeUtils, Vector2 } from 'three';

/**
 * Cross-section of a car at `x`. `width` is half the car's width, `shoulder` the height at which the side meets the
 * curved roof, and `roof` the height of the roof's top.
 */
export type CarSection = { x: number; width: number; shoulder: number; roof: number };

/** Returns the height of a car's elliptic roof at `z`. Beside the car, returns the height of the roof's lower edge. */
export function roofProfileHeight(z: number, halfWidth: number, shoulder: number, roof: number): number {
  const across = Math.min(1, Math.abs(z) / halfWidth);
  return shoulder + (roof - shoulder) * Math.sqrt(Math.max(0, 1 - across * across));
}

function createGeometry(positions: number[], index?: number[]): BufferGeometry {
  const shape = new BufferGeometry().setAttribute('position', new Float32BufferAttribute(positions, 3));
  if (index) shape.setIndex(index);
  shape.computeVertexNormals();
  return shape;
}

/**
 * Builds a car's body and roof through cross-sections with increasing x. Both share their normals, so that no seam is
 * visible between them.
 */
export function buildCarShell(
  sections: readonly CarSection[],
  { bottom = 0.8, segments = 20 } = {},
): { body: BufferGeometry; roof: BufferGeometry } {
  const pointsPerSection = segments + 3;
  const positions: number[] = [];
  function addCrossSection({ x, width: halfWidth, shoulder, roof }: CarSection): void {
    positions.push(x, bottom, -halfWidth);
    for (let k = 0; k <= segments; k++) {
      const angle = (Math.PI * k) / segments;
      positions.push(x, shoulder + (roof - shoulder) * Math.sin(angle), -halfWidth * Math.cos(angle));
    }
    positions.push(x, bottom, halfWidth);
  }
  [...sections, sections[0], sections[sections.length - 1]].forEach(addCrossSection);

  const body: number[] = [];
  const roof: number[] = [];
  for (let i = 0; i + 1 < sections.length; i++) {
    for (let k = 0; k < pointsPerSection; k++) {
      const here = i * pointsPerSection + k;
      const next = i * pointsPerSection + ((k + 1) % pointsPerSection);
      (k >= 1 && k <= segments ? roof : body).push(
        here,
        next,
        next + pointsPerSection,
        here,
        next + pointsPerSection,
        here + pointsPerSection,
      );
    }
  }
  const rear = sections.length * pointsPerSection;
  const front = rear + pointsPerSection;
  for (let j = 1; j + 1 < pointsPerSection; j++)
    body.push(rear, rear + j + 1, rear + j, front, front + j, front + j + 1);

  const { position, normal } = createGeometry(positions, [...body, ...roof]).attributes;
  const createPart = (index: number[]) =>
    new BufferGeometry().setAttribute('position', position).setAttribute('normal', normal).setIndex(index);
  return { body: createPart(body), roof: createPart(roof) };
}

type CarEndStrip = {
  y0: number;
  y1: number;
  z0: number;
  z1: number;
  xAt(y: number): number;
  topAt(z: number): number;
  segments?: number;
};

/** Builds a strip across a car's end. `topAt` cuts it off below the roof; `xAt` lets it follow a slanted end. */
export function buildCarEndStrip(strip: CarEndStrip): BufferGeometry {
  const { y0: fromY, y1: toY, z0: fromZ, z1: toZ, xAt, topAt: maxYAt, segments = 12 } = strip;
  const positions: number[] = [];
  const index: number[] = [];
  for (let column = 0; column <= segments; column++) {
    const z = fromZ + ((toZ - fromZ) * column) / segments;
    const top = Math.min(toY, maxYAt(z));
    const bottom = Math.min(fromY, top);
    positions.push(xAt(bottom), bottom, z, xAt(top), top, z);
    const firstVertex = column * 2;
    if (column < segments) index.push(...[0, 3, 2, 0, 1, 3].map((corner) => firstVertex + corner));
  }
  return createGeometry(positions, index);
}

/** Builds a polygon on a car's end from an outline in either winding order. It faces +x. */
export function buildCarEndPolygon(
  points: readonly (readonly [z: number, y: number])[],
  xAt: (y: number, z: number) => number,
): BufferGeometry {
  const outline = points.map(([z, y]) => new Vector2(z, y));
  const positions = ShapeUtils.triangulateShape(outline, []).flatMap((triangle) => {
    const corners = triangle.map((corner) => outline[corner]);
    // Corners must run counter-clockwise as seen from +x. From there, z points to the left, so the outline is mirrored.
    if (ShapeUtils.area(corners) > 0) corners.reverse();
    return corners.flatMap(({ x: z, y }) => [xAt(y, z), y, z]);
  });
  return createGeometry(positions);
}
