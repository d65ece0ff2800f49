/*
 * Reads the generated JSON, assembles one SVG string in plan coordinates and lets sharp render it
 * to a PNG. The `viewBox` does all the scaling, so the drawing functions emit plan coordinates
 * unchanged.
 */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import sharp from 'sharp';
import type { PolygonSet, Polyline } from '../../app/src/core/plan';
import { REPOSITORY } from '../lib/sources';
import type { buildTaoyuanSurroundings } from './taoyuan-step';

// npx tsx data/surroundings/draw-plan.ts plan.png [minX minZ width height]: draws Taoyuan's generated surroundings from
// above.
type Surroundings = ReturnType<typeof buildTaoyuanSurroundings>;

const COLOURS: Record<string, string> = { forest: '#7c9a66', farmland: '#b9b77f', park: '#a9c98e' };

const [file = 'plan.png', ...view] = process.argv.slice(2);
const data = JSON.parse(
  readFileSync(join(REPOSITORY, 'build/static/data/taoyuan-surroundings.json'), 'utf8'),
) as Surroundings;
const [minX, maxX, minZ, maxZ] = data.meta.bounds;
/**
 * Give all four numbers or none. Their order differs from that of `bounds`, which lists both x
 * limits before the z limits.
 */
const [left, top, width, height] = view.length ? view.map(Number) : [minX, minZ, maxX - minX, maxZ - minZ];

/**
 * Later shapes cover earlier ones, so the order matters: the coarse horizon lies beneath the
 * detailed surfaces. The magenta background shows through wherever no surface was generated.
 */
const svg = [
  `<rect x="${left}" y="${top}" width="${width}" height="${height}" fill="#f0f"/>`,
  drawArea(data.horizon.landSurface, '#d3dcc0'),
  drawArea(data.horizon.waterSurface, '#8db4cd'),
  drawArea(data.landSurface, '#dfe6cf'),
  drawArea(data.coreSurface, '#e9e3d0'),
  ...data.landcover.map(({ kind, polygons }) => drawArea(polygons, COLOURS[kind] ?? '#ccc')),
  drawHills(data.elevation),
  drawArea(data.waterSurface, '#6fa3c4'),
  ...data.roads.map(
    (road) =>
      `<path d="${toPath(road.points)}" fill="none" stroke="${road.bridge ? '#b5533c' : '#666'}" stroke-width="${road.width}"/>`,
  ),
  ...data.buildings.map(
    (building) => `<path d="${toPath(building.points)}z" fill="${building.tags?.source ? '#d08c5a' : '#2b2d42'}"/>`,
  ),
  ...data.places.map(
    ({ center: [x, z], name }) =>
      `<text x="${x}" y="${z}" font-size="${width / 90}" text-anchor="middle" fill="#900">${name}</text>`,
  ),
].join('');
/**
 * The image keeps the proportions of the view: 4000 by 2000 becomes 1600 by 800 pixels.
 */
const page = `<svg xmlns="http://www.w3.org/2000/svg" width="1600" height="${Math.round((1600 * height) / width)}" viewBox="${left} ${top} ${width} ${height}">${svg}</svg>`;
await sharp(Buffer.from(page), { unlimited: true }).png().toFile(file);

function drawArea(polygons: PolygonSet, colour: string): string {
  // All rings share one path, so that the even-odd rule leaves holes open whichever way their
  // rings run.
  const path = polygons.map((rings) => rings.map((ring) => `${toPath(ring)}z`).join('')).join('');
  return `<path d="${path}" fill="${colour}" fill-rule="evenodd"/>`;
}

function drawHills({ bounds, columns, heights, step, airport_elevation }: Surroundings['elevation']): string {
  return heights
    .map((ground, index) => {
      // Shading starts 15 m above the airport and stops growing at 215 m. A node 140 m above it
      // gets (140 - 15) / 250 = 0.5.
      const share = Math.min(Math.max((ground - airport_elevation - 15) / 250, 0), 0.8);
      // Heights belong to grid nodes, so each square is shifted by half a step to centre it on its
      // node.
      const x = bounds[0] + (index % columns) * step - step / 2;
      const z = bounds[2] + Math.floor(index / columns) * step - step / 2;
      return share > 0.02
        ? `<rect x="${x}" y="${z}" width="${step}" height="${step}" fill="#5b4a2f" opacity="${share}"/>`
        : '';
    })
    .join('');
}

function toPath(points: Polyline): string {
  // The path is left open for roads. Callers that fill a shape append the closing "z".
  return `M${points.map(([x, z]) => `${x.toFixed(1)} ${z.toFixed(1)}`).join('L')}`;
}
