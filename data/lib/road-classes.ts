/** What the map extract says about a road. */
export type MappedRoad = {
  class: string;
  subclass?: string;
  ramp?: number | string;
  oneway?: number | string;
  brunnel?: string;
  service?: string;
  name?: string;
  ref?: string;
};

type RoadClass = { lanes: number; width: number; ramp?: { lanes: number; width: number } };

// Carriageway widths in metres by class: the map has none. One-way classes are drawn once for each direction.
const CLASSES: Record<string, RoadClass> = {
  motorway: { lanes: 3, width: 12, ramp: { lanes: 1, width: 6.5 } },
  trunk: { lanes: 2, width: 9.5, ramp: { lanes: 1, width: 6 } },
  primary: { lanes: 2, width: 9, ramp: { lanes: 1, width: 6 } },
  secondary: { lanes: 2, width: 8.5, ramp: { lanes: 1, width: 6 } },
  tertiary: { lanes: 2, width: 8, ramp: { lanes: 1, width: 5.5 } },
  residential: { lanes: 1, width: 6 },
  unclassified: { lanes: 1, width: 6.5 },
  living_street: { lanes: 1, width: 5 },
  service: { lanes: 1, width: 5 },
  track: { lanes: 1, width: 3.5 },
  pedestrian: { lanes: 1, width: 4 },
};
const SERVICE_WIDTHS: Record<string, number> = { alley: 3.5, driveway: 4, parking_aisle: 5.5 };

/** The class names that the scenes read, with width and lanes; null for what is not a road that exists. */
export function classifyRoad(road: MappedRoad): { kind: string; width: number; lanes: number } | null {
  // The extract calls small streets "minor"; the streets it gives no closer word for are ordinary ones.
  const name = road.class === 'minor' ? (CLASSES[road.subclass ?? ''] ? road.subclass! : 'unclassified') : road.class;
  const known = CLASSES[name];
  if (!known) return null;
  if (name === 'service') return { kind: name, width: SERVICE_WIDTHS[road.service ?? ''] ?? known.width, lanes: 1 };
  if (Number(road.ramp) === 1 && known.ramp) return { kind: `${name}_link`, ...known.ramp };
  const oneWay = Number(road.oneway) === 1;
  const both = name === 'motorway' || oneWay ? known : { lanes: known.lanes, width: known.width };
  return { kind: name, width: both.width, lanes: known.lanes };
}
