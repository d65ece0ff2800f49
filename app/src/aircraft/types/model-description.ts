import { AIRCRAFT_DATABASE } from '../../core/sources';
import { airlineBrandFor } from '../../flights/airline-brands';
import { type AircraftFamily, aircraftFamilyOf } from './families';
import { aircraftProfiles, isMilitary } from './profiles';

/** Texts that tell the user which model is drawn for an aircraft, and how its type is known. */
type AircraftModelDescription = { family: AircraftFamily; model: string; livery: string; source: string };
type DescribedAircraft = { model?: string; model_source?: string; source?: string | null };

/** Describes the model that is drawn for an aircraft. `model` is the type designator it was built from. */
export function describeAircraftModel(
  record: DescribedAircraft,
  model: string | undefined = record.model,
): AircraftModelDescription {
  const family = aircraftFamilyOf(model);
  return {
    family,
    model: family === 'Unknown' ? 'A320 CEO 備援模型（機型未辨識）' : `${aircraftProfiles[family].name} 模型`,
    livery: describeLivery(record, family),
    source: describeSource(record),
  };
}

function describeLivery(record: DescribedAircraft, family: AircraftFamily): string {
  if (isMilitary(aircraftProfiles[family])) return '迷彩塗裝示意';
  const brand = airlineBrandFor(record, { operator: true });
  return brand ? `${brand.name_zh || brand.name} 塗裝示意` : '中性色塗裝';
}

/** Returns where the type of the aircraft is known from. */
function describeSource({ model_source, source }: DescribedAircraft): string {
  if (model_source === AIRCRAFT_DATABASE.source) return AIRCRAFT_DATABASE.label;
  return model_source || source || '—';
}
