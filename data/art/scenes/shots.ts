import { terminalToScene } from '../../../app/src/airports/taoyuan/terminal-frames';
import type { AirportCode } from '../../../app/src/scene/capabilities';
import { backdropPicture, homeHero, loadingPicture, type Picture, tilePicture, tripsHero } from '../picture-list';
import type { Guest, Parking } from './airport-set';
import type { LightName } from './light';
import type { PropName } from './props/index';

type Point = [x: number, y: number, z: number];
export type View = { from: Point; to: Point; fovDeg: number };

export type Shot = {
  name: string;
  airport: AirportCode;
  light: LightName;
  /** The airport's lamps; on at night by default. */
  lamps?: boolean;
  /** Where the sun stands in the scene: 0 is +x, 90 is +z. */
  sunAzimuthDeg: number;
  /** What shadows are sharpest around; by default the target of the view. */
  focus?: Point;
  shadowReachM?: number;
  /** Aircraft at the stands; by default those nearest to the target of the view. */
  parked?: Parking;
  /** Single aircraft besides those at the stands. */
  aircraft?: readonly Guest[];
  props?: readonly { name: PropName; at?: Point; yawDeg?: number }[];
  pictures: readonly { picture: Picture; view: View }[];
};

const NOBODY: Parking = { near: [0, 0], count: 0 };

const inT3 = ([x, y, z]: Point): Point => {
  const [sceneX, sceneZ] = terminalToScene('T3', x, z);
  return [sceneX, y, sceneZ];
};

const SHOP: Point = [1090, 8, -425];
const COCKPIT: Point = [2020, 6, -855];

// Seven moments of a journey, all at sunset: on the way, inside, on the apron and from outside.
const loadingShots: readonly Shot[] = [
  {
    name: 'metro',
    airport: 'RCTP',
    light: 'sunset',
    sunAzimuthDeg: 235,
    parked: NOBODY,
    shadowReachM: 160,
    props: [{ name: 'viaduct' }],
    pictures: [
      {
        picture: loadingPicture('metro', 'landscape'),
        view: { from: [3330, 14.6, 1026], to: [3240, 16, 940], fovDeg: 46 },
      },
      {
        picture: loadingPicture('metro', 'portrait'),
        view: { from: [3328, 14.4, 1022], to: [3272, 18, 940], fovDeg: 68 },
      },
    ],
  },
  {
    name: 'check-in',
    airport: 'RCTP',
    light: 'sunset',
    lamps: true,
    sunAzimuthDeg: 200,
    parked: NOBODY,
    props: [{ name: 'departuresHall', at: inT3([30, 21.33, 28]), yawDeg: -43 }],
    pictures: [
      {
        picture: loadingPicture('check-in', 'landscape'),
        view: { from: inT3([48, 23.2, 45]), to: inT3([-20, 26.5, -20]), fovDeg: 56 },
      },
      {
        picture: loadingPicture('check-in', 'portrait'),
        view: { from: inT3([48, 23.2, 45]), to: inT3([-20, 28, -20]), fovDeg: 74 },
      },
    ],
  },
  {
    name: 'duty-free',
    airport: 'RCTP',
    light: 'sunset',
    sunAzimuthDeg: 230,
    parked: NOBODY,
    shadowReachM: 80,
    props: [{ name: 'shop', at: SHOP, yawDeg: 90 }],
    aircraft: [{ type: 'A359', iata: 'CI', at: [1066, -478], headingDeg: 14 }],
    pictures: [
      {
        picture: loadingPicture('duty-free', 'landscape'),
        view: { from: [1086, 9.8, -411.5], to: [1091, 10.1, -440], fovDeg: 52 },
      },
      {
        picture: loadingPicture('duty-free', 'portrait'),
        view: { from: [1087, 9.8, -411.5], to: [1091, 10.4, -440], fovDeg: 66 },
      },
    ],
  },
  {
    name: 'gate',
    airport: 'RCTP',
    light: 'sunset',
    lamps: true,
    sunAzimuthDeg: 160,
    parked: { near: [1020, -330], count: 8 },
    shadowReachM: 160,
    pictures: [
      {
        picture: loadingPicture('gate', 'landscape'),
        view: { from: [1062, 3.2, -352], to: [1018, 8, -312], fovDeg: 46 },
      },
      {
        picture: loadingPicture('gate', 'portrait'),
        view: { from: [1062, 3.2, -352], to: [1018, 12, -312], fovDeg: 66 },
      },
    ],
  },
  {
    name: 'cockpit',
    airport: 'RCTP',
    light: 'sunset',
    lamps: true,
    sunAzimuthDeg: 192,
    parked: NOBODY,
    props: [{ name: 'cockpit', at: COCKPIT, yawDeg: -175.9 }],
    pictures: [
      {
        picture: loadingPicture('cockpit', 'landscape'),
        view: { from: COCKPIT, to: [1000, -60, -773], fovDeg: 60 },
      },
      { picture: loadingPicture('cockpit', 'portrait'), view: { from: COCKPIT, to: [1000, -60, -773], fovDeg: 76 } },
    ],
  },
  {
    name: 'tower',
    airport: 'RCTP',
    light: 'sunset',
    lamps: true,
    sunAzimuthDeg: 225,
    parked: { near: [313, -250], count: 8 },
    aircraft: [{ type: 'A21N', iata: 'CI', at: [60, -560], y: 150, headingDeg: 176, pitchDeg: 9, gear: 0 }],
    pictures: [
      {
        picture: loadingPicture('tower', 'landscape'),
        view: { from: [412, 22, 8], to: [268, 49, -130], fovDeg: 46 },
      },
      { picture: loadingPicture('tower', 'portrait'), view: { from: [412, 22, 8], to: [306, 46, -90], fovDeg: 62 } },
    ],
  },
  {
    name: 'spotters',
    airport: 'RCTP',
    light: 'sunset',
    sunAzimuthDeg: 40,
    parked: NOBODY,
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
        view: { from: [-1897, 1.9, 702], to: [-1862, 25, 850], fovDeg: 62 },
      },
    ],
  },
];

// The four airports from the same height and under the same sky, the runway in front.
const airports: Record<AirportCode, { view: View; sunAzimuthDeg: number; parked: Parking }> = {
  RCTP: {
    view: { from: [1150, 120, -640], to: [560, 0, -120], fovDeg: 36 },
    sunAzimuthDeg: -60,
    parked: { near: [800, -300], count: 22 },
  },
  RCSS: {
    view: { from: [420, 120, 170], to: [-110, 0, 560], fovDeg: 36 },
    sunAzimuthDeg: -60,
    parked: { near: [-50, 520], count: 22 },
  },
  RCKH: {
    view: { from: [-380, 120, 120], to: [-880, 0, 520], fovDeg: 36 },
    sunAzimuthDeg: -60,
    parked: { near: [-850, 460], count: 22 },
  },
  RCMQ: {
    view: { from: [1430, 110, 1880], to: [1000, 0, 2190], fovDeg: 36 },
    sunAzimuthDeg: -60,
    parked: { near: [1060, 2160], count: 16 },
  },
};

const airportShots = Object.entries(airports).flatMap(([icao, { view, sunAzimuthDeg, parked }]) =>
  (['day', 'night'] as const).map((light): Shot => {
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

const tripsShots = (['day', 'sunset', 'night'] as const).map((light): Shot => {
  return {
    name: `trips-${light}`,
    airport: 'RCTP',
    light,
    sunAzimuthDeg: 215,
    parked: NOBODY,
    shadowReachM: 100,
    aircraft: [{ type: 'A21N', iata: 'JX', at: [2600, -2600], y: 640, headingDeg: 200, pitchDeg: 6, gear: 0 }],
    pictures: [{ picture: tripsHero(light), view: { from: [2660, 662, -2560], to: [2590, 636, -2612], fovDeg: 40 } }],
  };
});

const homeShot: Shot = {
  name: 'home',
  airport: 'RCTP',
  light: 'day',
  sunAzimuthDeg: 250,
  parked: NOBODY,
  shadowReachM: 80,
  aircraft: [{ type: 'B789', iata: 'JX', at: [700, -520], headingDeg: 180 }],
  pictures: [{ picture: homeHero, view: { from: [668, 5.2, -566], to: [679, 8, -520], fovDeg: 34 } }],
};

export const shots: readonly Shot[] = [...loadingShots, ...tripsShots, homeShot, ...airportShots];
