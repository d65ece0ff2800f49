import type { AirportSceneData } from '../../scene/contracts/scene-data';

/**
 * Whether a page needs the simulated traffic of this folder: it shows Kaohsiung, but without the ground services that
 * other pages have, and it is not limited to reported aircraft.
 */
export function needsSimulatedTraffic({
  meta,
  capabilities,
}: Pick<AirportSceneData, 'meta' | 'capabilities'>): boolean {
  const isKaohsiung = meta.icao === 'RCKH'; // the code of this folder only simulates the traffic of Kaohsiung
  const hasUsualGroundTraffic = capabilities.ready.includes('ground');
  const showsOnlyReportedAircraft = capabilities.observed_only;
  return isKaohsiung && !hasUsualGroundTraffic && !showsOnlyReportedAircraft;
}
