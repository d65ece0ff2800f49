// What Kaohsiung's page loads for its apron. No other page loads any of it.
export { createScheduleApronEstimates } from '../../traffic/stands/schedule-apron-estimates';
export { createKaohsiungApronContext } from './context/apron-context';
export { createGroundContinuation } from './hand-over/ground-continuation';
export { isKaohsiungObservedGroundEnabled } from './hand-over/observed-ground';
export { createKaohsiungStandLayoutSteps } from './layout/stand-layout';
export { createKaohsiungParkingPreview } from './parking-preview';
export { createKaohsiungArrivalRoutes } from './routes/arrival-routes';
export { createKaohsiungDepartureRoutes } from './routes/departure-routes';
