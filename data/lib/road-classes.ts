import type { CityRoad } from './city-map';

type Carriageway = { lanes: number; width: number };
type RoadClass = { both: Carriageway; oneWay?: Carriageway; ramp?: Carriageway };

// Carriageways in metres by class, for one line that carries both directions, one direction, or a ramp: the map has
// no widths.
const CLASSES: Record<string, RoadClass> = {
  motorway: { both: { lanes: 3, width: 12 }, ramp: { lanes: 1, width: 6.5 } },
  trunk: { both: { lanes: 4, width: 15 }, oneWay: { lanes: 2, width: 9 }, ramp: { lanes: 1, width: 6 } },
  primary: { both: { lanes: 4, width: 14 }, oneWay: { lanes: 2, width: 8.5 }, ramp: { lanes: 1, width: 6 } },
  secondary: { both: { lanes: 2, width: 10 }, oneWay: { lanes: 2, width: 8 }, ramp: { lanes: 1, width: 6 } },
  tertiary: { both: { lanes: 2, width: 8 }, oneWay: { lanes: 2, width: 7.5 }, ramp: { lanes: 1, width: 5.5 } },
  residential: { both: { lanes: 1, width: 6 } },
  unclassified: { both: { lanes: 1, width: 6.5 } },
  living_street: { both: { lanes: 1, width: 5 } },
  service: { both: { lanes: 1, width: 5 } },
  track: { both: { lanes: 1, width: 3.5 } },
  pedestrian: { both: { lanes: 1, width: 4 } },
};
const SERVICE_WIDTHS: Record<string, number> = { alley: 3.5, driveway: 4, parking_aisle: 5.5 };

/** The class names that the scenes read, with width and lanes; null for what is not a road that exists. */
export function classifyRoad(
  road: Pick<CityRoad, 'kind' | 'ramp' | 'oneway' | 'service'>,
): { kind: string; width: number; lanes: number } | null {
  const { kind } = road;
  const known = CLASSES[kind];
  if (!known) return null;
  if (kind === 'service') return { kind, width: SERVICE_WIDTHS[road.service ?? ''] ?? known.both.width, lanes: 1 };
  if (road.ramp && known.ramp) return { kind: `${kind}_link`, ...known.ramp };
  return { kind, ...((road.oneway && known.oneWay) || known.both) };
}
