/**
 * The landmarks that have a model of their own, in the order of taipei-landmark-sites.json. All other sites in that
 * file are background towers.
 */
// biome-ignore format: one long list
export const MODELLED_LANDMARKS = [
  'beimen', 'ximen-red-house', 'ximen-new-world', 'ximen-wannian', 'nishi-honganji-base', 'nishi-honganji-belfry',
  'taipei-dome', 'small-arena', 'taipei-stadium', 'sun-yat-sen', 'cks-memorial', 'national-theater', 'concert-hall',
  'taipei-post', 'zhongshan-hall', 'city-hall', 'city-council', 'civic-square', 'twtc-one', 'ticc', 'grand-hyatt',
  'twtc-trade-tower', 'longshan', 'astronomy', 'science-center', 'fine-arts', 'songshan-cultural', 'palace-museum',
  'presidential-office', 'fubon-a25', 'xingtian', 'far-eastern', 'sky-tower', 'four-seasons', 'green-ring',
  'cathay-landmark', 'wanhua-station', 'songshan-station',
] as const;

export type ModelledLandmarkId = (typeof MODELLED_LANDMARKS)[number];
