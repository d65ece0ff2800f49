import { aircraftFamilyOf, isDomesticFlight } from '../../aircraft/types/families';
import type { TimetableFlight } from './flights';

/** Aircraft type with which a flight is shown, and the reason for that choice as its card states it. */
export type EquipmentChoice = { model: string; basis: string };

type Flight = Partial<Pick<TimetableFlight, 'model' | 'models' | 'route_type' | 'source' | 'code' | 'aliases'>>;

const SCENARIO_TYPES = ['A320', 'B738', 'AT76', 'Unknown'];
const FLEET_TYPES: Partial<Record<string, string>> = { AE: 'B738', IT: 'A320', JX: 'A320' };

export function chooseSimulationEquipment(row: Flight, choice = 'auto'): EquipmentChoice {
  if (choice !== 'auto') {
    return { model: SCENARIO_TYPES.includes(choice) ? choice : 'Unknown', basis: '使用者選擇的情境機型；非實際派機' };
  }
  const listed = (row.models ?? [row.model ?? '']).filter((type) => aircraftFamilyOf(type) !== 'Unknown');
  if (new Set(listed.map(aircraftFamilyOf)).size === 1)
    return { model: listed[0], basis: '航班列示機型；未提供即時機位確認' };
  if (isDomesticFlight(row)) return { model: 'AT76', basis: '國內線 ATR 72 備援外觀；非實際派機確認' };
  if (row.source === 'tdx') return { model: 'Unknown', basis: 'TDX 未提供機型，使用 A320 CEO 預設外型' };

  // Domestic flights, which use turboprops, are handled above. This choice is for all others.
  const airlines = new Set(row.aliases?.map((alias) => alias.slice(0, 2)));
  const isCodeshare = airlines.size > 1;
  const model = isCodeshare ? undefined : FLEET_TYPES[row.code?.slice(0, 2) ?? ''];
  if (!model) return { model: 'Unknown', basis: '公告未提供機型，使用中性輪廓' };
  return { model, basis: '航空公司機隊代表輪廓；公告未提供本班實際派機' };
}
