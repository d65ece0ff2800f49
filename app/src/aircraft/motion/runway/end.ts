/**
 * The designator of the runway end in use: of the two in the name ("05L/23R") the one whose number times ten degrees
 * lies nearer to the course. The order of a runway's points says nothing about it.
 */
export function runwayEndInUse(name: string, courseDeg: number): string {
  const ends = name.split('/');
  const away = (end: string) => Math.abs(((Number.parseInt(end, 10) * 10 - courseDeg + 540) % 360) - 180);
  return away(ends[1] ?? ends[0]) < away(ends[0]) ? ends[1] : ends[0];
}
