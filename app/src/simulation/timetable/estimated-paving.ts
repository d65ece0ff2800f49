import type { PolygonSet } from '../../core/plan';
/** Pavement that is missing on the map and was estimated, in scene metres. */
export type EstimatedPaving = { status: 'visual-estimate'; operational: false; polygons: PolygonSet };
