/**
 * Returns the designator of the runway end in use. Of the two in a name such as "05L/23R", it is the one whose number
 * times ten degrees is closer to the course. The order of the runway's points does not tell this.
 */
export function runwayEndInUse(name: string, courseDeg: number): string {
  const ends = name.split('/');
  const angleTo = (end: string) => Math.abs(((Number.parseInt(end, 10) * 10 - courseDeg + 540) % 360) - 180);
  return angleTo(ends[1] ?? ends[0]) < angleTo(ends[0]) ? ends[1] : ends[0];
}
