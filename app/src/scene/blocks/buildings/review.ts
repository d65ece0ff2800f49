import type { ContextBuilding } from './classes';

/**
 * Content of a file /static/data/context-facade-tags-….json. It adds facts about single buildings that are missing in
 * the map data.
 */
export type BuildingReview = {
  airport?: string;
  sources?: Record<string, string>;
  /** OpenStreetMap tags of buildings. A key is "w" and the id of a way, or "r" and the id of a relation. */
  tags?: Record<string, object>;
  /** Buildings that have detailed models, with the same keys as in `tags`. */
  landmarks?: Record<string, object>;
};
/** The fields that identify a building, and those that a `BuildingReview` can add. */
type ReviewedBuilding = {
  id: string | number;
  osm_id?: string;
  source_way?: string | number;
  source?: { way?: string | number };
  tags?: Record<string, unknown>;
  landmarkReview?: Record<string, unknown>;
};

let currentMapAdditions: BuildingReview | null = null;

/**
 * Sets facts about the current airport's buildings that its map data lack, such as tags. Must be called before any
 * building is built.
 */
export function setBuildingReview(additions?: BuildingReview | null): void {
  currentMapAdditions = additions ?? null;
}

export const getBuildingReview = (): BuildingReview | null => currentMapAdditions;

/** Adds tags that the map data lack. Tags that a building already has stay unchanged. */
export function applyBuildingReview<Building extends ReviewedBuilding>(
  buildings: Building[],
  mapAdditions?: BuildingReview | null,
): Building[] {
  if (!mapAdditions) return buildings;
  for (const building of buildings) {
    const key = getOsmKey(building);
    const tags = getOwnEntry(mapAdditions.tags, key);
    const landmark = getOwnEntry(mapAdditions.landmarks, key);
    if (tags) building.tags = { ...tags, ...building.tags };
    if (landmark) building.landmarkReview = landmark;
  }
  return buildings;
}

/** Returns copies of the buildings with the facts that were passed to `setBuildingReview`. */
export const reviewedBuildings = (buildings: readonly ContextBuilding[]): ContextBuilding[] =>
  applyBuildingReview(
    buildings.map((building) => ({ ...building })),
    currentMapAdditions,
  );

function getOsmKey({ osm_id, source_way, source, id }: ReviewedBuilding): string {
  const osmId = String(osm_id || source_way || source?.way || id).replace(/^OSM-(WAY-|RELATION-)?/, '');
  const hasTypePrefix = /^[wr]\d+$/.test(osmId);
  return hasTypePrefix ? osmId : `w${osmId}`;
}

const getOwnEntry = (entries: Record<string, object> = {}, key: string) =>
  Object.hasOwn(entries, key) ? (entries[key] as Record<string, unknown>) : undefined;
