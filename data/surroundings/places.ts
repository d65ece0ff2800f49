/*
 * Builds the search entries for an airport's surroundings from three sources: towns projected into
 * the scene, a fixed list of landmarks, and mapped buildings whose name suggests a searched type
 * and whose footprint is large enough. All three pass through one helper, so the entries share a
 * shape, and they are joined in that order without removing duplicates.
 */
import type { PlanBounds, PlanPoint } from '../../app/src/core/plan';
import type { MappedBuilding } from '../airports/mapped-buildings';
import { projectorOf } from '../frames';
import { isWithin } from '../lib/core-bounds';
import { readTowns } from '../lib/island-map';
import { roundPoint } from '../lib/plan';
import { guessTypeByName } from './context-buildings';

export type SurroundingPlace = {
  kind: 'place';
  id: string;
  name: string;
  aliases: string[];
  label_visible: boolean;
  center: PlanPoint;
  accuracy?: string;
};

// Building types that users search for, with the minimum footprint in square metres: without it, the shrines at every
// corner would fill the results.
const MIN_AREA_M2: Record<string, number> = {
  school: 400,
  hospital: 200,
  hotel: 300,
  government: 200,
  public: 250,
  sports_centre: 200,
  retail: 1500,
  temple: 350,
  police: 150,
  fire_station: 150,
  warehouse: 4000,
};

// Landmarks that are missing from the mapped buildings, so they are listed here.
const LANDMARKS: readonly Pick<SurroundingPlace, 'id' | 'name' | 'aliases' | 'center' | 'accuracy'>[] = [
  {
    id: 'PLACE-STADIUM',
    name: '樂天桃園棒球場',
    aliases: ['青埔棒球場', '桃園國際棒球場'],
    center: [-7633, 4862],
    accuracy: '球場外形依本壘位置推估',
  },
  { id: 'PLACE-SPORTS-PARK', name: '青埔運動公園', aliases: [], center: [-7785, 4760] },
];

/** Lists districts, landmarks and the larger named buildings for the search. */
export function listPlaces(buildings: readonly MappedBuilding[], bounds: PlanBounds): SurroundingPlace[] {
  const project = projectorOf('RCTP');
  const districts = readTowns().flatMap(({ name, position }) => {
    // Rounded before the bounds test, so the centre that is tested is also the one stored.
    const center = roundPoint(project(position));
    return isWithin(center, bounds) ? [toPlace(`PLACE-${name}`, name, center, { label_visible: true })] : [];
  });
  // Landmarks skip the bounds test, so they are listed for whatever rectangle is passed.
  const landmarks = LANDMARKS.map(({ id, name, center, ...words }) =>
    toPlace(id, name, center, { ...words, label_visible: id === 'PLACE-STADIUM' }),
  );
  const named = buildings.flatMap((building) => {
    // An unrecognised name or a type missing from the table gives undefined, which drops the
    // building. A school of 400 m² is kept, one of 399 m² is not.
    const minArea = MIN_AREA_M2[guessTypeByName(building.name) ?? ''];
    return minArea && building.area >= minArea
      ? [toPlace(placeIdOf(building), building.name, building.center, { label_visible: false })]
      : [];
  });
  return [...districts, ...landmarks, ...named];
}

export function placeIdOf(building: Pick<MappedBuilding, 'id'>): string {
  return `PLACE-${building.id}`;
}

function toPlace(
  id: string,
  name: string,
  center: PlanPoint,
  { aliases = [], label_visible, accuracy }: Partial<SurroundingPlace> & Pick<SurroundingPlace, 'label_visible'>,
): SurroundingPlace {
  // Without an accuracy note the key is left out entirely, rather than set to undefined.
  return { kind: 'place', id, name, aliases, label_visible, center, ...(accuracy && { accuracy }) };
}
