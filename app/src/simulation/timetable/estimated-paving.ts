import type { PolygonSet } from '../../core/plan';
/** Paving that no map shows, in scene metres. */
export type EstimatedPaving = { status: 'visual-estimate'; operational: false; polygons: PolygonSet };
