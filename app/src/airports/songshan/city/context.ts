/*
 * Splits the city's buildings between detailed models and plain blocks. `skylineRecords` lists the
 * landmarks for the skyline, while `buildCityInSlices` drops the buildings modelled elsewhere and
 * hands the rest to the block builder, along with the areas to exclude. Both use the same hotel
 * and Nanshan ids, so a landmark is not also built as a block.
 */
import type { Polyline } from '../../../core/plan';
import { buildContextBuildingSteps } from '../../../scene/blocks/buildings/context-buildings';
import type { CityLandmarkRecord, SongshanData } from '../scene-data';
import type { SongshanSite } from '../site';
import { GRAND_HOTEL_ID, NANSHAN_PLAZA_ID, nangangStationRecords, taipeiStationPlazas } from './tables';

const NO_OUTLINE_KINDS = new Set(['runway', 'gate', 'stand', 'river', 'plaza']);

/** Returns the records of the landmark towers. The skyline has a detailed model of each. */
export function skylineRecords({ city_landmarks = [], context }: SongshanData): CityLandmarkRecord[] {
  // The hotel keeps the other fields of its context record. Without a matching record this list is
  // empty and the hotel is left out.
  const hotel = context
    .filter(({ id }) => String(id) === GRAND_HOTEL_ID)
    .map((record) => ({
      ...record,
      id: GRAND_HOTEL_ID,
      kind: 'grand_hotel',
      name: '臺北圓山大飯店',
      source_ids: [GRAND_HOTEL_ID],
    }));
  return [
    ...(city_landmarks as CityLandmarkRecord[]),
    ...hotel,
    {
      id: 'NANSHAN',
      kind: 'nanshan_plaza',
      name: '臺北南山廣場',
      center: [1501.09, 3933.16],
      source_ids: [NANSHAN_PLAZA_ID],
    },
  ];
}

/** Builds the city's buildings as plain blocks, except those that have a model of their own. */
export function buildCityInSlices({ data, groups, heightAt }: SongshanSite, replacedIds: ReadonlySet<string>) {
  const { utilities: serviceBuildingsOfMainStation = [] } = taipeiStationPlazas;
  // Ids here must be without the OSM prefix, because `hasOwnModel` strips it before the lookup.
  const modelledIds = new Set([
    ...replacedIds,
    ...serviceBuildingsOfMainStation.map(({ id }) => id),
    GRAND_HOTEL_ID,
    NANSHAN_PLAZA_ID,
  ]);
  const hasOwnModel = (building: (typeof data.context)[number]) => {
    // Both `OSM-WAY-123` and `OSM-123` become `123`.
    const id = String(building.id).replace(/^OSM-(WAY-)?/, '');
    const isNangangStation = nangangStationRecords.some((station) => id.endsWith(station.id)); // with any prefix
    return isNangangStation || modelledIds.has(id);
  };
  const buildings = data.context.filter((building) => !hasOwnModel(building));
  const boundary = data.meta.airport_boundary?.points;
  // A feature with parts contributes the outline of each part instead of its own; an empty `parts`
  // list falls back to the feature itself.
  const outlines = data.features
    .filter(({ kind }) => !NO_OUTLINE_KINDS.has(kind))
    .flatMap((feature): { points?: Polyline }[] => (feature.parts?.length ? feature.parts : [feature]));
  return buildContextBuildingSteps(groups.buildings, buildings, {
    terrainHeight: heightAt,
    softEdges: true,
    unlitAreas: boundary ? [boundary] : [],
    exclude: [...outlines, ...data.parking].map(({ points = [] }) => points),
  });
}
