/*
 * Connects the id of a landmark to the function that models it. The caller supplies the builder,
 * the frame of one outline and the group, and `buildTaipeiLandmarkModel` looks up the id and hands
 * these on unchanged. The chosen model then adds its shapes to the builder. The dispatcher itself
 * doesn't call the builder's `flush`, the step that turns collected shapes into meshes.
 */
import type { Object3D } from 'three';
import { fineArts, palaceMuseum } from './heritage/art-museums';
import { cksMemorial } from './heritage/cks-memorial';
import { concertHall, nationalTheater } from './heritage/national-halls';
import { nishiHonganjiBase, nishiHonganjiBelfry } from './heritage/nishi-honganji';
import { beimen } from './heritage/north-gate';
import { taipeiPost } from './heritage/post-office';
import { presidentialOffice } from './heritage/presidential-office';
import { ximenRedHouse } from './heritage/red-house';
import { astronomy, scienceCenter } from './heritage/science-museums';
import { sunYatSen } from './heritage/sun-yat-sen';
import { longshan, xingtian } from './heritage/temples';
import { songshanCultural } from './heritage/tobacco-factory';
import { ximenNewWorld, ximenWannian } from './heritage/ximen-blocks';
import { zhongshanHall } from './heritage/zhongshan-hall';
import type { FootprintFrame, LandmarkModel, LandmarkShapeBuilder } from './kit';
import { cityCouncil, cityHall, civicSquare } from './modern/city-government';
import { twtcOne } from './modern/exhibition-hall';
import { farEastern } from './modern/far-eastern';
import { skyTower } from './modern/sky-tower';
import { smallArena } from './modern/small-arena';
import { taipeiStadium } from './modern/stadium';
import { songshanStation, wanhuaStation } from './modern/stations';
import { taipeiDome } from './modern/taipei-dome';
import { grandHyatt, ticc, twtcTradeTower } from './modern/trade-centre';
import { cathayLandmark, fourSeasons, fubonA25, greenRing } from './modern/xinyi-towers';
import type { ModelledLandmarkId } from './site-ids';

/**
 * The two types do different jobs. `satisfies` makes the compiler reject a missing or unknown
 * landmark id, so a new id needs an entry here. The annotation `Record<string, …>` allows a lookup
 * with any string, but then the compiler no longer notices ids that aren't in the table.
 */
const MODELS: Record<string, LandmarkModel> = {
  beimen,
  'ximen-red-house': ximenRedHouse,
  'ximen-new-world': ximenNewWorld,
  'ximen-wannian': ximenWannian,
  'nishi-honganji-base': nishiHonganjiBase,
  'nishi-honganji-belfry': nishiHonganjiBelfry,
  'taipei-dome': taipeiDome,
  'small-arena': smallArena,
  'taipei-stadium': taipeiStadium,
  'sun-yat-sen': sunYatSen,
  'cks-memorial': cksMemorial,
  'national-theater': nationalTheater,
  'concert-hall': concertHall,
  'taipei-post': taipeiPost,
  'zhongshan-hall': zhongshanHall,
  'city-hall': cityHall,
  'city-council': cityCouncil,
  'civic-square': civicSquare,
  'twtc-one': twtcOne,
  ticc,
  'grand-hyatt': grandHyatt,
  'twtc-trade-tower': twtcTradeTower,
  longshan,
  astronomy,
  'science-center': scienceCenter,
  'fine-arts': fineArts,
  'songshan-cultural': songshanCultural,
  'palace-museum': palaceMuseum,
  'presidential-office': presidentialOffice,
  'fubon-a25': fubonA25,
  xingtian,
  'far-eastern': farEastern,
  'sky-tower': skyTower,
  'four-seasons': fourSeasons,
  'green-ring': greenRing,
  'cathay-landmark': cathayLandmark,
  'wanhua-station': wanhuaStation,
  'songshan-station': songshanStation,
} satisfies Record<ModelledLandmarkId, LandmarkModel>;

/** Builds the model for one outline of a site. */
export function buildTaipeiLandmarkModel(
  builder: LandmarkShapeBuilder,
  frame: FootprintFrame,
  id: string,
  outlineIndex: number,
  modelGroup: Object3D,
): void {
  // Checks own keys only, so that an inherited name such as `toString` isn't taken for a model. An
  // unknown id throws before anything is added to the builder.
  if (!Object.hasOwn(MODELS, id)) throw new Error(`Missing Taipei landmark model for ${id}`);
  // `outlineIndex` lets one function build different parts for the several outlines of a site.
  MODELS[id](builder, frame, outlineIndex, modelGroup);
}
