/*
 * Draws the packaged data of one airport as a map seen from above. The command line gives the
 * airport, the output path and optionally the view; the data then becomes a list of SVG shapes,
 * which sharp turns into a picture. The drawing helpers append to one shared list, and SVG paints
 * in list order, so the order of the calls decides what covers what.
 */
import { mkdirSync, readFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import sharp from 'sharp';
import { taipeiEastRiverReach, taipeiRiverBridges } from '../app/src/airports/songshan/city/tables';
import type { SongshanData } from '../app/src/airports/songshan/scene-data';
import type { AirportCode } from '../app/src/core/capabilities';
import { boundsOf, type Polyline } from '../app/src/core/plan';
import type { AirportSceneData } from '../app/src/scene/contracts/scene-data';
import { REPOSITORY } from './lib/sources';
import { taipeiLandmarkSites } from './taipei/landmark-sites';

// npx tsx data/plan-picture.ts RCTP out.png [minX maxX minZ maxZ] [pixels per metre]: draws an airport's data from
// above.
type View = { bounds: readonly [number, number, number, number]; scale: number };

/**
 * A kind that is missing here is still drawn, in the fallback colour given where the features are
 * painted.
 */
const KIND_COLOURS: Record<string, string> = {
  terminal: '#e58a7b',
  concourse: '#edab8c',
  connector: '#f0c49a',
  tower: '#b0413e',
  hangar: '#b9a7cf',
};

const LABELLED_SCALE = 0.2; // minimum pixels per metre for names
/**
 * Features of these kinds are drawn but get no name, even if they have one.
 */
const UNNAMED = new Set(['building', 'plaza', 'landmark', 'metro_exit', 'road']);

/**
 * `buried` is tested first, so a buried road with elevations still gets the tunnel colour.
 */
function roadColourOf({ buried, elevations, bridge }: SongshanData['roads'][number]): string {
  if (buried) return '#d9a9d9';
  return elevations || bridge ? '#e7a24a' : '#fff';
}

async function drawPlan(data: SongshanData, { bounds, scale }: View): Promise<Buffer> {
  // Taxiways with any `current_status` are left out of the surfaces, the centre lines and the
  // labels alike.
  const taxiways = data.taxiways.filter(({ current_status }) => !current_status);
  const [minX, maxX, minZ, maxZ] = bounds;
  const shapes: string[] = [];
  // With minX = -100 and a scale of 0.5, x = 20 lands at pixel 60.0. Larger z lies further down
  // the picture.
  const toPixels = ([x, z]: readonly number[]) =>
    `${((x - minX) * scale).toFixed(1)},${((z - minZ) * scale).toFixed(1)}`;
  const polygon = (points: Polyline, fill: string, stroke = 'none') =>
    shapes.push(`<polygon points="${points.map(toPixels).join(' ')}" fill="${fill}" stroke="${stroke}"/>`);
  // Thin lines are kept at 0.7 pixels or more: at 0.2 pixels per metre, a line of 0.8 m would be
  // only 0.16 pixels wide.
  const line = (points: Polyline, colour: string, widthM: number, dash = '') =>
    shapes.push(
      `<polyline points="${points.map(toPixels).join(' ')}" fill="none" stroke="${colour}" stroke-linejoin="round" stroke-width="${Math.max(widthM * scale, 0.7).toFixed(2)}" stroke-dasharray="${dash}"/>`,
    );
  // Draws nothing at a scale of exactly 0.2 or below. The shift by a third of the font size moves
  // the baseline down, so the text is roughly centred on its point.
  const label = ([x, z]: readonly number[], text: string, colour: string, size = 12) => {
    if (scale <= LABELLED_SCALE) return;
    shapes.push(
      `<text x="${(x - minX) * scale}" y="${(z - minZ) * scale + size / 3}" font-size="${size}" font-family="Noto Sans CJK TC, sans-serif" text-anchor="middle" fill="${colour}" stroke="#fff" stroke-width="2.5" paint-order="stroke">${escapeMarkup(text)}</text>`,
    );
  };

  const isTaipei = data.meta.icao === 'RCSS';
  if (isTaipei) {
    for (const { points } of data.city_parks ?? []) polygon(points, '#cfe0b8');
    for (const [banks] of [...(data.waterSurface ?? []), ...taipeiEastRiverReach]) polygon(banks, '#a9cddd');
    for (const { points } of data.context) polygon(points, '#c8c4bb');
  }
  polygon(data.meta.airport_boundary.points, '#dfe8cf', '#9bb27c');
  for (const { type, points } of data.landcover) polygon(points, type === 'water' ? '#a9cddd' : '#cfe0b8');
  for (const { points } of data.aprons) polygon(points, '#cdd1d6');
  for (const { points } of data.parking) polygon(points, '#bfc6d8', '#8b93a8');
  for (const road of data.roads) line(road.points, roadColourOf(road), road.width ?? 6);
  for (const { points, width } of taxiways) line(points, '#9aa3ad', width);
  for (const { points, width } of data.features.filter(({ kind }) => kind === 'runway'))
    line(points!, '#4c535c', width!);
  // A second pass over the taxiways, so that no taxiway or runway surface covers a centre line.
  for (const { points } of taxiways) line(points, '#f2c230', 0.8);
  for (const { points } of data.stands) line(points, '#d08a00', 0.6);
  for (const { points, kind, status } of data.features) {
    // Runways are already painted as wide lines, and car parks come from `data.parking`.
    if (points && !['runway', 'parking'].includes(kind))
      polygon(points, KIND_COLOURS[kind] ?? '#c9b9a6', status === 'planned' ? '#c00' : '#7b6a58');
  }
  for (const { points } of data.bridges) line(points, '#345', 3);
  if (isTaipei) {
    for (const { points, width } of taipeiRiverBridges) line(points, '#b0413e', width + 10);
    const skyline = (data.city_landmarks ?? []).map(({ points = [] }) => points);
    for (const ring of [...taipeiLandmarkSites().flatMap(({ rings }) => rings), ...skyline]) polygon(ring, '#7a3fa0');
  }
  // A taxiway can come in several pieces with the same `ref`. The first piece gets the label, at
  // its middle point: index 2 of 5 points.
  const named = new Set<string>();
  for (const { ref, points } of taxiways) {
    if (!ref || named.has(ref)) continue;
    named.add(ref);
    label(points[Math.floor(points.length / 2)], ref, '#1749a5', 13);
  }
  for (const feature of data.features) {
    if (feature.kind === 'gate') label(feature.stand ?? feature.center, feature.ref ?? '', '#8a1200', 12);
    else if (feature.kind === 'stand') label(feature.center, feature.ref ?? '', '#77581a', 9);
    else if (feature.name && !UNNAMED.has(feature.kind)) label(feature.center, feature.name, '#222', 13);
  }
  const width = Math.round((maxX - minX) * scale);
  const height = Math.round((maxZ - minZ) * scale);
  const svg = `<svg xmlns="http://www.w3.org/2000/svg" width="${width}" height="${height}"><rect width="100%" height="100%" fill="#eef0e6"/>${shapes.join('')}</svg>`;
  return sharp(Buffer.from(svg)).png({ palette: true }).toBuffer();
}

function escapeMarkup(text: string): string {
  // Replaces in a single pass, so the `&` of an inserted entity is not escaped again: `A<B&C`
  // becomes `A&lt;B&amp;C`.
  return text.replace(/[&<>]/g, (character) => ({ '&': '&amp;', '<': '&lt;', '>': '&gt;' })[character]!);
}

async function main([icao, out, ...numbers]: string[]): Promise<void> {
  const path = join(REPOSITORY, 'build/packages', icao as AirportCode, 'airport.json');
  const data = JSON.parse(readFileSync(path, 'utf8')) as AirportSceneData;
  const [minX, maxX, minZ, maxZ, scale] = numbers.map(Number);
  // With fewer than four numbers, the view falls back to the airport's boundary. A scale can
  // therefore only follow a full set of bounds. Without one, the picture is 1600 pixels wide: 4000
  // m give 0.4 pixels per metre.
  const bounds =
    maxZ === undefined ? boundsOf(data.meta.airport_boundary.points, 60) : ([minX, maxX, minZ, maxZ] as const);
  mkdirSync(dirname(out), { recursive: true });
  await sharp(await drawPlan(data, { bounds, scale: scale ?? 1600 / (bounds[1] - bounds[0]) })).toFile(out);
}

await main(process.argv.slice(2));
