/*
 * Runs the detail builders for one terminal feature, choosing them by the records it carries and
 * by its id. The hall's dimensions are resolved once, kept in the group's `userData` and passed to
 * both the central hall and the photo exterior, so that these agree. The generator pauses between
 * stages, and the caller must run it to its end to get all details.
 */
import type { Object3D } from 'three';
import type { SlicedBuild } from '../../../scene/blocks/geometry/sliced-build';
import type { KaohsiungFeature } from '../scene-data';
import type { KaohsiungSite } from '../site';
import { buildCentralHallDetail, buildHallSideProjections } from './central-hall';
import { buildConcourseLounges } from './concourse-lounges';
import { buildConcourseWings } from './concourse-wings';
import { buildConnectorBarrel } from './connector-barrel';
import { resolveHallDimensions } from './hall-dimensions';
import { buildTerminalPhotoExterior } from './photo-exterior';
import { buildRearSideFacades } from './rear-facades';

/** Adds the details to the plain volumes of the international terminal. */
export function* buildInternationalDetailsInSlices(
  group: Object3D,
  feature: KaohsiungFeature,
  { data, materials }: KaohsiungSite,
): SlicedBuild<void> {
  const { concourse_detail: concourse, terminal_detail: hall } = feature;
  const { connector_revision: connector, terminal_facade_revision: facade, wing_shell_revision: wingShells } = data;
  if (concourse) {
    buildConcourseWings(group, concourse, materials, wingShells);
    buildConcourseLounges(group, concourse, data.bridges, materials);
    yield;
  }
  // Stays undefined if the feature has no hall, which skips the central hall below.
  const dimensions = hall && resolveHallDimensions(hall, facade, connector?.v_max);
  if (dimensions) {
    group.userData.terminalVisualDimensions = dimensions;
    buildCentralHallDetail(group, dimensions.detail, materials, dimensions.revision);
    yield;
  }
  // Other features end here, but keep the concourse and hall details already added.
  if (feature.id !== 'INT' || !hall) return;
  buildConnectorBarrel(group, hall.frame, connector, materials, concourse);
  yield;
  // Takes the hall as mapped, not the resolved dimensions.
  buildHallSideProjections(group, hall, materials);
  buildRearSideFacades(group, feature); // windows of the connector and of the hall's sides
  yield;
  buildTerminalPhotoExterior(group, feature, connector, dimensions); // the side towards the runway, and the name signs
}
