import { aircraftProfileFor } from '../../app/src/aircraft/types/profiles';
import { type PlanPoint, type PolygonSet, type Polyline, pointInPolygon, signedArea } from '../../app/src/core/plan';
import type { SceneFeature, StandLine } from '../../app/src/scene/contracts/scene-data';
import { bufferLines, intersectPolygons, offsetPolygons, subtractPolygons, unionPolygons } from '../lib/offset';
import { simplifyRing } from '../lib/plan';
import type { ParkedGate } from './gate-check';
import { pointAtStand } from './gate-geometry';

type Line = { points: Polyline; width: number };

export type CrewGround = {
  /** Areas that are already paved. */
  aprons: PolygonSet;
  taxiways: readonly Line[];
  leadIns: readonly StandLine[];
  parked: readonly ParkedGate[];
  features: readonly SceneFeature[];
  /** Further areas to pave. */
  yards?: PolygonSet;
};

const BUILDINGS = new Set(['terminal', 'concourse', 'hangar', 'facility', 'building']);
const TERMINALS = new Set(['terminal', 'concourse']);
const NOSE = 0.16; // distance of the nose ahead of the nose wheel, as a share of the aircraft's length
/** Space for the marshaller ahead of the nose, and for a fuel truck beside the wing tip. */
const AROUND_M = { ahead: 12, beside: 6 };
/**
 * `reachM` is how far a pushback extends along the taxiway, including the nose and the tug. `leadInM` is the width of
 * the pavement along lead-in lines.
 */
const LANE = { reachM: 90, leadInM: 23 };
export const SHOULDER_M = 4;
/** Strips of grass up to twice this width are paved if they are between pavements and a terminal. */
const CLOSING_M = 16;
const FROM_STANDS_M = 45;
const FROM_RUNWAY_M = 30;
const OVERLAP_M = 0.3;
const MIN_AREA_M2 = 0.5;
const TOLERANCE_M = 0.2;

/**
 * Returns the areas where ground crews work, but the map has no apron: up to the terminals' fronts, and along the
 * taxiways behind the stands, where a pushback ends. Vehicles and crews stay on aprons, and taxiways do not count as
 * such.
 */
export function paveForCrews({ aprons, taxiways, leadIns, parked, features, yards = [] }: CrewGround): PolygonSet {
  const outlines = (kinds: ReadonlySet<string>): PolygonSet =>
    features.flatMap(({ kind, points, status }) =>
      kinds.has(kind) && points && status !== 'planned' ? [[points]] : [],
    );
  const inUse = parked.filter(({ gate }) => gate.status !== 'planned');
  const outlineStandAreas = (marginM: number) =>
    unionPolygons(
      inUse.map((gate) => [outlineStandArea(gate, marginM)]),
      yards,
    );
  const lines = leadIns.filter(({ status }) => status !== 'planned');
  const leadInPaving = simplifyRings(bufferLines(lines.map(({ points }) => ({ points, width: LANE.leadInM }))));
  const pushbackAreas = unionPolygons(lines.map(({ points }) => [squareAround(points.at(-1)!, LANE.reachM)]));
  const taxiwaysWithShoulders = bufferLines(
    taxiways.map(({ points, width }) => ({ points, width: width + 2 * SHOULDER_M })),
  );
  const lanes = intersectPolygons(taxiwaysWithShoulders, pushbackAreas);
  const region = unionPolygons(outlineStandAreas(FROM_STANDS_M), pushbackAreas);
  const workArea = intersectPolygons(
    unionPolygons(aprons, outlineStandAreas(0), leadInPaving, lanes, outlines(TERMINALS)),
    region,
  );
  const withoutNarrowGaps = offsetPolygons(
    simplifyRings(offsetPolygons(simplifyRings(workArea), CLOSING_M)),
    OVERLAP_M - CLOSING_M,
  );
  const runways = features.flatMap(({ kind, points, width }) =>
    kind === 'runway' ? [{ points: points!, width: width! + 2 * FROM_RUNWAY_M }] : [],
  );
  const freeAreas = subtractPolygons(withoutNarrowGaps, outlines(BUILDINGS), bufferLines(runways));
  // Areas without a stand are behind the terminals and not part of the apron.
  const airside = freeAreas.filter(([outline]) => inUse.some(({ stop }) => pointInPolygon(outline, ...stop)));
  const added = subtractPolygons(airside, aprons).filter(([outline]) => Math.abs(signedArea(outline)) > MIN_AREA_M2);
  return simplifyRings(offsetPolygons(added, OVERLAP_M));
}

/** Simplifies rings, because each offset adds several points at every corner. */
const simplifyRings = (surface: PolygonSet): PolygonSet =>
  surface.map((rings) => rings.map((ring) => simplifyRing(ring, TOLERANCE_M) ?? ring));

const squareAround = ([x, z]: PlanPoint, half: number): Polyline => [
  [x - half, z - half],
  [x + half, z - half],
  [x + half, z + half],
  [x - half, z + half],
];

function outlineStandArea({ stop, heading, largest }: ParkedGate, marginM: number): Polyline {
  const { length, span } = aircraftProfileFor(largest);
  const [ahead, behind] = [NOSE * length + AROUND_M.ahead + marginM, -length - marginM];
  const beside = span / 2 + AROUND_M.beside + marginM;
  const corner = (along: number, right: number) => pointAtStand({ stop, heading }, along, right);
  return [corner(ahead, -beside), corner(ahead, beside), corner(behind, beside), corner(behind, -beside)];
}
