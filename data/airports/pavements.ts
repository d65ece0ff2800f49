import { aircraftProfileFor } from '../../app/src/aircraft/types/profiles';
import { boundsRing, meanPoint, type PolygonSet, type Polyline, signedArea } from '../../app/src/core/plan';
import type { SceneFeature, StandLine } from '../../app/src/scene/contracts/scene-data';
import {
  bufferLines,
  closeGaps,
  intersectPolygons,
  offsetPolygons,
  subtractPolygons,
  unionPolygons,
} from '../lib/offset';
import type { OccupiedStand } from './gate-check';
import { LEAD_IN_WIDTH_M, pointAtStand } from './gate-geometry';

type Line = { points: Polyline; width: number };

export type PavedGround = {
  aprons: PolygonSet;
  /** Outlines of the hangars. Their floors count as paved, so narrow gaps between hangars and aprons are filled. */
  hangars?: PolygonSet;
  /** Taxiways and runways. */
  lines: readonly Line[];
  leadIns: readonly StandLine[];
  occupiedStands: readonly OccupiedStand[];
};

export type Gaps = { aprons: PolygonSet; taxiways: PolygonSet };

/**
 * Status of aprons that fill gaps in the map. Some gaps are only filled because an aircraft parks there, so the check
 * that aircraft stand on pavement must ignore these aprons.
 */
export const FILLED_GAP = 'filled-gap';

// airports have no narrower strips of grass between pavements, because mowers cannot turn on them
const MIN_TURF_WIDTH_M = 12;
const MIN_TURF_M2 = { amongTaxiways: 250, besideApron: 3000 };
const SLIVER_HALF_WIDTH_M = 0.25; // narrower gaps are rounding errors
const MIN_GAP_M2 = 8;
const OVERLAP_M = 0.3; // so that no grass is visible between a filled gap and its surroundings

/**
 * Finds areas that are green on the map, but paved in reality: the ground below lead-in lines and parked aircraft,
 * narrow gaps between pavements, and islands that are too small for grass. Gaps among taxiways are returned as
 * `taxiways`, because their surface is darker.
 */
export function findGaps({ aprons, hangars = [], lines, leadIns, occupiedStands }: PavedGround): Gaps {
  const taxiwayPaving = bufferLines(lines);
  const apron = unionPolygons(
    aprons,
    occupiedStands.map((stand) => [outlineParkedAircraft(stand)]),
  );
  const leadInPaving = bufferLines(leadIns.map(({ points }) => ({ points, width: LEAD_IN_WIDTH_M })));
  const standPaving = unionPolygons(apron, leadInPaving);
  const paved = unionPolygons(apron, leadInPaving, taxiwayPaving, hangars);
  const withoutNarrowTurf = closeGaps(paved, MIN_TURF_WIDTH_M / 2);
  const touches = (shape: PolygonSet, surface: PolygonSet) =>
    intersectPolygons(offsetPolygons(shape, OVERLAP_M * 2), surface).length > 0;

  const islandsAmongTaxiways = findTurfIslands(paved, MIN_TURF_M2.amongTaxiways).filter(
    (island) => !touches(island, apron),
  );
  // Beside the apron, narrow strips of turf are paved. Only the wider turf that is left can be an island.
  const islandsBesideApron = findTurfIslands(withoutNarrowTurf, MIN_TURF_M2.besideApron).filter((island) =>
    touches(island, apron),
  );
  const apronGaps = subtractPolygons(
    unionPolygons(withoutNarrowTurf, ...islandsBesideApron),
    aprons,
    hangars,
    taxiwayPaving,
    ...islandsAmongTaxiways,
  );
  return {
    aprons: widenWithoutSlivers(apronGaps).filter((gap) => touches([gap], standPaving)),
    taxiways: widenWithoutSlivers(unionPolygons(...islandsAmongTaxiways)),
  };
}

/** Returns the patches of grass within the pavement that are smaller than `maxM2`. */
function findTurfIslands(pavement: PolygonSet, maxM2: number): PolygonSet[] {
  const islands = pavement.flatMap(([, ...holes]) => holes.map((hole): PolygonSet => [[hole]]));
  return islands.filter((island) => outlineAreaOf(island) < maxM2);
}

/** Removes slivers, and widens the other gaps so that they overlap the pavement around them. */
function widenWithoutSlivers(gaps: PolygonSet): PolygonSet {
  const withoutSlivers = offsetPolygons(gaps, -SLIVER_HALF_WIDTH_M);
  const widened = offsetPolygons(withoutSlivers, SLIVER_HALF_WIDTH_M + OVERLAP_M);
  return widened.filter((gap) => outlineAreaOf([gap]) > MIN_GAP_M2);
}

const outlineAreaOf = ([[outline]]: PolygonSet) => Math.abs(signedArea(outline));

/** How far an aircraft extends from its nose wheel, with a margin, as shares of its length. */
const EXTENT = { ahead: 0.2, behind: 0.86 };

function outlineParkedAircraft({ stop, heading, largest: largestType }: OccupiedStand): Polyline {
  const { length, span } = aircraftProfileFor(largestType);
  const pose = { stop, heading };
  const ahead = length * EXTENT.ahead;
  const behind = -length * EXTENT.behind;
  return [
    pointAtStand(pose, ahead, -span / 2),
    pointAtStand(pose, ahead, span / 2),
    pointAtStand(pose, behind, span / 2),
    pointAtStand(pose, behind, -span / 2),
  ];
}

export const hangarsOf = (features: readonly SceneFeature[]): PolygonSet =>
  features.flatMap(({ kind, points }) => (kind === 'hangar' && points ? [[points]] : []));

/** Splits polygons with holes into ones without, for lists of plain outlines. */
export function splitAtHoles(polygons: PolygonSet): Polyline[] {
  return polygons.flatMap((polygon) => {
    const [outline, hole] = polygon;
    if (!hole) return [outline];
    const [x] = meanPoint(hole);
    const westernHalf = boundsRing([-FAR_M, x, -FAR_M, FAR_M]);
    const easternHalf = boundsRing([x, FAR_M, -FAR_M, FAR_M]);
    return [westernHalf, easternHalf].flatMap((half) => splitAtHoles(intersectPolygons([polygon], [[half]])));
  });
}

const FAR_M = 1e5; // beyond all polygons
