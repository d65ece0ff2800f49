/*
 * Holds the outlines of a sports park, its stadium and its playing fields as plain data. The list
 * is handed to the landmark builder together with the terrain height function, so the outlines
 * carry no heights of their own. One pitch outline is used twice, as part of the stadium and as a
 * grass field in its own right.
 */
import type { PlanPoint, Polyline } from '../../../core/plan';

/**
 * One outlined area. Areas may lie inside each other: the stadium's outline runs about 11 m
 * outside its pitch, for example at (-7708.4, 4827.1) against (-7701, 4835.2).
 */
type SportsGround = {
  kind: 'park' | 'stadium' | 'field';
  /**
   * Unique within the list. The basketball courts share one name, so only the id tells them apart.
   */
  id: string;
  name: string;
  /**
   * Corners as x and z. The first corner is not repeated at the end. The two fan-shaped fields
   * start at the corner where the foul lines meet, with radii of about 84 m and 66 m. The
   * basketball courts are rectangles of 28 by 15 m, set 31 m apart along their long side, which
   * leaves 3 m between them.
   */
  points: Polyline;
  /**
   * Set only for the stadium. It is the same array as the outline of the grass field at the end of
   * the list, so a change to PITCH moves both.
   */
  pitch?: Polyline;
  /**
   * Only the field that reuses the stadium's pitch is marked as grass.
   */
  surface: 'grass' | '';
  /** The place that the user selects by tapping the ground. */
  place?: { id: string };
};

// The park's outline is mapped, except for its edge along the road, which is moved off the pavement. The sports grounds
// inside it are drawn by hand around home plate at (-7635, 4909), with 99 m to the foul poles and 122 m to centre
// field.
const PITCH: PlanPoint[] = [
  [-7701, 4835.2],
  [-7694.1, 4822.5],
  [-7684.7, 4810.9],
  [-7672.9, 4801],
  [-7659.2, 4793.5],
  [-7644.1, 4788.7],
  [-7628.3, 4787.2],
  [-7612.7, 4790.4],
  [-7598.2, 4796.8],
  [-7585.5, 4805.9],
  [-7574.9, 4816.9],
  [-7566.7, 4829.5],
  [-7561.2, 4843],
  [-7555.5, 4847.3],
  [-7583.5, 4883.8],
  [-7602.8, 4906.8],
  [-7615.7, 4922.1],
  [-7636, 4928],
  [-7655.6, 4919.9],
  [-7666.7, 4903.2],
  [-7683.4, 4878.3],
  [-7707.3, 4838.9],
];

/** The sports park at Qingpu with its baseball stadium, in scene metres. */
export const taoyuanSportsParkFeatures: SportsGround[] = [
  {
    kind: 'park',
    id: 'QINGPU-PARK',
    name: '青埔運動公園',
    surface: '',
    points: [
      [-7461.2, 4786.8],
      [-7463.7, 4780.2],
      [-7599.2, 4701.2],
      [-7665.7, 4651.1],
      [-7677.9, 4646.6],
      [-7707.1, 4647.6],
      [-7751.9, 4650.5],
      [-7787.4, 4656.2],
      [-7805.5, 4662.3],
      [-7834.3, 4677.1],
      [-7871.1, 4698.9],
      [-7948.7, 4767.7],
      [-7949.4, 4774],
      [-7755.5, 4925.6],
      [-7649.8, 4996],
      [-7603.3, 4987.1],
      [-7594, 4984.7],
    ],
  },
  {
    kind: 'stadium',
    id: 'QINGPU-STADIUM',
    name: '樂天桃園棒球場',
    surface: '',
    place: { id: 'PLACE-STADIUM' },
    pitch: PITCH,
    points: [
      [-7708.4, 4827.1],
      [-7700.3, 4813.4],
      [-7689.6, 4801.1],
      [-7676.5, 4790.7],
      [-7661.5, 4782.7],
      [-7645, 4777.7],
      [-7627.7, 4776.2],
      [-7610.7, 4779.6],
      [-7594.8, 4786.4],
      [-7580.7, 4796],
      [-7568.8, 4807.7],
      [-7559.5, 4821.1],
      [-7553.1, 4835.6],
      [-7539.8, 4854.2],
      [-7554, 4893.4],
      [-7574.1, 4930.4],
      [-7601.4, 4952.9],
      [-7637.9, 4960.9],
      [-7673.3, 4949],
      [-7697.9, 4923.6],
      [-7713.8, 4884.6],
      [-7723.6, 4844],
    ],
  },
  {
    kind: 'field',
    id: 'QINGPU-BASEBALL',
    name: '青埔運動公園棒球場',
    surface: '',
    points: [
      [-7800, 4838],
      [-7870.4, 4792.3],
      [-7856.2, 4775.6],
      [-7838.1, 4763.2],
      [-7817.5, 4755.8],
      [-7795.6, 4754.1],
      [-7774, 4758.1],
      [-7754.3, 4767.6],
    ],
  },
  {
    kind: 'field',
    id: 'QINGPU-SOFTBALL',
    name: '樂天桃猿壘球場',
    surface: '',
    points: [
      [-7690, 4757],
      [-7725.9, 4701.6],
      [-7710.4, 4694.2],
      [-7693.5, 4691.1],
      [-7676.3, 4692.4],
      [-7660, 4698.2],
      [-7645.8, 4708],
      [-7634.6, 4721.1],
    ],
  },
  {
    kind: 'field',
    id: 'QINGPU-BASKETBALL-1',
    name: 'basketball',
    surface: '',
    points: [
      [-7891.7, 4791.6],
      [-7869.6, 4808.9],
      [-7878.9, 4820.7],
      [-7900.9, 4803.4],
    ],
  },
  {
    kind: 'field',
    id: 'QINGPU-BASKETBALL-2',
    name: 'basketball',
    surface: '',
    points: [
      [-7867.3, 4810.8],
      [-7845.2, 4828],
      [-7854.5, 4839.8],
      [-7876.5, 4822.6],
    ],
  },
  {
    kind: 'field',
    id: 'QINGPU-BASKETBALL-3',
    name: 'basketball',
    surface: '',
    points: [
      [-7842.9, 4829.9],
      [-7820.8, 4847.2],
      [-7830.1, 4859],
      [-7852.1, 4841.7],
    ],
  },
  {
    kind: 'field',
    id: 'QINGPU-BASKETBALL-4',
    name: 'basketball',
    surface: '',
    points: [
      [-7818.5, 4849],
      [-7796.4, 4866.3],
      [-7805.7, 4878.1],
      [-7827.7, 4860.8],
    ],
  },
  { kind: 'field', id: 'QINGPU-PITCH', name: 'baseball', surface: 'grass', points: PITCH },
];
