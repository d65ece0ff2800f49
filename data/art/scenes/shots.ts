/*
 * Describes, as data, the scenes behind the app's pictures. A shot sets up one airport with its
 * light, sun, props and aircraft, and lists pictures with a camera view each, so pictures of one
 * shot share everything but the camera. The loading, home and train shots are written out by hand,
 * while the trips and airport shots are generated by mapping over the names of the lights. The
 * groups are private to the module and leave it only through the joined list `shots`.
 */
import { terminalToScene } from '../../../app/src/airports/taoyuan/terminals/terminal-frames';
import type { AirportCode } from '../../../app/src/core/capabilities';
import {
  backdropPicture,
  expressTrain,
  homeHero,
  loadingPicture,
  type Picture,
  tilePicture,
  tripsHero,
} from '../picture-list';
import type { ExtraAircraft, Parking } from './airport-set';
import type { LightName } from './light';
import type { PropName } from './props/index';

/**
 * Scene coordinates with `y` as the height. Stands and extra aircraft use [x, z] pairs instead,
 * and such an aircraft gets its height from a separate `y`.
 */
type Point = [x: number, y: number, z: number];
/**
 * The camera stands at `from` and looks at `to`. Each portrait loading view has a wider angle than
 * the landscape view of its shot, such as 70 instead of 46 degrees for `metro`.
 */
export type View = { from: Point; to: Point; fovDeg: number };

export type Shot = {
  name: string;
  airport: AirportCode;
  light: LightName;
  /** Whether the airport's lamps are on. Defaults to on at night. */
  lamps?: boolean;
  /** The sun's direction in the scene: 0 is +x, 90 is +z. */
  sunAzimuthDeg: number;
  /** Shadows are drawn around this point. Defaults to the target of the view. */
  focus?: Point;
  /**
   * How far shadows extend around `focus`. The two belong together: in `spotters` the camera's
   * target is about 141 m from the prop, beyond the reach of 100, so that shot sets `focus` to the
   * prop itself.
   */
  shadowReachM?: number;
  /** Aircraft at the stands. By default, aircraft are parked at the stands nearest to the target of the view. */
  parked?: Parking;
  /** Aircraft in addition to those at the stands. */
  aircraft?: readonly ExtraAircraft[];
  /**
   * The viaduct is listed without `at`, because `buildViaduct` already positions its group in
   * scene coordinates.
   */
  props?: readonly { name: PropName; at?: Point; yawDeg?: number }[];
  pictures: readonly { picture: Picture; view: View }[];
};

/**
 * Needed because leaving out `parked` fills the stands near the target. With a count of 0, the
 * position in `near` has no effect.
 */
const NO_PARKED_AIRCRAFT: Parking = { near: [0, 0], count: 0 };

/**
 * Converts a point from Terminal 3's own frame to the scene. Only x and z are transformed, and the
 * height passes through unchanged. The check-in hall and its cameras all go through here, so they
 * keep their places relative to each other; the hall's `yawDeg` does not.
 */
const fromTerminal3 = ([x, y, z]: Point): Point => {
  const [sceneX, sceneZ] = terminalToScene('T3', x, z);
  return [sceneX, y, sceneZ];
};

/**
 * The duty-free views and the aircraft outside are written as separate numbers, so moving the shop
 * means moving them too. Both cameras are at height 6, which is 1.8 above this point.
 */
const SHOP: Point = [1090, 4.2, -425];
/**
 * Serves as both the position of the prop and the camera of the landscape view. The portrait
 * camera repeats the numbers with z shifted by 0.45, so it has to be changed along with this.
 */
const COCKPIT: Point = [2020, 6, -855];

// Loading screens: seven moments of a journey, all at sunset. They show the way to the airport, the terminal, the
// apron, and the runway from outside the fence.
const loadingShots: readonly Shot[] = [
  {
    name: 'metro',
    airport: 'RCTP',
    light: 'sunset',
    sunAzimuthDeg: 235,
    parked: NO_PARKED_AIRCRAFT,
    shadowReachM: 160,
    props: [{ name: 'viaduct' }],
    pictures: [
      {
        picture: loadingPicture('metro', 'landscape'),
        view: { from: [3330, 14.6, 1026], to: [3240, 16, 940], fovDeg: 46 },
      },
      {
        picture: loadingPicture('metro', 'portrait'),
        view: { from: [3331, 14.4, 1027], to: [3236, 2, 972], fovDeg: 70 },
      },
    ],
  },
  {
    name: 'check-in',
    airport: 'RCTP',
    light: 'sunset',
    lamps: true,
    sunAzimuthDeg: 200,
    parked: NO_PARKED_AIRCRAFT,
    props: [{ name: 'departuresHall', at: fromTerminal3([30, 21.33, 28]), yawDeg: -43 }],
    pictures: [
      {
        picture: loadingPicture('check-in', 'landscape'),
        view: { from: fromTerminal3([48, 23.2, 45]), to: fromTerminal3([-20, 26.5, -20]), fovDeg: 56 },
      },
      {
        picture: loadingPicture('check-in', 'portrait'),
        view: { from: fromTerminal3([48, 23.2, 45]), to: fromTerminal3([-20, 16, -20]), fovDeg: 70 },
      },
    ],
  },
  {
    name: 'duty-free',
    airport: 'RCTP',
    light: 'sunset',
    sunAzimuthDeg: 230,
    parked: NO_PARKED_AIRCRAFT,
    shadowReachM: 80,
    props: [{ name: 'shop', at: SHOP, yawDeg: 90 }],
    aircraft: [{ type: 'A359', iata: 'CI', at: [1068, -484], headingDeg: 10 }],
    pictures: [
      {
        picture: loadingPicture('duty-free', 'landscape'),
        view: { from: [1087, 6, -411.5], to: [1090, 6.4, -440], fovDeg: 52 },
      },
      {
        picture: loadingPicture('duty-free', 'portrait'),
        view: { from: [1087, 6, -411.5], to: [1086, 2.6, -440], fovDeg: 66 },
      },
    ],
  },
  {
    name: 'gate',
    airport: 'RCTP',
    light: 'sunset',
    lamps: true,
    sunAzimuthDeg: 200,
    parked: { near: [1020, -330], count: 8 },
    shadowReachM: 160,
    pictures: [
      {
        picture: loadingPicture('gate', 'landscape'),
        view: { from: [1078, 2.4, -364], to: [985, 17, -320], fovDeg: 44 },
      },
      {
        picture: loadingPicture('gate', 'portrait'),
        view: { from: [1078, 2.4, -364], to: [979, -5, -333], fovDeg: 62 },
      },
    ],
  },
  {
    name: 'cockpit',
    airport: 'RCTP',
    light: 'sunset',
    lamps: true,
    sunAzimuthDeg: 192,
    parked: NO_PARKED_AIRCRAFT,
    props: [{ name: 'cockpit', at: COCKPIT, yawDeg: -175.9 }],
    pictures: [
      {
        picture: loadingPicture('cockpit', 'landscape'),
        view: { from: COCKPIT, to: [1000, -60, -773], fovDeg: 60 },
      },
      {
        picture: loadingPicture('cockpit', 'portrait'),
        view: { from: [2020, 6, -854.55], to: [1000, -270, -772], fovDeg: 78 },
      },
    ],
  },
  {
    name: 'tower',
    airport: 'RCTP',
    light: 'sunset',
    lamps: true,
    sunAzimuthDeg: 165,
    parked: { near: [200, 200], count: 8 },
    aircraft: [{ type: 'A21N', iata: 'CI', at: [-60, 330], y: 190, headingDeg: 176, pitchDeg: 9, gear: 0 }],
    pictures: [
      {
        picture: loadingPicture('tower', 'landscape'),
        view: { from: [438, 19, -178], to: [268, 50, -58], fovDeg: 46 },
      },
      { picture: loadingPicture('tower', 'portrait'), view: { from: [438, 19, -178], to: [308, 22, -76], fovDeg: 62 } },
    ],
  },
  {
    name: 'spotters',
    airport: 'RCTP',
    light: 'sunset',
    sunAzimuthDeg: 40,
    parked: NO_PARKED_AIRCRAFT,
    shadowReachM: 100,
    focus: [-1893, 0, 712],
    props: [{ name: 'spotters', at: [-1893, 0, 712], yawDeg: -80 }],
    aircraft: [{ type: 'B789', iata: 'JX', at: [-1858, 850], y: 36, headingDeg: -4, pitchDeg: 4 }],
    pictures: [
      {
        picture: loadingPicture('spotters', 'landscape'),
        view: { from: [-1898, 1.9, 702], to: [-1864, 14, 850], fovDeg: 50 },
      },
      {
        picture: loadingPicture('spotters', 'portrait'),
        view: { from: [-1897, 1.9, 702], to: [-1862, -4, 850], fovDeg: 64 },
      },
    ],
  },
];

// The four airports, each seen from above its apron. Each is shown by day and at night.
const airports: Record<AirportCode, { view: View; sunAzimuthDeg: number; parked: Parking }> = {
  RCTP: {
    view: { from: [1150, 120, -640], to: [560, 0, -120], fovDeg: 36 },
    sunAzimuthDeg: -60,
    parked: { near: [800, -300], count: 22 },
  },
  RCSS: {
    view: { from: [-150, 55, 320], to: [-10, 26, 640], fovDeg: 36 },
    sunAzimuthDeg: -60,
    parked: { near: [-50, 520], count: 22 },
  },
  RCKH: {
    view: { from: [-720, 68, 265], to: [-1010, 8, 490], fovDeg: 34 },
    sunAzimuthDeg: -60,
    parked: { near: [-850, 460], count: 22 },
  },
  RCMQ: {
    view: { from: [1300, 42, 2115], to: [1090, 6, 2200], fovDeg: 36 },
    sunAzimuthDeg: -60,
    parked: { near: [1060, 2160], count: 16 },
  },
};

/**
 * Makes eight shots, two for each airport, with names such as `RCTP-day`. The backdrop has the
 * same camera position and target as the tile, but its angle of 28 degrees is narrower than the 34
 * or 36 of the tiles, so it shows a smaller part of the scene.
 */
const airportShots = Object.entries(airports).flatMap(([icao, { view, sunAzimuthDeg, parked }]) =>
  (['day', 'night'] as const).map((light): Shot => {
    // `Object.entries` types its keys as plain strings. The cast holds because `airports` is a
    // record keyed by `AirportCode`.
    const airport = icao as AirportCode;
    return {
      name: `${icao}-${light}`,
      airport,
      light,
      sunAzimuthDeg,
      parked,
      shadowReachM: 600,
      pictures: [
        { picture: tilePicture(airport, light), view },
        { picture: backdropPicture(airport, light), view: { ...view, fovDeg: 28 } },
      ],
    };
  }),
);

/**
 * The three shots differ only in light and sun direction, so the aircraft keeps its place in the
 * picture. The camera is about 67 m from the aircraft's position and 10 m above it; moving one
 * without the other changes the framing.
 */
const tripsPageShots = (['day', 'sunset', 'night'] as const).map((light): Shot => {
  return {
    name: `trips-${light}`,
    airport: 'RCTP',
    light,
    sunAzimuthDeg: light === 'sunset' ? 205 : 130,
    parked: NO_PARKED_AIRCRAFT,
    shadowReachM: 100,
    aircraft: [{ type: 'A21N', iata: 'JX', at: [2600, -2600], y: 640, headingDeg: 196, pitchDeg: 7, gear: 0 }],
    pictures: [{ picture: tripsHero(light), view: { from: [2630, 650, -2541], to: [2592, 628, -2610], fovDeg: 42 } }],
  };
});

/**
 * `lamps` is set because the default turns them on only at night. The target lies below the ground
 * at −1.4, which tilts the camera down and puts the aircraft higher in the picture.
 */
const homeShot: Shot = {
  name: 'home',
  airport: 'RCTP',
  light: 'sunset',
  lamps: true,
  sunAzimuthDeg: 258,
  parked: NO_PARKED_AIRCRAFT,
  shadowReachM: 80,
  aircraft: [{ type: 'B789', iata: 'BR', at: [700, -440], headingDeg: 0 }],
  pictures: [{ picture: homeHero, view: { from: [748, 4.6, -488], to: [726, -1.4, -440], fovDeg: 34 } }],
};

/**
 * The view depends on `TRAIN_AT_M` in the viaduct: 640 m along the line, on the train's track, is
 * about x 3305, z 1008, some 6 m from the target. With an angle of only 13 degrees, a small shift
 * of the train moves it noticeably in the picture.
 */
const trainShot: Shot = {
  name: 'train',
  airport: 'RCTP',
  light: 'day',
  sunAzimuthDeg: 10,
  parked: NO_PARKED_AIRCRAFT,
  shadowReachM: 120,
  props: [{ name: 'viaduct' }],
  pictures: [{ picture: expressTrain, view: { from: [3353.4, 16.6, 980.7], to: [3300.3, 14.4, 1004], fovDeg: 13 } }],
};

export const shots: readonly Shot[] = [...loadingShots, trainShot, ...tripsPageShots, homeShot, ...airportShots];
