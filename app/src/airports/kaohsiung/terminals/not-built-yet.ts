// Not built yet: the details of both terminals and the link between them. The terminals stay plain volumes.
import type { Object3D } from 'three';
import type { KaohsiungMaterials as Materials } from '../materials';
import type { KaohsiungBridge, KaohsiungFeature } from '../scene-data';
import type {
  ConcourseDetail,
  ConnectorRevision,
  DetailFrame,
  TerminalDetail,
  TerminalFacadeRevision,
  WingShellRevision,
} from './records';

/**
 * `rear_roof_v` is not part of the data's own record; `resolveHallDimensions` adds it.
 */
export type HallDimensions = { detail: TerminalDetail & { rear_roof_v?: number }; revision?: TerminalFacadeRevision };

/**
 * Spreads `detail` into a new object, so the caller's record stays unchanged. `rear_roof_v` is set
 * even if `connectorRearV` is undefined, and `revision` is passed on as it is.
 */
export function resolveHallDimensions(
  detail: TerminalDetail,
  revision: TerminalFacadeRevision | undefined,
  connectorRearV: number | undefined,
): HallDimensions {
  return { detail: { ...detail, rear_roof_v: connectorRearV }, revision };
}

/**
 * `Inputs` is a tuple, so that callers are checked against each builder's own list of arguments
 * after `group`.
 */
type Builder<Inputs extends unknown[]> = (group: Object3D, ...inputs: Inputs) => void;
/**
 * TypeScript accepts a function with fewer parameters than its type lists, so this one fits every
 * `Builder` below.
 */
const nothing = () => {};

export const buildDomesticPhotoRebuild: Builder<[KaohsiungFeature, Materials]> = nothing;
export const buildCoveredLink: Builder<[Materials]> = nothing;
export const buildConcourseWings: Builder<[ConcourseDetail, Materials, WingShellRevision?]> = nothing;
export const buildConcourseLounges: Builder<[ConcourseDetail, readonly KaohsiungBridge[], Materials]> = nothing;
export const buildCentralHallDetail: Builder<[HallDimensions['detail'], Materials, TerminalFacadeRevision?]> = nothing;
/**
 * The first two inputs may be undefined but must be passed, because required inputs follow them.
 * The last two can be left out.
 */
export const buildConnectorBarrel: Builder<
  [DetailFrame | undefined, ConnectorRevision | undefined, Materials, HallDimensions?, ConcourseDetail?]
> = nothing;
export const buildHallSideProjections: Builder<[TerminalDetail, Materials]> = nothing;
export const buildRearSideFacades: Builder<[KaohsiungFeature, Materials]> = nothing;
export const buildTerminalPhotoExterior: Builder<[KaohsiungFeature, ConnectorRevision?, HallDimensions?]> = nothing;
