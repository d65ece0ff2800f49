// Not built yet: the ways to and from each airport. No airport has a guide, so nothing leads to one.
import type { TransportChoice } from '../../journeys/journey-state';

export type TransportGuideAirport = { iata: string; name: string };

export const transportAirports: Readonly<Record<string, TransportGuideAirport>> = {};

export const transportChoiceSummary = (_choice: TransportChoice | null | undefined): string => '';
