/**
 * Returns the designator of the runway end in use. In a name such as "05L/23R", each number is a heading in tens of
 * degrees. The one closer to the aircraft's course wins, because the runway's points may be in either order.
 */
export function runwayEndInUse(name: string, courseDeg: number): string {
  const [first, second = first] = name.split('/');
  const angleToRunwayEnd = (designator: string) => {
    const headingDeg = Number.parseInt(designator, 10) * 10;
    return Math.abs(((headingDeg - courseDeg + 540) % 360) - 180);
  };
  return angleToRunwayEnd(second) < angleToRunwayEnd(first) ? second : first;
}
