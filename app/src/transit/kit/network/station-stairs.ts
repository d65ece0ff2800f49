import { MathUtils } from 'three';
import { BOTH_SIDES, type StationSite, sideOf } from './station-site';
import { ENTRANCE_STAIRS } from './station-tables';

const PLATFORM_Y = 0.4;

type Flight = { x: number; z: number; run: number; width: number; from: number; to: number; rise: number };

/** Steps that climb along +x, centred on `x`. */
function addFlight({ shapes, paint }: StationSite, { x, z, run, width, from, to, rise }: Flight): void {
  const steps = Math.ceil(Math.abs(to - from) / rise);
  for (let i = 0; i < steps; i++) {
    const share = (i + 0.5) / steps;
    const y = MathUtils.lerp(from, to, share);
    shapes.box(run / steps + 0.04, Math.max(0.24, rise), width, x + (share - 0.5) * run, y, z, paint.concrete);
  }
}

export function addStairs(site: StationSite): void {
  const { id, structure, length, concourse, platforms } = site;
  const level = structure.roof === 'xihu' ? concourse : PLATFORM_Y;
  const climb = Math.abs(level - concourse);
  platforms.forEach((platform, index) => {
    const side = sideOf(platform);
    const x = (index % 2 === 0 ? -0.27 : 0.27) * length;
    const z = platform.z + side * Math.max(0, platform.width / 2 - 1);
    const run = Math.min(15, 1.5 * climb);
    if (climb > 0.5) addFlight(site, { x, z, run, width: 1.5, from: concourse, to: level, rise: 0.25 });
    if (!ENTRANCE_STAIRS[id]) addUsualEntrance(site, x, side);
  });
  for (const [x, z] of ENTRANCE_STAIRS[id] ?? []) addListedEntrance(site, x, z);
}

function addUsualEntrance(site: StationSite, x: number, side: number): void {
  const { width, concourse, ground, shapes, paint } = site;
  const z = side * (width / 2 + 2);
  const street = ground(x, z) + 0.15;
  const level = Math.abs(concourse) > 0.5 ? concourse : PLATFORM_Y;
  const top = level + 2.5;
  if (top > street) shapes.box(2.8, top - street, 2.8, x, (top + street) / 2, z, paint.glass);
  const run = MathUtils.clamp((level - street + 0.15) * 1.3, 3, 20);
  addFlight(site, { x: x - run / 2, z: z + side * 3, run, width: 2, from: street, to: level, rise: 0.3 });
  shapes.box(2.8, 0.3, 6.5, x + 1.4, level - 0.15, z + side * 0.75, paint.concrete); // from the stair's head into the station
  shapes.box(9, 0.25, 4, x, level + 2.8, z + side * 1.5, paint.roof);
}

function addListedEntrance(site: StationSite, x: number, z: number): void {
  const { width, concourse, ground, shapes, paint } = site;
  const street = ground(x - 8, z) + 0.12;
  const climb = concourse - street;
  if (climb < 0.25) return;
  const run = Math.min(16, 1.65 * climb);
  const head = x + run / 2;
  addFlight(site, { x, z, run, width: 2.25, from: street, to: concourse, rise: 0.19 });
  for (const side of BOTH_SIDES) {
    const railZ = z + side * 1.12;
    shapes.strut([x - run / 2, street + 0.95, railZ], [head, concourse + 0.95, railZ], 0.06, paint.roof);
  }
  const outwards = Math.sign(z);
  const [inner, outer] = [outwards * (width / 2 - 1), z + outwards * 1.12];
  shapes.box(3.2, 0.32, Math.abs(outer - inner), head + 1.6, concourse - 0.16, (inner + outer) / 2, paint.concrete);
  shapes.box(2.4, climb + 2.2, 2.2, head + 4.4, street + (climb + 2.2) / 2, z, paint.glass);
  shapes.box(5, 0.22, 4.2, head + 3.1, concourse + 2.65, z, paint.roof);
}
