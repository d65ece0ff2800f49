// @vitest-environment happy-dom
import { expect, test } from 'vitest';
import { positionOnTrack, readGpx } from './tracks';

const point = (lat: number, time: string) => `<trkpt lat="${lat}" lon="121"><time>${time}</time></trkpt>`;
const gpx = (...points: string[]) => `<gpx><trk><trkseg>${points.join('')}</trkseg></trk></gpx>`;

test('replays a recorded track at its own pace, forwards and backwards', () => {
  const track = readGpx(
    gpx(
      point(25, '2026-05-01T08:00:00Z'),
      point(25.001, '2026-05-01T08:01:40Z'),
      point(25.003, '2026-05-01T08:03:20Z'),
    ),
    'walk',
  );
  // The track takes 200 s one way and 400 s for the round trip. At 250 s the traveller is on the
  // way back, at 400 - 250 = 150 s of the track, so the latitude equals that of 150 s and the
  // heading is reversed. At 400 s the trip starts again.
  const expected: [atS: number, latitude: number, heading: number][] = [
    [0, 25, 0],
    [50, 25.0005, 0],
    [150, 25.002, 0],
    [250, 25.002, 180],
    [400, 25, 0],
  ];
  for (const [atS, latitude, heading] of expected) {
    const position = positionOnTrack(track, atS);
    expect(position.latitude).toBeCloseTo(latitude, 6);
    expect(position.heading).toBeCloseTo(heading, 3);
  }
  // 0.001 degrees of latitude are 111.32 m, covered in 100 s.
  expect(positionOnTrack(track, 50).speed).toBeCloseTo(1.113, 3);
});

// Points without a time are dropped, and a single point has equal start and end times.
test.each([
  ['no times', gpx('<trkpt lat="25" lon="121"/>', '<trkpt lat="26" lon="121"/>')],
  ['one point', gpx(point(25, '2026-05-01T08:00:00Z'))],
  ['another file', 'lat,lon'],
])('a file with %s is refused', (_, text) => {
  expect(() => readGpx(text, 'x')).toThrow('GPX');
});
