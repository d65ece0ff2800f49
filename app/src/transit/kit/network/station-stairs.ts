/*
 * Adds the stairs between concourse and platforms and the entrances from the street to the site's
 * shared `shapes`, so nothing is returned. Each platform gets its own flight and, if
 * `ENTRANCE_STAIRS` has no entry for the station, a default entrance at the same x. Listed
 * entrances are added once per station, after the platforms.
 */
import { MathUtils } from 'three';
import { BOTH_SIDES, hasXihuRoof, type StationSite, sideOf } from './station-site';
import { ENTRANCE_STAIRS } from './station-tables';

const PLATFORM_Y = 0.4;

type Stairs = { x: number; z: number; length: number; width: number; fromY: number; toY: number; stepHeight: number };

/** Adds a flight of steps that climbs towards +x. `x` is its middle. */
function addStairs({ shapes, paint }: StationSite, { x, z, length, width, fromY, toY, stepHeight }: Stairs): void {
  // Rounding up keeps each rise within `stepHeight`: a climb of 4 m at 0.19 gives 22 steps of
  // about 0.18 m. Equal heights give no steps.
  const steps = Math.ceil(Math.abs(toY - fromY) / stepHeight);
  for (let i = 0; i < steps; i++) {
    const share = (i + 0.5) / steps;
    const y = MathUtils.lerp(fromY, toY, share);
    shapes.box(
      length / steps + 0.04,
      Math.max(0.24, stepHeight),
      width,
      x + (share - 0.5) * length,
      y,
      z,
      paint.concrete,
    );
  }
}

export function addStairsAndEntrances(site: StationSite): void {
  const { id, structure, length, concourseY, platforms } = site;
  const platformY = hasXihuRoof(structure) ? concourseY : PLATFORM_Y;
  const climbM = Math.abs(platformY - concourseY);
  platforms.forEach((platform, index) => {
    const side = sideOf(platform);
    const x = (index % 2 === 0 ? -0.27 : 0.27) * length;
    const z = platform.z + side * Math.max(0, platform.width / 2 - 1);
    const stairsLength = Math.min(15, 1.5 * climbM);
    // Under a Xihu roof, both heights are `concourseY`, so the climb is 0 and no flight is built.
    if (climbM > 0.5)
      addStairs(site, { x, z, length: stairsLength, width: 1.5, fromY: concourseY, toY: platformY, stepHeight: 0.25 });
    // An empty list is an entry too: A10 gets neither default nor listed entrances.
    if (!ENTRANCE_STAIRS[id]) addDefaultEntrance(site, x, side);
  });
  for (const [x, z] of ENTRANCE_STAIRS[id] ?? []) addListedEntrance(site, x, z);
}

function addDefaultEntrance(site: StationSite, x: number, side: number): void {
  const { width, concourseY, ground, shapes, paint } = site;
  const z = side * (width / 2 + 2);
  const streetY = ground(x, z) + 0.15;
  const floorY = Math.abs(concourseY) > 0.5 ? concourseY : PLATFORM_Y;
  const shaftTopY = floorY + 2.5;
  if (shaftTopY > streetY) shapes.box(2.8, shaftTopY - streetY, 2.8, x, (shaftTopY + streetY) / 2, z, paint.glass);
  // A floor 6 m above the street gives 6.15 × 1.3 ≈ 8 m. The lower limit also catches a floor
  // below the street, where the product can be negative.
  const stairsLength = MathUtils.clamp((floorY - streetY + 0.15) * 1.3, 3, 20);
  // The flight is shifted by half its length, so that it ends at `x`, where the landing begins.
  addStairs(site, {
    x: x - stairsLength / 2,
    z: z + side * 3,
    length: stairsLength,
    width: 2,
    fromY: streetY,
    toY: floorY,
    stepHeight: 0.3,
  });
  shapes.box(2.8, 0.3, 6.5, x + 1.4, floorY - 0.15, z + side * 0.75, paint.concrete); // landing
  shapes.box(9, 0.25, 4, x, floorY + 2.8, z + side * 1.5, paint.roof);
}

function addListedEntrance(site: StationSite, x: number, z: number): void {
  const { width, concourseY, ground, shapes, paint } = site;
  // Terrain is read 8 m before the middle, which is the foot of the longest flight (16 m).
  const streetY = ground(x - 8, z) + 0.12;
  const climbM = concourseY - streetY;
  if (climbM < 0.25) return;
  const stairsLength = Math.min(16, 1.65 * climbM);
  const stairsTopX = x + stairsLength / 2;
  addStairs(site, { x, z, length: stairsLength, width: 2.25, fromY: streetY, toY: concourseY, stepHeight: 0.19 });
  for (const side of BOTH_SIDES) {
    const railZ = z + side * 1.12;
    shapes.strut(
      [x - stairsLength / 2, streetY + 0.95, railZ],
      [stairsTopX, concourseY + 0.95, railZ],
      0.06,
      paint.roof,
    );
  }
  // The sign of z makes the landing run from 1 m inside the station's edge out to the outer
  // railing, on either side.
  const outwards = Math.sign(z);
  const inner = outwards * (width / 2 - 1);
  const outer = z + outwards * 1.12;
  shapes.box(
    3.2,
    0.32,
    Math.abs(outer - inner),
    stairsTopX + 1.6,
    concourseY - 0.16,
    (inner + outer) / 2,
    paint.concrete,
  );
  shapes.box(2.4, climbM + 2.2, 2.2, stairsTopX + 4.4, streetY + (climbM + 2.2) / 2, z, paint.glass);
  shapes.box(5, 0.22, 4.2, stairsTopX + 3.1, concourseY + 2.65, z, paint.roof);
}
