import type { AirportSceneData } from '../../scene/contracts/scene-data';

/**
 * Whether a page needs the simulated traffic of this folder: it shows Kaohsiung, but has no ground services, and is not
 * limited to reported aircraft.
 */
export function needsSimulatedTraffic({
  meta,
  capabilities,
}: Pick<AirportSceneData, 'meta' | 'capabilities'>): boolean {
  const hasGroundServices = capabilities.ready.includes('ground');
  const showsOnlyReportedAircraft = capabilities.observed_only;
  return meta.icao === 'RCKH' && !hasGroundServices && !showsOnlyReportedAircraft;
}
