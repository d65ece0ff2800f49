import { distanceToSegment, type PlanPoint } from '../../../core/plan';
import { backProjectOntoLine } from '../ground/path-fillets';
import type { TaxiEdge, TaxiGraph, TaxiNode } from '../ground/taxi-graph';
import type { Runway } from './runways';

/** An edge that leads off a runway, and where on its centre line the way there begins. */
export type TurnOff = {
  node: TaxiNode;
  edge: TaxiEdge;
  exit: PlanPoint;
  /** The bend of those who land the other way: to take it, an aircraft passes the turn-off and swings back. */
  leadsBack: boolean;
};

const LEADS_BACK = -0.2; // cosine

/**
 * `d` is the direction of travel; `besideRunwayM` says how far from the paving an edge may begin, and `backwards` how
 * far it may lead back (the cosine of the turn).
 */
export function turnOffsOf(
  { nodes }: TaxiGraph,
  { points: [from, to], width = 0 }: Runway,
  d: PlanPoint,
  { besideRunwayM, backwards }: { besideRunwayM: number; backwards: number },
): TurnOff[] {
  return nodes.flatMap((node) => {
    if (distanceToSegment(from, to, node.point[0], node.point[1]) > width / 2 + besideRunwayM) return [];
    return node.edges.flatMap((edge) => {
      const onward = edge.ux * d[0] + edge.uz * d[1];
      if (edge.to.runway || onward <= backwards) return [];
      const exit = backProjectOntoLine(from, d, node.point, edge.to.point);
      return exit ? [{ node, edge, exit, leadsBack: onward < LEADS_BACK }] : [];
    });
  });
}
