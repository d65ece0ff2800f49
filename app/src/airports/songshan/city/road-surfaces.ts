import { type BufferGeometry, CircleGeometry, type Material, type MeshStandardMaterial, type Object3D } from 'three';
import { groupBy } from '../../../core/group-by';
import { type PlanPoint, type Polyline, range } from '../../../core/plan';
import { mergeAndDispose } from '../../../scene/blocks/geometry/join-geometries';
import type { SlicedBuild } from '../../../scene/blocks/geometry/sliced-build';
import { buildRibbonGeometry } from '../../../scene/blocks/geometry/surface-geometry';
import {
  addBridgeRailings,
  type BridgeRailingBatch,
  createLaneTest,
  flushBridgeRailings,
  type LaneTest,
} from '../../../scene/blocks/roads/bridge-railings';
import { roadPointKey } from '../../../scene/blocks/roads/ramps';
import { indexRoadsInSlices, type RoadLine } from '../../../scene/blocks/roads/road-index';
import { type RoadSegment, registerDrivingSurface } from '../../../scene/blocks/roads/surfaces';
import { hideBeyond } from '../../../scene/contracts/drawing';
import { addSurface, type SurfaceBatches } from '../build-tools';
import type { BasinHeight } from './basin-terrain';
import { type DrapedLine, drapeLine, thinDrapedLine } from './draping';
import { isElevated, type RoadCap, type RoadPath, stitchRoadsInSlices } from './road-network';

type Course = { points: Polyline };

export type TaipeiRoadOptions = {
  group: Object3D;
  roads: readonly RoadSegment[];
  height: BasinHeight;
  /** Stretches of road that have railings already. */
  railedDecks: readonly RoadLine<Course>[];
  asphalt: MeshStandardMaterial;
  paint: Material;
  batches: SurfaceBatches;
};

const CENTRE_LINE = { widthM: 0.35, liftM: 0.04, seenM: 2500 };
const RAILED_ASIDE_M = 1.5; // a bridge's railing also serves a road whose edge lies within half of this
const TILE_M = 1200; // of railings and of centre lines, which are seen from near only
const RAILING_STRETCH = 64; // cross-sections: about 500 m
const CAP = { segments: 32, liftM: 0.06 };
const CAPS_PER_STEP = 128;

/** Lays the city's streets into the batches; returns their asphalt, which glows faintly under street lamps. */
export function* buildTaipeiRoadSurfacesInSlices(options: TaipeiRoadOptions): SlicedBuild<MeshStandardMaterial> {
  const { group, roads, height, railedDecks, paint, batches } = options;
  const asphalt = options.asphalt.clone();
  asphalt.name = 'City road ambient bounce';
  asphalt.emissive.setHex(0x34404a);
  asphalt.emissiveIntensity = 0;

  const { paths, caps } = yield* stitchRoadsInSlices(roads);
  const capPoints = new Set(caps.map(({ point }) => roadPointKey(point)));
  /** By point: the widest street on the ground that passes through it, and so covers the caps of those that end there. */
  const passing = new Map<number, number>();
  const flyovers: { path: RoadPath; draped: DrapedLine }[] = [];
  /** Where no railing stands: on what else lies as high as a flyover, and where one stands already. */
  const raised: RoadLine<Course>[] = railedDecks.map((deck) => ({ ...deck, width: deck.width + RAILED_ASIDE_M }));
  yield;
  const isMeeting = yield* findMeetingPointsInSlices(paths);
  const lines: { tile: string; line: BufferGeometry }[] = [];

  for (const path of paths) {
    const { width } = path;
    const draped = drapeLine(path.points, width, path.baseElevations ?? path.y, height);
    const { points, elevations } = thinDrapedLine(draped, height);
    const surface = buildRibbonGeometry(points, width, elevations);
    registerDrivingSurface(group, surface, { ...path, ...middleLine(draped, points, isMeeting) });
    batches.add(group, asphalt, surface);
    const lineHeights = elevations.map((y) => y + CENTRE_LINE.liftM);
    lines.push({ tile: tileOf(points), line: buildRibbonGeometry(points, CENTRE_LINE.widthM, lineHeights) });

    if (path.baseElevations || isElevated(path)) raised.push({ road: path, points, heights: elevations, width });
    if (isElevated(path)) flyovers.push({ path, draped });
    else {
      for (const key of path.points.slice(1, -1).map(roadPointKey)) {
        if (capPoints.has(key)) passing.set(key, Math.max(width, passing.get(key) ?? 0));
      }
    }
    yield;
  }
  for (const near of groupBy(lines, ({ tile }) => tile).values()) {
    const geometry = mergeAndDispose(near.map(({ line }) => line));
    hideBeyond(CENTRE_LINE.seenM, addSurface(group, geometry, paint, 'City road centre lines'));
    yield;
  }
  const railings = new Map<string, BridgeRailingBatch>();
  const isLane = createLaneTest(yield* indexRoadsInSlices(raised));
  for (const { path, draped } of flyovers) {
    addRailings(railings, draped, path, height, isLane);
    yield;
  }
  for (const [tile, batch] of railings) {
    flushBridgeRailings(group, batch, tile);
    yield;
  }
  for (const [index, cap] of caps.entries()) {
    const isCovered = !isElevated(cap) && (passing.get(roadPointKey(cap.point)) ?? 0) >= cap.width;
    if (!isCovered) {
      const disc = capDisc(cap, height);
      registerDrivingSurface(group, disc); // a coach's corners sweep over it in a turn
      batches.add(group, asphalt, disc);
    }
    if (index % CAPS_PER_STEP === 0) yield;
  }
  return asphalt;
}

/** Streets also meet where the drawn ribbon runs straight on and has no corner. */
function middleLine({ points, elevations }: DrapedLine, drawn: Polyline, isMeeting: (point: PlanPoint) => boolean) {
  const corners = new Set(drawn);
  const isNeeded = points.map((point) => corners.has(point) || isMeeting(point));
  return {
    profilePoints: points.filter((_, i) => isNeeded[i]),
    profileElevations: elevations.filter((_, i) => isNeeded[i]),
  };
}

function* findMeetingPointsInSlices(paths: readonly RoadPath[]): SlicedBuild<(point: PlanPoint) => boolean> {
  const seen = new Set<number>();
  const meetings = new Set<number>();
  for (const { points } of paths) {
    yield;
    const keys = new Set(points.map(roadPointKey));
    for (const key of keys) (seen.has(key) ? meetings : seen).add(key);
  }
  return (point) => meetings.has(roadPointKey(point));
}

const tileOf = (line: Polyline): string => line[line.length >> 1].map((metres) => Math.floor(metres / TILE_M)).join();

/** In stretches, each to the tile of its middle: one long viaduct would keep a tile's railings in sight from everywhere. */
function addRailings(
  tiles: Map<string, BridgeRailingBatch>,
  line: DrapedLine,
  path: RoadPath,
  height: BasinHeight,
  isLane: LaneTest,
): void {
  for (const first of range(0, line.points.length - 1, RAILING_STRETCH)) {
    const end = first + RAILING_STRETCH + 1;
    const stretch = { points: line.points.slice(first, end), elevations: line.elevations.slice(first, end) };
    const tile = tileOf(stretch.points);
    if (!tiles.has(tile)) tiles.set(tile, {});
    const { points, elevations } = thinDrapedLine(stretch, height);
    addBridgeRailings(tiles.get(tile)!, points, elevations, path, true, isLane);
  }
}

function capDisc({ point: [x, z], width, y }: RoadCap, height: BasinHeight): BufferGeometry {
  const disc = new CircleGeometry(width / 2, CAP.segments).deleteAttribute('uv').rotateX(-Math.PI / 2);
  const { position } = disc.attributes;
  let ground = -Infinity;
  for (let i = 0; i < position.count; i++)
    ground = Math.max(ground, height(x + position.getX(i), z + position.getZ(i)));
  return disc.translate(x, ground + y + CAP.liftM, z);
}
