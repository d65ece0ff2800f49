import type { PolygonSet } from '../../scene/contracts/scene-data';

/** Paving that no map shows, in scene metres. */
export type EstimatedPaving = { status: 'visual-estimate'; operational: false; polygons: PolygonSet };
