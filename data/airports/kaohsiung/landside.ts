import type { RoadSegment } from '../../../app/src/scene/blocks/roads/surfaces';
import type { ParkingArea, PlanPoint, SceneFeature } from '../../../app/src/scene/contracts/scene-data';
import { distance, nearestOnLine, round2, roundPoint } from '../../lib/plan';

/** The axes of the international terminal: u along its front to the east, v towards the city. */
export const TERMINAL_AXES = { u: [0.99946, 0.03298] as PlanPoint, v: [-0.03298, 0.99946] as PlanPoint };

const ESTIMATE = '位置依開放地圖；尺寸與高度為估計';

// The piers with their vaulted roofs, measured from the north-western corner of the western one.
const WING = {
  eaves_height: 9,
  roof_rise: 3.6,
  roof_profile: 'estimated-continuous-transverse-arch',
  roof_bays: 12,
  mullion_spacing: 6,
  glazing_bottom: 4.6,
  glazing_height: 3.6,
};
const CONCOURSES = {
  status: 'visual-estimate',
  frame: { origin: [-1155.3, 372.2], u_axis: TERMINAL_AXES.u, v_axis: TERMINAL_AXES.v },
  wings: [
    { name: 'west', u_min: 0, u_max: 31, v_min: 0, v_max: 190, ...WING },
    { name: 'east', u_min: 267, u_max: 298, v_min: 0, v_max: 190, ...WING },
  ],
};

// Heights in metres; the shaft narrows below the cabin.
const TOWER = {
  profile: 'source-anchored-faceted-tower',
  status: 'visual-estimate',
  base_top: 8,
  shaft_top: 44,
  shaft_bottom_scale: 0.62,
  shaft_top_scale: 0.5,
  strip_bottom: 10,
  strip_top: 42,
  service_scale: 0.72,
  cabin_bottom: 49,
  cabin_top: 55,
  cabin_bottom_scale: 0.72,
  cabin_top_scale: 0.86,
  roof_top: 57,
  roof_scale: 0.9,
};

/** What the page's builders look for in single buildings. */
export function detailKaohsiungBuilding(feature: SceneFeature): SceneFeature {
  const way = Number(/^FACILITY-(\d+)$/.exec(feature.id)?.[1]);
  const details = {
    ...(way && { source: { type: 'OSM', way } }),
    ...(feature.id === 'INT' && { concourse_detail: CONCOURSES }),
    ...(feature.kind === 'tower' && { tower_detail: TOWER }),
    ...(feature.id === 'PARKING-OSM-119613280' && { type: 'multi-storey' }),
    ...(feature.id === HANGAR.id && { points: HANGAR.points }),
  };
  return { ...feature, ...details } as SceneFeature;
}

/** The maintenance hangar: its doors are the first edge, and the vault's span runs from the sixth corner to the fifth. */
const HANGAR = {
  id: 'FACILITY-350949403',
  points: subdivide(
    [
      [-1450.12, 429.41],
      [-1337.57, 433.86],
      [-1342.61, 436.65],
      [-1346.41, 505],
      [-1426.89, 503.88],
      [-1445.7, 481.29],
      [-1445.7, 432.75],
    ],
    16,
  ),
};

/** More corners on straight edges after the sixth, until there are as many as asked. */
function subdivide(ring: PlanPoint[], corners: number): PlanPoint[] {
  const points = [...ring];
  // the southern wall has both corners that give the direction of the vault
  points.splice(4, 0, roundPoint([-1386.65, 504.44]));
  while (points.length < corners) {
    let longest = 6;
    const after = (index: number) => points[(index + 1) % points.length];
    for (let index = 7; index < points.length; index++) {
      if (distance(points[index], after(index)) > distance(points[longest], after(longest))) longest = index;
    }
    const [a, b] = [points[longest], after(longest)];
    points.splice(longest + 1, 0, roundPoint([(a[0] + b[0]) / 2, (a[1] + b[1]) / 2]));
  }
  return points;
}

// The garage that is being built east of the domestic terminal; no map has it yet.
const WORKSITE: PlanPoint[] = [
  [-346, 740],
  [-279, 742],
  [-280, 790],
  [-347, 788],
];

/** The car parks between the terminals and the road along the airport, read off the mapped lanes. */
export const kaohsiungParking: readonly ParkingArea[] = [
  {
    id: 'PARKING-WEST',
    name: '國際航廈停車場',
    type: 'surface',
    points: [
      [-1258, 682],
      [-900, 690],
      [-900, 752],
      [-1225, 746],
    ],
  },
  {
    id: 'PARKING-EAST',
    name: '國內航廈停車場',
    type: 'surface',
    points: [
      [-886, 694],
      [-850, 700],
      [-826, 726],
      [-768, 737],
      [-382, 751],
      [-382, 776],
      [-886, 758],
    ],
  },
];

// The viaduct to the departures floor; the map knows that it is a bridge, not how high.
const DECK_M = 12;
const DECK_WAY = 119613284;
const VIADUCT_PLACE: PlanPoint = [-1010, 656];
const BELONGS_M = 2;

export function kaohsiungSights(roads: readonly RoadSegment[]): SceneFeature[] {
  const deck = roads.find((road) => road.elevations && nearestOnLine(VIADUCT_PLACE, road.points).distance < 8);
  if (!deck) throw new Error('The map has lost the viaduct before the international terminal');
  const top = Math.max(...deck.elevations!);
  const ends = [deck.points[0], deck.points[deck.points.length - 1]];
  const ramps = roads.flatMap((road) => (road === deck ? [] : rampsOf(road, ends)));
  const paths = [{ points: deck.points, elevations: deck.elevations! }, ...ramps].map(
    ({ points, elevations }, index) => ({
      id: `DEPARTURE-ROAD-${index + 1}`,
      points,
      elevations_m: elevations.map((height) => round2((height / top) * DECK_M)),
      height_status: 'visual-estimate',
      width: 12,
      source: { type: 'OSM', way: index ? DECK_WAY + index : DECK_WAY },
    }),
  );
  return [
    {
      id: 'DEPARTURE-ROAD',
      kind: 'road',
      name: '國際航廈出境高架道路',
      center: VIADUCT_PLACE,
      height: DECK_M,
      accuracy: ESTIMATE,
      paths,
    } as SceneFeature,
    {
      id: 'WORKS-119613298',
      kind: 'construction',
      name: '東側立體停車場工程',
      center: [-313, 765],
      points: WORKSITE,
      height: 0,
      accuracy: ESTIMATE,
    },
  ];
}

/** The stretches of a road that lead from the ground to one of the deck's ends. */
function rampsOf({ points, elevations }: RoadSegment, ends: readonly PlanPoint[]) {
  if (!elevations) return [];
  return ends.flatMap((end) => {
    const top = points.findIndex((point) => distance(point, end) < BELONGS_M);
    if (top < 0) return [];
    const foot = (step: number) => {
      let index = top;
      while (points[index + step] && elevations[index] > 0) index += step;
      return index;
    };
    return [
      [foot(-1), top],
      [top, foot(1)],
    ]
      .filter(([from, to]) => to > from)
      .map(([from, to]) => ({ points: points.slice(from, to + 1), elevations: elevations.slice(from, to + 1) }));
  });
}
