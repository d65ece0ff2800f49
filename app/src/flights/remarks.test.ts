import { expect, test } from 'vitest';
import { boardingStage, isBoardingClosed } from './remarks';

test.each([
  ['尚未登機', undefined, false],
  ['已登機', undefined, false],
  ['Not boarding yet', undefined, false],
  ['最後登機', 'final', false],
  ['最後召集FINAL CALL', 'final', false],
  ['FINAL CALL', 'final', false],
  [' 登機 ', 'boarding', false],
  ['Boarding', 'boarding', false],
  ['登機已截止', undefined, true],
  ['已飛', undefined, true],
  ['Cancelled', undefined, true],
  ['準時', undefined, false],
  ['', undefined, false],
])('reads the remark "%s" as boarding stage %s, closed %s', (remark, stage, closed) => {
  expect(boardingStage(remark)).toBe(stage);
  expect(isBoardingClosed({ remark })).toBe(closed);
});
