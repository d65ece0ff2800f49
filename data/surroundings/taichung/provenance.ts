import { createHash } from 'node:crypto';

export const MAP_LICENCE = '© OpenStreetMap contributors · ODbL 1.0';
export const wayUrl = (way: number): string => `https://www.openstreetmap.org/way/${way}`;
export const digestOf = (facts: unknown): string => createHash('sha256').update(JSON.stringify(facts)).digest('hex');
