/*
 * Builds an SVG in the scene's own metres from the built files and the tables in the page's code,
 * and lets sharp turn it into a PNG. North is at the top, because z grows southwards just as y
 * grows downwards in an SVG. Everything runs at the top level, from reading the files to writing
 * the image.
 */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import sharp from 'sharp';
import { kaohsiungCityFeatures } from '../../app/src/airports/kaohsiung/city/features-table';
import { kaohsiungLandmarkData } from '../../app/src/airports/kaohsiung/city/landmarks-table';
import { stationLightWells } from '../../app/src/airports/kaohsiung/city/light-wells-table';
import type { KaohsiungCityData } from '../../app/src/airports/kaohsiung/city/records';
import type { KaohsiungSceneData } from '../../app/src/airports/kaohsiung/scene-data';
import { kaohsiungSurroundingsData } from '../../app/src/airports/kaohsiung/surroundings/surroundings-table';
import type { Polyline } from '../../app/src/core/plan';
import { getPavementWidth } from '../../app/src/scene/blocks/buildings/context-landmarks';
import { REPOSITORY } from '../lib/sources';
import { isRoadOrRunway } from './features';

// npx tsx data/kaohsiung-city/draw-plan.ts out.png [minX maxX minZ maxZ]: draws the city's data from above. Run `npm
// run data` first.
const LONGER_SIDE_PX = 1800;
const TALL_M = 40;

const read = (path: string) => JSON.parse(readFileSync(join(REPOSITORY, 'build', path), 'utf8'));
const city: KaohsiungCityData = read('static/data/kaohsiung-city.json');
const airport: KaohsiungSceneData = read('packages/RCKH/airport.json');
const [file, ...view] = process.argv.slice(2);
/**
 * The view needs all four numbers, in the same order as the city's bounds, which are the default.
 */
const [minX, maxX, minZ, maxZ] = view.length ? view.map(Number) : city.meta.bounds;
/**
 * Pixels per metre. The whole city measures 19,200 m by 32,160 m, which gives about 0.056 and an
 * image of 1075 by 1800 pixels.
 */
const scale = LONGER_SIDE_PX / Math.max(maxX - minX, maxZ - minZ);

/**
 * With the even-odd rule, rings inside the first one become holes, whichever way they run. Joining
 * turns points into text such as `M0,0 8,0 8,5Z`.
 */
const area = (colour: string, ...rings: Polyline[]) =>
  `<path fill="${colour}" fill-rule="evenodd" d="${rings.map((ring) => `M${ring.join(' ')}Z`).join('')}"/>`;
/**
 * Widths are in metres, like the points. A line without a width is invisible.
 */
const line = (colour: string, points: Polyline, width = 0) =>
  `<path fill="none" stroke="${colour}" stroke-width="${width}" d="M${points.join(' ')}"/>`;

/**
 * Later shapes cover earlier ones, so the order runs from the land up to the landmarks, with the
 * light wells on top of the station.
 */
const shapes = [
  ...city.landSurface.map((rings) => area('#e4e8d8', ...rings)),
  ...city.greenSurface.map((rings) => area('#a9c497', ...rings)),
  ...[...city.waterSurface, ...(airport.waterSurface ?? [])].map((rings) => area('#8fb8cc', ...rings)),
  ...airport.aprons.map(({ points }) => area('#c8c8c8', points)),
  ...[...airport.taxiways, ...airport.roads].map(({ points, width }) => line('#777', points, width)),
  ...airport.features.map(({ points = [], width }) => (width ? line('#333', points, width) : area('#b0413e', points))),
  ...city.roads.map(({ points, width, bridge }) => line(bridge ? '#c2571a' : '#555', points, width)),
  ...[...kaohsiungSurroundingsData.buildings, ...city.buildings].map(({ points, height = 0 }) =>
    area(height > TALL_M ? '#4a3f6b' : '#a3968c', points),
  ),
  ...kaohsiungCityFeatures.map((feature) =>
    isRoadOrRunway(feature) ? line('#333', feature.points, getPavementWidth(feature)) : area('#d9a520', feature.points),
  ),
  ...kaohsiungLandmarkData.features.flatMap((site) =>
    [site, ...site.parts].map(({ points }) => area('#d0207a', points)),
  ),
  ...stationLightWells.map((ring) => area('#fff', ring)),
];
const size = `width="${Math.round((maxX - minX) * scale)}" height="${Math.round((maxZ - minZ) * scale)}"`;
const svg = `<svg xmlns="http://www.w3.org/2000/svg" ${size} viewBox="${minX} ${minZ} ${maxX - minX} ${maxZ - minZ}">${shapes.join('')}</svg>`;
// `unlimited` lifts sharp's limits on input size, which an SVG of a whole city can exceed. The few
// flat colours suit a PNG with a palette.
await sharp(Buffer.from(svg), { unlimited: true }).png({ palette: true }).toFile(file);
