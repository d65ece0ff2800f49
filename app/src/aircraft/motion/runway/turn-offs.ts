import { distanceToSegment, type PlanPoint } from '../../../core/plan';
import { backProjectOntoLine } from '../ground/path-fillets';
import type { TaxiEdge, TaxiGraph, TaxiNode } from '../ground/taxi-graph';
import type { Runway } from './runways';

/** A taxiway edge that leads off a runway. `exit` is where the aircraft leaves the centre line. */
export type TurnOff = {
  node: TaxiNode;
  edge: TaxiEdge;
  exit: PlanPoint;
  /**
   * Whether the turn-off is made for landings in the other direction. An aircraft would have to turn sharply to take
   * it.
   */
  isForOppositeLanding: boolean;
};

/** Cosine of the angle to the direction of travel. Below it, a turn-off is made for landings in the other direction. */
const MIN_FORWARD_ALIGNMENT = -0.2;

/**
 * Returns the turn-offs of a runway. `direction` is the direction of travel, `maxFromEdgeM` the maximum distance from
 * the runway's edge to the start of a turn-off, and `minAlignment` the cosine of the sharpest turn.
 */
export function findTurnOffs(
  { nodes }: TaxiGraph,
  { points: [from, to], width = 0 }: Runway,
  direction: PlanPoint,
  { maxFromEdgeM, minAlignment }: { maxFromEdgeM: number; minAlignment: number },
): TurnOff[] {
  return nodes.flatMap((node) => {
    if (distanceToSegment(from, to, node.point[0], node.point[1]) > width / 2 + maxFromEdgeM) return [];
    return node.edges.flatMap((edge) => {
      const alignment = edge.ux * direction[0] + edge.uz * direction[1];
      if (edge.to.runway || alignment <= minAlignment) return [];
      const exit = backProjectOntoLine(from, direction, node.point, edge.to.point);
      return exit ? [{ node, edge, exit, isForOppositeLanding: alignment < MIN_FORWARD_ALIGNMENT }] : [];
    });
  });
}
