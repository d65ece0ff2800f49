import type { CityRoad } from './city-map';

type Carriageway = { lanes: number; width: number };
type RoadClass = { twoWay: Carriageway; oneWay?: Carriageway; ramp?: Carriageway };

// Estimated width in metres and number of lanes for each class, because the map has neither. `ramp` is for slip roads.
const CLASSES: Record<string, RoadClass> = {
  motorway: { twoWay: { lanes: 3, width: 12 }, ramp: { lanes: 1, width: 6.5 } },
  trunk: { twoWay: { lanes: 4, width: 15 }, oneWay: { lanes: 2, width: 9 }, ramp: { lanes: 1, width: 6 } },
  primary: { twoWay: { lanes: 4, width: 14 }, oneWay: { lanes: 2, width: 8.5 }, ramp: { lanes: 1, width: 6 } },
  secondary: { twoWay: { lanes: 2, width: 10 }, oneWay: { lanes: 2, width: 8 }, ramp: { lanes: 1, width: 6 } },
  tertiary: { twoWay: { lanes: 2, width: 8 }, oneWay: { lanes: 2, width: 7.5 }, ramp: { lanes: 1, width: 5.5 } },
  residential: { twoWay: { lanes: 1, width: 6 } },
  unclassified: { twoWay: { lanes: 1, width: 6.5 } },
  living_street: { twoWay: { lanes: 1, width: 5 } },
  service: { twoWay: { lanes: 1, width: 5 } },
  track: { twoWay: { lanes: 1, width: 3.5 } },
  pedestrian: { twoWay: { lanes: 1, width: 4 } },
};
const SERVICE_WIDTHS: Record<string, number> = { alley: 3.5, driveway: 4, parking_aisle: 5.5 };

/**
 * Returns the road class as the scenes know it, with width and lanes. Returns null for lines that are no usable road.
 */
export function classifyRoad(
  road: Pick<CityRoad, 'kind' | 'ramp' | 'oneway' | 'service'>,
): { kind: string; width: number; lanes: number } | null {
  const { kind } = road;
  const roadClass = CLASSES[kind];
  if (!roadClass) return null;
  if (kind === 'service')
    return { kind, width: SERVICE_WIDTHS[road.service ?? ''] ?? roadClass.twoWay.width, lanes: 1 };
  if (road.ramp && roadClass.ramp) return { kind: `${kind}_link`, ...roadClass.ramp };
  return { kind, ...((road.oneway && roadClass.oneWay) || roadClass.twoWay) };
}
