/*
 * Looks up landmark outlines by OpenStreetMap id and links to their map pages. Ids start with "w"
 * for a way or "r" for a relation.
 */
import { cityRecordPath, type LandmarkOutline, readLandmarkOutlines } from '../lib/city-map';
import { once } from '../lib/once';
import { ICAO } from './extent';

export const LANDMARKS_RECORD = cityRecordPath(ICAO, 'landmarks.json');
export const kaohsiungLandmarkOutlines = once(() => readLandmarkOutlines(ICAO));

/** Returns the outline of a landmark by its OpenStreetMap id, such as "w199139767". */
export function findLandmarkOutline(id: string): LandmarkOutline {
  const outline = kaohsiungLandmarkOutlines().find((candidate) => candidate.id === id);
  // Stops the run, since a landmark without its outline could not be drawn.
  if (!outline) throw new Error(`data/records/${LANDMARKS_RECORD} has lost ${id}`);
  return outline;
}

export const mapPageOf = (id: string): string =>
  `https://www.openstreetmap.org/${id.startsWith('r') ? 'relation' : 'way'}/${id.slice(1)}`;
