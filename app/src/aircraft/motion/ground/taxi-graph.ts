import type { PlanPoint, Polyline } from '../../../core/plan';
import type { AirportSceneData } from '../../../scene/contracts/scene-data';
import { type Runway, runwaysOf } from '../runway/runways';

export type TaxiNode = {
  point: PlanPoint;
  /** The runway on which the node lies, including the runway's safety strip. */
  runway: Runway | null;
  /** Whether a taxiway leads here, and not only the lead-in line of a stand. */
  onTaxiway: boolean;
  edges: TaxiEdge[];
};

/** A segment, as seen from one of its ends. */
export type TaxiEdge = { segment: TaxiSegment; to: TaxiNode; ux: number; uz: number };

export type TaxiSegment = {
  index: number;
  a: TaxiNode;
  b: TaxiNode;
  length: number;
  width: number;
  crossesRunway: boolean;
};

export type TaxiGraph = { nodes: readonly TaxiNode[]; segments: readonly TaxiSegment[] };

const USUAL_WIDTH_M = 23;
const MIN_LENGTH_M = 0.01;
// An aircraft this close to the edge of a runway counts as being on it.
const RUNWAY_STRIP_M = 12;
// The keys of nodes are x * KEY_FACTOR + z in centimetres. They are unique, because no airport is this large.
const KEY_FACTOR = 2 ** 24;
const QUARTERS = [0, 0.25, 0.5, 0.75, 1];

/** Returns the runway on which a point lies. Allocates nothing, because it is called for every step of every route. */
export type RunwayLookup = (x: number, z: number) => Runway | null;

type Strip = { runway: Runway; x: number; z: number; ux: number; uz: number; length: number; reach: number };

export function createRunwayLookup(data: Pick<AirportSceneData, 'features'>): RunwayLookup {
  const strips = stripsOf(data);
  return (x, z) => {
    for (const strip of strips) {
      const dx = x - strip.x;
      const dz = z - strip.z;
      const along = Math.min(strip.length, Math.max(0, dx * strip.ux + dz * strip.uz));
      const besideX = dx - along * strip.ux;
      const besideZ = dz - along * strip.uz;
      if (besideX * besideX + besideZ * besideZ < strip.reach * strip.reach) return strip.runway;
    }
    return null;
  };
}

const stripsOf = (data: Pick<AirportSceneData, 'features'>): Strip[] =>
  runwaysOf(data).map((runway) => {
    const [[x, z], [toX, toZ]] = runway.points;
    const length = Math.hypot(toX - x, toZ - z);
    const reach = (runway.width ?? 0) / 2 + RUNWAY_STRIP_M;
    return { runway, x, z, ux: (toX - x) / length, uz: (toZ - z) / length, length, reach };
  });

/**
 * Joins the centre lines of taxiways and stands into a network. Lines are connected where their points agree to the
 * centimetre.
 */
export function buildTaxiGraph(
  data: Pick<AirportSceneData, 'meta' | 'capabilities' | 'features' | 'taxiways' | 'stands'>,
) {
  const runwayAt = createRunwayLookup(data);
  const nodes: TaxiNode[] = [];
  const segments: TaxiSegment[] = [];
  const known = new Map<number, TaxiNode>();

  const nodeAt = (point: PlanPoint): TaxiNode => {
    const key = Math.round(point[0] * 100) * KEY_FACTOR + Math.round(point[1] * 100);
    let node = known.get(key);
    if (!node) {
      node = { point, runway: runwayAt(point[0], point[1]), onTaxiway: false, edges: [] };
      nodes.push(node);
      known.set(key, node);
    }
    return node;
  };
  const addLine = (points: Polyline, width: number, isTaxiway: boolean) => {
    for (let index = 1; index < points.length; index++) {
      const [a, b] = [nodeAt(points[index - 1]), nodeAt(points[index])];
      const [dx, dz] = [b.point[0] - a.point[0], b.point[1] - a.point[1]];
      const length = Math.hypot(dx, dz);
      if (length < MIN_LENGTH_M) continue;
      const crossesRunway = QUARTERS.some((part) => runwayAt(a.point[0] + dx * part, a.point[1] + dz * part) !== null);
      const segment: TaxiSegment = { index: segments.length, a, b, length, width, crossesRunway };
      segments.push(segment);
      a.edges.push({ segment, to: b, ux: dx / length, uz: dz / length });
      b.edges.push({ segment, to: a, ux: -dx / length, uz: -dz / length });
      a.onTaxiway ||= isTaxiway;
      b.onTaxiway ||= isTaxiway;
    }
  };
  for (const { points, width } of usableTaxiwaysOf(data)) addLine(points, width ?? USUAL_WIDTH_M, true);
  for (const { points } of data.stands) addLine(points, USUAL_WIDTH_M, false);
  return { nodes, segments } satisfies TaxiGraph;
}

// Errors in the map of Kaohsiung: some taxiways have a bend that is unconfirmed, and one has a bend where there is no
// pavement.
const UNCONFIRMED = 'unconfirmed-alternate-bend-not-current-paving';
const UNPAVED_BEND = { taxiwayId: 'TWY-OSM-102244714', endIndex: 10 };

function usableTaxiwaysOf({ meta, capabilities, taxiways }: Parameters<typeof buildTaxiGraph>[0]) {
  const isKaohsiungGround = meta.icao === 'RCKH' && capabilities.ready.includes('ground');
  if (!isKaohsiungGround) return taxiways;
  return taxiways.flatMap((taxiway) => {
    if (taxiway.current_status === UNCONFIRMED) return [];
    if (taxiway.id !== UNPAVED_BEND.taxiwayId) return [taxiway];
    const { points } = taxiway;
    const beforeBend = { ...taxiway, points: points.slice(0, UNPAVED_BEND.endIndex) };
    const afterBend = { ...taxiway, points: points.slice(UNPAVED_BEND.endIndex) };
    return [beforeBend, afterBend];
  });
}
