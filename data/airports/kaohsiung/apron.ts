/*
 * Puts together what the tests need for routes at Kaohsiung, in order of dependence: the layout
 * needs the model, the arrival routes need both, and the departure routes need the arrival routes.
 */
import { buildKaohsiung } from '../../../app/src/airports/kaohsiung/build-kaohsiung';
import { createKaohsiungStandLayout } from '../../../app/src/ground/kaohsiung/layout/stand-layout';
import { createKaohsiungArrivalRoutes } from '../../../app/src/ground/kaohsiung/routes/arrival-routes';
import { createKaohsiungDepartureRoutes } from '../../../app/src/ground/kaohsiung/routes/departure-routes';
import type { AirportSceneData } from '../../../app/src/scene/contracts/scene-data';
import { toPreviewCapabilities } from '../../../tools/preview-page';

/** Builds the airport's model, its stand layout and its taxi routes, as the preview page does. */
export function buildKaohsiungWithRoutes(airport: AirportSceneData) {
  // A shallow copy, so the caller's airport keeps its own capabilities. Everything below, and the
  // caller through the result, has to use this copy.
  const data = { ...airport, capabilities: toPreviewCapabilities(airport.capabilities) };
  const model = buildKaohsiung(data);
  const layout = createKaohsiungStandLayout(data, model);
  const approaches = createKaohsiungArrivalRoutes({ data, layout, model });
  const departures = createKaohsiungDepartureRoutes({ data, layout, approaches });
  return { data, model, layout, approaches, departures };
}

export type KaohsiungWithRoutes = ReturnType<typeof buildKaohsiungWithRoutes>;
