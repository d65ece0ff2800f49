import { AIRCRAFT_DATABASE } from '../../core/sources';
import { airlineBrandFor } from '../../flights/airline-brands';
import { type AircraftFamily, aircraftFamilyOf } from './families';
import { aircraftProfiles } from './profiles';

/** Texts that tell the user which model is drawn for an aircraft, and how its type is known. */
type AircraftModelDescription = { family: AircraftFamily; model: string; livery: string; source: string };
type DescribedAircraft = { model?: string; model_source?: string; source?: string | null };

/** Describes the model that is drawn for an aircraft. `model` is the type designator it was built from. */
export function describeAircraftModel(
  record: DescribedAircraft,
  model: string | undefined = record.model,
): AircraftModelDescription {
  const family = aircraftFamilyOf(model);
  const { name, cargo } = aircraftProfiles[family];
  const brand = airlineBrandFor(record, { operator: true });
  return {
    family,
    model: family === 'Unknown' ? 'A320 CEO 備援模型（機型未辨識）' : `${name} 模型`,
    livery: cargo ? '迷彩塗裝示意' : brand ? `${brand.name_zh || brand.name} 塗裝示意` : '中性色塗裝',
    source:
      record.model_source === AIRCRAFT_DATABASE.source
        ? AIRCRAFT_DATABASE.label
        : record.model_source || record.source || '—',
  };
}
