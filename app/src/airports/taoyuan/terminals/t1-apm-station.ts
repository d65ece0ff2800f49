/*
 * Adds a people mover station to a link's merged shapes: floor and roof slabs, two glazed end
 * walls, a wall with an opening for the track, and a round shaft. The west side is fixed, while
 * the east side follows the link's slanted wall, so widths are computed separately for each end.
 * The caller finishes the shapes, as this code only adds to them.
 */
import { type BufferGeometry, ExtrudeGeometry, type Material, Path, Shape, Vector2 } from 'three';
import type { PlanPoint } from '../../../core/plan';
import type { MergedShapes } from '../../../scene/blocks/geometry/merged-shapes';
import { paletteMaterial } from '../palette';

// Metres, in Terminal 1's coordinates. The people mover runs through the station along x, 161.5 m from the terminal's
// axis.
const WEST_X = -94;
const ENDS_Z = [149.6, 171.4] as const;
const ROOF = { y: 16.45, thickness: 0.55 };
const SLAB = { y: 10.16, thickness: 0.44 };
/**
 * `y` is the centre, so the wall stands on 0 and ends at 16.94, inside the roof slab.
 */
const END_WALL = { height: 16.94, depth: 0.32, y: 8.47 };
const STRIPS = [
  { y: 4.9, height: 1.05 },
  { y: 9, height: 1.28 },
  { y: 13.4, height: 2.75 },
];
/**
 * The depths increase from wall (0.32) to window (0.37) to mullion (0.39), all centred on the same
 * z, so each layer stands out from the one behind it.
 */
const STRIP = { shorter: 0.62, depth: 0.37 };
const MULLION = { width: 0.28, depth: 0.39, firstX: -89.9, every: 6.2, fromEnd: 1 };
const TOP_BAND = { height: 0.24, depth: 0.45, y: 17.1 };
const TRACK_WALL = { thickness: 0.38, top: 17.05, openingY: [10.3, 15.31] } as const;
/**
 * This is 161.5 ± 4.95, the same span that the link's own walls leave open for the track.
 */
const OPENING_Z = [156.55, 166.45] as const;
/**
 * The shaft starts at 0 and rises 1.5 m above the roof's top at 17.
 */
const SHAFT = { radius: 2.65, height: 18.5, sides: 20, x: -90.9, fromEnd: 0.8 };

/**
 * Builds station B6 of the people mover, which adjoins the slanted wall of T1-LINK-B. `slantStart` and `slantEnd`
 * are the ends of this wall.
 */
export function buildPeopleMoverStation(
  shapes: MergedShapes,
  slantStart: PlanPoint,
  slantEnd: PlanPoint,
  top: Material,
): void {
  const roof = paletteMaterial(0x545c61, { roughness: 0.94 });
  roof.name = 'T1 B6 APM station roof';
  const wall = paletteMaterial(0xc8c7bd, { roughness: 0.83 });
  const window = paletteMaterial(0x334854, { roughness: 0.41 });
  // Change of x per metre of z along the slanted wall. Its ends must differ in z, or this divides
  // by zero.
  const slope = (slantEnd[0] - slantStart[0]) / (slantEnd[1] - slantStart[1]);
  const eastX = (z: number) => slantStart[0] + (z - slantStart[1]) * slope;

  const [northZ, southZ] = ENDS_Z;
  const plan: PlanPoint[] = [
    [WEST_X, northZ],
    [eastX(northZ), northZ],
    [eastX(southZ), southZ],
    [WEST_X, southZ],
  ];
  shapes.slab(plan, ROOF.y, ROOF.y + ROOF.thickness, roof);
  shapes.slab(plan, SLAB.y, SLAB.y + SLAB.thickness, wall);

  for (const z of ENDS_Z) {
    const width = eastX(z) - WEST_X;
    const x = WEST_X + width / 2;
    shapes.box(width, END_WALL.height, END_WALL.depth, x, END_WALL.y, z, wall);
    for (const { y, height } of STRIPS) {
      shapes.box(width - STRIP.shorter, height, STRIP.depth, x, y, z, window);
      // With the east side at -70, mullions stand at -89.9, -83.7, -77.5 and -71.3, the last one
      // before the limit of -71.
      for (let at = MULLION.firstX; at < WEST_X + width - MULLION.fromEnd; at += MULLION.every) {
        shapes.box(MULLION.width, height, MULLION.depth, at, y, z, wall);
      }
    }
    shapes.box(width, TOP_BAND.height, TOP_BAND.depth, x, TOP_BAND.y, z, top);
  }

  shapes.add(buildTrackWall(), wall);
  const { radius, height, sides, x, fromEnd } = SHAFT;
  shapes.column(x, 0, northZ + fromEnd, height, radius, radius, sides, wall);
}

/**
 * Builds the wall through which the people mover runs. It is one piece, because seams around the opening would be
 * visible.
 */
function buildTrackWall(): BufferGeometry {
  const { thickness, top, openingY } = TRACK_WALL;
  const rectangle = ([z0, z1]: readonly [number, number], [y0, y1]: readonly [number, number]) =>
    [
      [z0, y0],
      [z1, y0],
      [z1, y1],
      [z0, y1],
    ].map(([z, y]) => new Vector2(z, y));
  const face = new Shape(rectangle(ENDS_Z, [0, top]));
  face.holes.push(new Path(rectangle(OPENING_Z, openingY)));
  // The face is drawn with z as its horizontal axis. The rotation turns that axis into the
  // terminal's z and the extrusion towards negative x, and the shift then centres the thickness on
  // `WEST_X`.
  return new ExtrudeGeometry(face, { depth: thickness, bevelEnabled: false })
    .rotateY(-Math.PI / 2)
    .translate(WEST_X + thickness / 2, 0, 0);
}
