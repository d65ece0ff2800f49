// Not built yet: reviewed facts about single buildings. Every record stays as it is mapped.

/** A file /static/data/context-facade-tags-….json. */
export type BuildingReview = { tags?: Record<string, object>; landmarks?: Record<string, object> };

export function setBuildingReview(_review?: BuildingReview): void {}

export function applyBuildingReview<Building>(buildings: Building[], _review?: BuildingReview): Building[] {
  return buildings;
}
