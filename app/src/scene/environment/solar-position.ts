export type SolarPosition = {
  /** Angle above the horizon, degrees. */
  altitude: number;
  /** Heading clockwise from true north, degrees. Above 180 in the afternoon. */
  azimuth: number;
};

const J2000_MS = Date.UTC(2000, 0, 1, 12);
const CENTURY_MS = 36_525 * 86_400_000;
const MINUTE_MS = 60_000;
const DAY_MIN = 1440;

/** Calculates the sun's position by the equations of NOAA's solar calculator, without atmospheric refraction. */
export function solarPosition(date: Date, latitude: number, longitude: number): SolarPosition {
  const t = (date.getTime() - J2000_MS) / CENTURY_MS;
  const meanLongitude = 280.46646 + t * (36_000.76983 + t * 0.0003032);
  const meanAnomaly = 357.52911 + t * (35_999.05029 - t * 0.0001537);
  const eccentricity = 0.016708634 - t * (0.000042037 + t * 0.0000001267);
  const equationOfCentre =
    sinDeg(meanAnomaly) * (1.914602 - t * (0.004817 + t * 0.000014)) +
    sinDeg(2 * meanAnomaly) * (0.019993 - t * 0.000101) +
    sinDeg(3 * meanAnomaly) * 0.000289;
  const moonNode = 125.04 - t * 1934.136;
  const apparentLongitude = meanLongitude + equationOfCentre - 0.00569 - 0.00478 * sinDeg(moonNode);
  const obliquity =
    23 + (26 + (21.448 - t * (46.815 + t * (0.00059 - t * 0.001813))) / 60) / 60 + 0.00256 * cosDeg(moonNode);
  const declination = toDegrees(Math.asin(sinDeg(obliquity) * sinDeg(apparentLongitude)));

  const y = Math.tan(toRadians(obliquity / 2)) ** 2;
  const equationOfTimeMin =
    4 *
    toDegrees(
      y * sinDeg(2 * meanLongitude) -
        2 * eccentricity * sinDeg(meanAnomaly) +
        4 * eccentricity * y * sinDeg(meanAnomaly) * cosDeg(2 * meanLongitude) -
        0.5 * y * y * sinDeg(4 * meanLongitude) -
        1.25 * eccentricity * eccentricity * sinDeg(2 * meanAnomaly),
    );

  const utcMin = (date.getTime() / MINUTE_MS) % DAY_MIN;
  const hourAngle = (utcMin + equationOfTimeMin) / 4 + longitude - 180;
  const east = -cosDeg(declination) * sinDeg(hourAngle);
  const north = sinDeg(declination) * cosDeg(latitude) - cosDeg(declination) * sinDeg(latitude) * cosDeg(hourAngle);
  const up = sinDeg(declination) * sinDeg(latitude) + cosDeg(declination) * cosDeg(latitude) * cosDeg(hourAngle);
  return {
    altitude: toDegrees(Math.atan2(up, Math.hypot(east, north))),
    azimuth: (toDegrees(Math.atan2(east, north)) + 360) % 360,
  };
}

const toRadians = (degrees: number): number => (degrees * Math.PI) / 180;
const toDegrees = (radians: number): number => (radians * 180) / Math.PI;
const sinDeg = (degrees: number): number => Math.sin(toRadians(degrees));
const cosDeg = (degrees: number): number => Math.cos(toRadians(degrees));
