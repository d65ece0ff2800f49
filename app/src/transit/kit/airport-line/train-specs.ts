import type { TrainSpec } from '../trains/train-model';
import type { AirportMrtType } from './report';

export type AirportMrtSpec = TrainSpec & { name: string; stripe: number; serviceBrand: string; luggageCar?: number };

export const STEEL = 0xbec8d0;

export const airportMrtTrainSpecs: Record<AirportMrtType, AirportMrtSpec> = {
  commuter: {
    name: '普通車',
    cars: [20.6, 20.1, 20.1, 20.6],
    length: 82,
    stripe: 0x009fd5,
    serviceBrand: 'COMMUTER 普通車',
  },
  express: {
    name: '直達車',
    cars: [20.5, 20.1, 20.1, 20.1, 20.4],
    length: 102,
    stripe: 0xa13bbd,
    serviceBrand: 'EXPRESS 直達車',
    luggageCar: 4,
  },
};
