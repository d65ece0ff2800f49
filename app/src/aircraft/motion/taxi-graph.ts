import { distanceToSegment } from '../../airports/taoyuan/plan-functions';
import type { AirportSceneData, PlanPoint } from '../../scene/scene-data';
import { type Runway, runwaysOf } from './runways';

export type TaxiNode = {
  index: number;
  point: PlanPoint;
  /** The runway on which the node lies, with its safety strip. */
  runway: Runway | null;
  /** A taxiway leads here, not only the lead-in line of a stand. */
  onTaxiway: boolean;
  edges: TaxiEdge[];
};

/** A segment seen from one of its ends. */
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
const SHORTEST_M = 0.01;
// An aircraft this near to the edge of a runway counts as on it.
const RUNWAY_STRIP_M = 12;
const QUARTERS = [0, 0.25, 0.5, 0.75, 1];

export function runwayAt(runways: readonly Runway[], x: number, z: number): Runway | null {
  for (const runway of runways) {
    const [a, b] = runway.points;
    if (distanceToSegment(a, b, x, z) < (runway.width ?? 0) / 2 + RUNWAY_STRIP_M) return runway;
  }
  return null;
}

/** The centre lines of taxiways and stands as one network: lines join where their points agree to the centimetre. */
export function buildTaxiGraph(
  data: Pick<AirportSceneData, 'meta' | 'capabilities' | 'features' | 'taxiways' | 'stands'>,
) {
  const runways = runwaysOf(data);
  const nodes: TaxiNode[] = [];
  const segments: TaxiSegment[] = [];
  const known = new Map<string, TaxiNode>();

  const nodeAt = (point: PlanPoint): TaxiNode => {
    const key = `${Math.round(point[0] * 100)},${Math.round(point[1] * 100)}`;
    let node = known.get(key);
    if (!node) {
      const runway = runwayAt(runways, point[0], point[1]);
      node = { index: nodes.length, point, runway, onTaxiway: false, edges: [] };
      nodes.push(node);
      known.set(key, node);
    }
    return node;
  };
  const addLine = (points: readonly PlanPoint[], width: number, isTaxiway: boolean) => {
    for (let index = 1; index < points.length; index++) {
      const [a, b] = [nodeAt(points[index - 1]), nodeAt(points[index])];
      const [dx, dz] = [b.point[0] - a.point[0], b.point[1] - a.point[1]];
      const length = Math.hypot(dx, dz);
      if (length < SHORTEST_M) continue;
      const crossesRunway = QUARTERS.some((part) => runwayAt(runways, a.point[0] + dx * part, a.point[1] + dz * part));
      const segment: TaxiSegment = { index: segments.length, a, b, length, width, crossesRunway };
      segments.push(segment);
      a.edges.push({ segment, to: b, ux: dx / length, uz: dz / length });
      b.edges.push({ segment, to: a, ux: -dx / length, uz: -dz / length });
      a.onTaxiway ||= isTaxiway;
      b.onTaxiway ||= isTaxiway;
    }
  };
  for (const { points, width } of openTaxiways(data)) addLine(points, width ?? USUAL_WIDTH_M, true);
  for (const { points } of data.stands) addLine(points, USUAL_WIDTH_M, false);
  return { nodes, segments } satisfies TaxiGraph;
}

// Kaohsiung's map shows a taxiway that bends where the paving doesn't, and others that nobody has confirmed.
const UNCONFIRMED = 'unconfirmed-alternate-bend-not-current-paving';
const CUT = { id: 'TWY-OSM-102244714', afterPoints: 10 };

function openTaxiways({ meta, capabilities, taxiways }: Parameters<typeof buildTaxiGraph>[0]) {
  if (meta.icao !== 'RCKH' || !capabilities.ready.includes('ground')) return taxiways;
  return taxiways.flatMap((taxiway) => {
    if (taxiway.current_status === UNCONFIRMED) return [];
    if (taxiway.id !== CUT.id) return [taxiway];
    const { points } = taxiway;
    return [
      { ...taxiway, points: points.slice(0, CUT.afterPoints) },
      { ...taxiway, points: points.slice(CUT.afterPoints) },
    ];
  });
}
