// Not built yet: Kaohsiung's other lines and its timetable. The network stays as the server gives it.
import type { MetroNetworkData } from '../kit/network-data';

export function expandKaohsiungMetroData(network: MetroNetworkData, _cityData: unknown): MetroNetworkData {
  return network;
}
