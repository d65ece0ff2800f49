import type { ContextBuilding } from './classes';

/** A file /static/data/context-facade-tags-….json: facts about single buildings that their records lack. */
export type BuildingReview = {
  airport?: string;
  sources?: Record<string, string>;
  /** By "w" and the number of a map way, or "r" and that of a relation. */
  tags?: Record<string, object>;
  /** Buildings with models of their own, by the same keys. */
  landmarks?: Record<string, object>;
};
/** What names a record on the map, and what a review changes of it. */
type Reviewable = {
  id: string | number;
  osm_id?: string;
  source_way?: string | number;
  source?: { way?: string | number };
  tags?: Record<string, unknown>;
  landmarkReview?: Record<string, unknown>;
};

let currentReview: BuildingReview | null = null;

/** The start-up sets the airport's review before any builder runs. */
export function setBuildingReview(review?: BuildingReview | null): void {
  currentReview = review ?? null;
}

export const getBuildingReview = (): BuildingReview | null => currentReview;

/** Adds what the review knows to the records themselves; what a record says already holds. */
export function applyBuildingReview<Building extends Reviewable>(
  buildings: Building[],
  review?: BuildingReview | null,
): Building[] {
  if (!review) return buildings;
  for (const building of buildings) {
    const key = getReviewKey(building);
    const tags = getOwnEntry(review.tags, key);
    const landmark = getOwnEntry(review.landmarks, key);
    if (tags) building.tags = { ...tags, ...building.tags };
    if (landmark) building.landmarkReview = landmark;
  }
  return buildings;
}

/** Copies with the current review applied. */
export const reviewedBuildings = (buildings: readonly ContextBuilding[]): ContextBuilding[] =>
  applyBuildingReview(
    buildings.map((building) => ({ ...building })),
    currentReview,
  );

function getReviewKey({ osm_id, source_way, source, id }: Reviewable): string {
  const name = String(osm_id || source_way || source?.way || id).replace(/^OSM-(WAY-|RELATION-)?/, '');
  return /^[wr]\d+$/.test(name) ? name : `w${name}`;
}

const getOwnEntry = (entries: Record<string, object> = {}, key: string) =>
  Object.hasOwn(entries, key) ? (entries[key] as Record<string, unknown>) : undefined;
