export const MAP_LICENCE = '© OpenStreetMap contributors · ODbL 1.0';
export const wayUrl = (way: number): string => `https://www.openstreetmap.org/way/${way}`;
