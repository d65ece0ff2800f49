// Not built yet: what is known of the model that is drawn for an aircraft. Nothing is told of it.
import { aircraftFamilyOf } from './families';

export type AircraftModelDescription = { family: string; model: string; livery: string; source: string };
export type DescribedAircraft = { model?: string; model_source?: string; source?: string | null };

/** `model` is the type designator that is drawn. */
export function describeAircraftModel(
  record: DescribedAircraft,
  model: string | undefined = record.model,
): AircraftModelDescription {
  return { family: aircraftFamilyOf(model), model: '—', livery: '—', source: '—' };
}
