import { beforeAll, expect, test } from 'vitest';
import { openRunway, type PlayedAircraft, type PlayedFix, type RunwayPlace } from './played-reports.fixture';

const GLIDE = Math.tan((3 * Math.PI) / 180);
const TOUCHDOWN_M = 450;
const EVERY_S = 10;
const OFFSETS_S = [0, 2.5, 5, 7.5];
const PARALLEL_M = 215.5; // distance between 05L and its taxiway
const LANDS = ['final', 'flare', 'touchdown', 'rollout'];
const TAKES_OFF = ['roll', 'rotation', 'climb'];

type Truth = (time: number) => RunwayPlace;

/** Returns the metres covered by a time. The speed changes evenly between the given pairs of seconds and m/s. */
function covering(...speeds: (readonly [number, number])[]) {
  return (time: number): number =>
    speeds.slice(1).reduce((metres, [until, then], index) => {
      const [since, first] = speeds[index];
      const seconds = Math.min(Math.max(time - since, 0), until - since);
      return metres + first * seconds + ((then - first) * seconds ** 2) / (2 * (until - since));
    }, 0);
}

/** Returns the true movement of an aircraft that touches down at 0 s. */
function landing(...speeds: (readonly [number, number])[]): Truth {
  const covered = covering(...speeds);
  return (time) => {
    const past = covered(time) - covered(0);
    return { along: TOUCHDOWN_M + past, height: Math.max(0, -past * GLIDE) };
  };
}

/** Returns the true movement of an aircraft that lines up, waits, and begins to roll at 0 s. */
function takeOff(waitS: number): Truth {
  const covered = covering([-waitS - 40, 5], [-waitS - 10, 5], [-waitS, 0], [0, 0], [36, 79.2], [100, 85]);
  return (time) => ({ along: 30 + covered(time), height: Math.max(0, time - 35) * 11 });
}

function report(truth: Truth, from: number, to: number, change: (fix: PlayedFix) => Partial<PlayedFix> = () => ({})) {
  const fixes: PlayedFix[] = [];
  for (let time = from; time <= to; time += EVERY_S) {
    const [place, next] = [truth(time), truth(time + 0.01)];
    const [ahead, aside] = [next.along - place.along, (next.right ?? 0) - (place.right ?? 0)];
    const fix: PlayedFix = {
      ...place,
      time,
      onGround: !place.height,
      kmh: Math.hypot(ahead, aside) * 360,
      track: (Math.atan2(aside, ahead) * 180) / Math.PI,
      fpm: place.height ? ((next.height! - place.height) * 6000) / 0.3048 : null,
    };
    fixes.push({ ...fix, ...change(fix) });
  }
  return fixes;
}

/**
 * A light twin-engined aircraft of an unknown type. It takes off at 43 m/s after 17 s, and is never faster than 55 m/s.
 */
const lightTakeOff: Truth = (time) => ({
  along: 30 + covering([-40, 5], [-10, 5], [0, 0], [17, 43], [40, 55], [100, 55])(time),
  height: Math.max(0, time - 17) * 6,
});

const flagsAbove = (kmh: number) => (fix: PlayedFix) =>
  fix.onGround && fix.kmh! > kmh ? { onGround: false, fpm: 0 } : {};
const HARD = landing([-120, 72], [2, 72], [26, 12], [200, 12]);
const SLOWING = landing([-120, 80], [-72, 80], [-31, 65], [2, 65], [35, 12], [200, 12]);

const isListed = (time: number) => Math.floor(time / 12) % 2 === 0;

type Case = Omit<PlayedAircraft, 'fixes'> & {
  span: [number, number];
  change?(fix: PlayedFix): Partial<PlayedFix>;
  phases: string[];
};

const CASES: Record<string, Case> = {
  'a hard landing whose ground flag comes late': {
    truth: HARD,
    span: [-100, 45],
    change: flagsAbove(140),
    phases: LANDS,
  },
  'a take-off after a wait, whose ground flag goes early': {
    truth: takeOff(30),
    span: [-70, 70],
    change: flagsAbove(170),
    phases: TAKES_OFF,
  },
  'a scheduled departure that holds without telling its speed': {
    truth: takeOff(60),
    scheduled: 'departure',
    span: [-100, 70],
    change: ({ kmh }) => (kmh! < 1 ? { kmh: null } : {}),
    phases: ['align', ...TAKES_OFF],
  },
  'an approach that slows down late': { truth: SLOWING, span: [-115, 45], phases: LANDS },
  'a take-off whose first report from the air has no height and no course': {
    truth: takeOff(5),
    span: [-45, 70],
    change: ({ time }) => (time > 28 && time <= 38 ? { onGround: false, height: 0, track: null, fpm: null } : {}),
    phases: TAKES_OFF,
  },
  'a landing whose heights are 60 m too high': {
    truth: HARD,
    span: [-100, 45],
    change: ({ height }) => (height ? { height: height + 60 } : {}),
    phases: LANDS,
  },
  'an unknown light aircraft that takes off slowly': {
    truth: lightTakeOff,
    model: 'BE58',
    scheduled: 'departure',
    span: [-45, 70],
    phases: TAKES_OFF,
  },
  'a take-off that no board lists, 5 m beside the centre line': {
    truth: takeOff(30),
    span: [-70, 70],
    change: () => ({ right: 5 }),
    phases: TAKES_OFF,
  },
  'the same without speeds': {
    truth: takeOff(30),
    span: [-70, 70],
    change: ({ onGround }) => ({ right: 5, ...(onGround && { kmh: null }) }),
    phases: TAKES_OFF,
  },
  'the same with a ground flag that goes early': {
    truth: takeOff(30),
    span: [-70, 70],
    change: (fix) => ({ right: 5, ...flagsAbove(170)(fix) }),
    phases: TAKES_OFF,
  },
  'an approach with one wrong ground flag': {
    truth: HARD,
    span: [-100, 45],
    change: ({ time }) => (time > -40 && time <= -30 ? { onGround: true, height: 0, fpm: null } : {}),
    phases: LANDS,
  },
  'a landing that is reported elsewhere once, twice in a row, and on the runway': {
    truth: HARD,
    span: [-100, 45],
    change: ({ time }) =>
      [-80, -50, -40, 20].some((from) => time >= from && time < from + EVERY_S) ? { right: 1700 } : {},
    phases: LANDS,
  },
  'a landing whose speed and course stay as they were in the air': {
    truth: landing([-120, 72], [2, 72], [35, 12], [200, 12]),
    span: [-100, 45],
    change: ({ onGround }) => (onGround ? { kmh: 72 * 3.6, track: 0 } : {}),
    phases: LANDS,
  },
  'a landing that the board lists now and then': {
    truth: HARD,
    scheduled: 'arrival',
    isListed,
    span: [-100, 45],
    phases: LANDS,
  },
  'a take-off that the board lists now and then': {
    truth: takeOff(5),
    scheduled: 'departure',
    isListed,
    span: [-45, 70],
    phases: TAKES_OFF,
  },
};

let play: ReturnType<typeof openRunway>;
beforeAll(() => {
  play = openRunway('RCTP', '05L');
});

const worstOf = (looks: readonly { offM: number }[]) => Math.max(...looks.map(({ offM }) => offM));

test.each(Object.entries(CASES))(
  '%s is drawn at its true position',
  async (_name, { span: [from, to], change, phases, ...known }) => {
    for (const offset of OFFSETS_S) {
      const fixes = report(known.truth, from + offset, to + 45, change);
      const [drawn] = await play([{ ...known, fixes }], to);
      expect(drawn.faults).toEqual([]);
      expect(worstOf(drawn.looks)).toBeLessThan(60);
      expect(drawn.phases.slice(-phases.length)).toEqual(phases);
      // The wheels are on the ground for the true time, give or take some seconds, and always while the reports say so.
      const down = fixes.filter(({ onGround, time }) => onGround && !known.truth(time).height).map(({ time }) => time);
      for (const { time, ground } of drawn.looks) {
        const [before, after] = [-8, 8].map((seconds) => !known.truth(time + seconds).height);
        if (before === after) expect(ground, `at ${time.toFixed(1)} s`).toBe(before);
        if (time > down[0] + 0.5 && time < down[down.length - 1]) expect(ground, `at ${time.toFixed(1)} s`).toBe(true);
      }
    }
  },
);

test('an aircraft whose ground flag ends long before take-off accelerates evenly', async () => {
  const covered = covering([-60, 0], [-19, 0], [-14.5, 11.6], [0, 49.6], [15.5, 80], [100, 83]);
  const truth: Truth = (time) => ({ along: 90 + covered(time), height: Math.max(0, time - 15.5) * 12 });
  const times = [-34, -19.1, -14.5, 0, 15.5, 31.6, 45.2, 60, 75]; // as reported for a Boeing 737
  const fixes = times.flatMap((time) => report(truth, time, time, () => ({ onGround: time < 0 })));
  const [{ looks, faults }] = await play([{ truth, fixes }], 40);
  const changes = looks.slice(2).map(({ speed }, index) => Math.abs(speed - looks[index + 1].speed));
  expect(faults).toEqual([]);
  expect(Math.max(...changes)).toBeLessThan(3);
});

test('an aircraft that leaves the mapped lines does not hold up the one behind it', async () => {
  // Both taxi along the runway. The one ahead turns off over ground where the map has no line.
  const taxiing =
    (start: number, leavesAt: number): Truth =>
    (time) => ({
      along: start + 8 * time,
      right: PARALLEL_M - Math.min(70, Math.max(0, time - leavesAt) * 4),
    });
  for (const offset of OFFSETS_S) {
    const aircraft = [taxiing(650, 20), taxiing(500, Infinity)].map((truth) => ({
      truth,
      fixes: report(truth, offset, 130),
    }));
    for (const { looks, faults } of await play(aircraft, 80)) {
      expect(faults).toEqual([]);
      expect(worstOf(looks)).toBeLessThan(60);
    }
  }
});

test('an ATR whose reports end during its landing roll at Kaohsiung leaves the runway without swinging back', async () => {
  const playKaohsiung = openRunway('RCKH', '09');
  const truth = landing([-120, 55], [2, 55], [19, 12], [200, 12]);
  for (const last of [-5, 4, 8, 12, 16, 22, 30]) {
    const [{ looks, phases, faults }] = await playKaohsiung(
      [{ truth, model: 'AT76', fixes: report(truth, last - 100, last) }],
      190,
    );
    expect(faults).toEqual([]);
    expect(phases.slice(0, 6)).toEqual([...LANDS, 'exit', 'taxi']);
    // The runway runs along +x, and its edge is south of z = 20 at every exit.
    const onRunway = looks.filter(({ time, place }) => time > 0 && place.z < 20);
    expect(Math.min(...onRunway.map(({ yaw }) => Math.cos(yaw))), `last report at ${last} s`).toBeGreaterThan(-0.1);
  }
});
