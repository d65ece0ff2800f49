/**
 * Returns the designator of the runway end in use. In a name such as "05L/23R", each number is a heading in tens of
 * degrees. The end whose heading is closer to the aircraft's course is in use.
 */
export function runwayEndInUse(name: string, courseDeg: number): string {
  const [first, second = first] = name.split('/');
  const angleToRunwayEnd = (designator: string) => {
    const headingDeg = Number.parseInt(designator, 10) * 10;
    return Math.abs(((headingDeg - courseDeg + 540) % 360) - 180);
  };
  return angleToRunwayEnd(second) < angleToRunwayEnd(first) ? second : first;
}
