import { aircraftProfileFor } from '../../app/src/aircraft/types/profiles';
import {
  boundsOf,
  boundsRing,
  type PolygonSet,
  type Polyline,
  pointInPolygon,
  signedArea,
} from '../../app/src/core/plan';
import type { SceneFeature, StandLine } from '../../app/src/scene/contracts/scene-data';
import { bufferLines, intersectPolygons, offsetPolygons, subtractPolygons, unionPolygons } from '../lib/offset';
import { simplifyRing } from '../lib/plan';
import type { OccupiedStand } from './gate-check';
import { LEAD_IN_WIDTH_M, pointAtStand } from './gate-geometry';

type Line = { points: Polyline; width: number };

export type CrewGround = {
  /** Areas that are already paved. */
  aprons: PolygonSet;
  taxiways: readonly Line[];
  leadIns: readonly StandLine[];
  occupiedStands: readonly OccupiedStand[];
  features: readonly SceneFeature[];
  /** Areas in which the buses to the remote stands drive and turn. */
  busPavement?: PolygonSet;
};

const BUILDINGS = new Set(['terminal', 'concourse', 'hangar', 'facility', 'building']);
const TERMINALS = new Set(['terminal', 'concourse']);
const NOSE_SHARE = 0.16; // distance of the nose ahead of the nose wheel, as a share of the aircraft's length
/** Space for the marshaller ahead of the nose, and for a fuel truck beside the wing tip. */
const CREW_SPACE_M = { ahead: 12, beside: 6 };
const PUSHBACK_REACH_M = 90; // how far a pushback extends along the taxiway, including the nose and the tug
export const SHOULDER_M = 4;
/** Strips of grass up to twice this width are paved if they are between pavements and a terminal. */
const CLOSING_M = 16;
const FROM_STANDS_M = 45;
const FROM_RUNWAY_M = 30;
const OVERLAP_M = 0.3;
const MIN_AREA_M2 = 0.5;
const TOLERANCE_M = 0.2;

/**
 * Returns additional aprons for the ground crews, which may only move on aprons, not on taxiways. The map lacks them
 * between the stands and the terminals' fronts, and along the taxiways behind the stands, where a pushback ends.
 */
export function paveForCrews({
  aprons,
  taxiways,
  leadIns,
  occupiedStands,
  features,
  busPavement = [],
}: CrewGround): PolygonSet {
  const outlinesOf = (kinds: ReadonlySet<string>): PolygonSet =>
    features.flatMap(({ kind, points, status }) =>
      kinds.has(kind) && points && status !== 'planned' ? [[points]] : [],
    );
  const standsInUse = occupiedStands.filter(({ gate }) => gate.status !== 'planned');
  const outlineStandsAndBusPavement = (marginM: number) =>
    unionPolygons(
      standsInUse.map((stand) => [outlineStandArea(stand, marginM)]),
      busPavement,
    );
  const leadInsInUse = leadIns.filter(({ status }) => status !== 'planned');
  const leadInPaving = simplifyRings(
    bufferLines(leadInsInUse.map(({ points }) => ({ points, width: LEAD_IN_WIDTH_M }))),
  );
  const pushbackAreas = unionPolygons(
    leadInsInUse.map(({ points }) => {
      const endNearTaxiway = points.at(-1)!;
      return [boundsRing(boundsOf([endNearTaxiway], PUSHBACK_REACH_M))];
    }),
  );
  const taxiwaysWithShoulders = bufferLines(
    taxiways.map(({ points, width }) => ({ points, width: width + 2 * SHOULDER_M })),
  );
  const lanes = intersectPolygons(taxiwaysWithShoulders, pushbackAreas);
  const region = unionPolygons(outlineStandsAndBusPavement(FROM_STANDS_M), pushbackAreas);
  const workArea = intersectPolygons(
    unionPolygons(aprons, outlineStandsAndBusPavement(0), leadInPaving, lanes, outlinesOf(TERMINALS)),
    region,
  );
  const withoutNarrowGaps = offsetPolygons(
    simplifyRings(offsetPolygons(simplifyRings(workArea), CLOSING_M)),
    OVERLAP_M - CLOSING_M,
  );
  const runways = features.flatMap(({ kind, points, width }) =>
    kind === 'runway' ? [{ points: points!, width: width! + 2 * FROM_RUNWAY_M }] : [],
  );
  const freeAreas = subtractPolygons(withoutNarrowGaps, outlinesOf(BUILDINGS), bufferLines(runways));
  // Areas without a stand are behind the terminals and not part of the apron.
  const airside = freeAreas.filter(([outline]) => standsInUse.some(({ stop }) => pointInPolygon(outline, ...stop)));
  const added = subtractPolygons(airside, aprons).filter(([outline]) => Math.abs(signedArea(outline)) > MIN_AREA_M2);
  return simplifyRings(offsetPolygons(added, OVERLAP_M));
}

/** Simplifies rings, because each offset adds several points at every corner. */
const simplifyRings = (surface: PolygonSet): PolygonSet =>
  surface.map((rings) => rings.map((ring) => simplifyRing(ring, TOLERANCE_M) ?? ring));

function outlineStandArea({ stop, heading, largest: largestType }: OccupiedStand, marginM: number): Polyline {
  const { length, span } = aircraftProfileFor(largestType);
  const [ahead, behind] = [NOSE_SHARE * length + CREW_SPACE_M.ahead + marginM, -length - marginM];
  const beside = span / 2 + CREW_SPACE_M.beside + marginM;
  const corner = (along: number, right: number) => pointAtStand({ stop, heading }, along, right);
  return [corner(ahead, -beside), corner(ahead, beside), corner(behind, beside), corner(behind, -beside)];
}
