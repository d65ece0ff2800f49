import type { CityRoad } from '../lib/city-map';
import { classifyRoad } from '../lib/road-classes';

const ARTERIAL_NAME = /路|大道|橋/;
// Estimated widths of Taipei's arterial roads where one line stands for both directions. They are wider than other
// roads of their classes.
const ARTERIAL_WIDTH_M: Record<string, number | undefined> = { trunk: 20, primary: 20, secondary: 16, tertiary: 12 };
const ARTERIAL_CARRIAGEWAY_M = 12;

export function streetWidth(road: CityRoad): number {
  const arterialWidth = !road.ramp && ARTERIAL_NAME.test(road.name ?? '') ? ARTERIAL_WIDTH_M[road.kind] : undefined;
  if (arterialWidth) return road.oneway ? ARTERIAL_CARRIAGEWAY_M : arterialWidth;
  return classifyRoad(road)!.width;
}
