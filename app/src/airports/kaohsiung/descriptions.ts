/*
 * Holds the Chinese notes on how the airport's models look and how far they can be relied on. Some
 * buildings have fixed texts, while car parks and the garage site get theirs from a function that
 * goes by kind, id and type. Several texts quote heights in metres, which nothing here ties to the
 * geometry, so both must be kept in step by hand.
 */
import type { VisualDescription } from '../../scene/contracts/scene-model';
import { GARAGE_WORKSITE_ID } from './landside/garage-worksite';
import type { KaohsiungFeature } from './scene-data';

const ESTIMATED = '外觀與高度為模型估計。';

/**
 * Looked up by feature id. The freeze is shallow: entries can't be added or replaced, but the
 * objects inside are not frozen.
 */
export const kaohsiungFacilityDescriptions: Readonly<Record<string, VisualDescription>> = Object.freeze({
  'FACILITY-350949405': { name: '機庫建物', architecture: '機庫外觀模型。', accuracy: ESTIMATED },
  'FACILITY-526614742': { name: '消防站區建物（西側）', architecture: '消防站區西側建物。', accuracy: ESTIMATED },
  'FACILITY-526614743': { name: '消防站區建物（東側）', architecture: '消防站區東側建物。', accuracy: ESTIMATED },
  'FACILITY-527699045': { name: '辦公建物', architecture: '辦公建物外觀模型。', accuracy: ESTIMATED },
});

export const maintenanceHangarDescription: VisualDescription = {
  architecture: '西側維修棚：白色弧形棚頂，機坪側為簡化的不透明金屬門帶。',
  accuracy:
    '位置與輪廓沿OSM350949403並對照現行AIP維修機坪；弧頂及機坪側覆面參考機場署名歷史全景。總高約14m、起拱約7m、弧度、門帶及板縫均為外觀估計；拍攝日期、2026完整立面、真實門數、內部及營運者未確認。',
};

export const nascDescription: VisualDescription = {
  height: 21,
  architecture: '空勤新駐地的來源輪廓對位：西北低倉庫、中段挑高機棚及東南較高勤務棟，機坪側設紅色門框。',
  accuracy:
    '依官方工程簡報的方位、後側退縮與三棟配置對位OSM1004866372，推定為2020啟用的新棚廠；不是測量定位。中央機棚約12m、低倉庫約5–10.7m、勤務棟最高約21m及分段、斜頂、窗帶皆為簡化外觀估計。資料證明2020啟用，未確認2026逐窗、實際門數、全屋面細節或舊基地拆除。',
};

export const domesticTerminalDescription: VisualDescription = {
  architecture: '平頂低層航廈，中間設與正面平行的長形凸起屋頂；空側為淺色弧頂通道與藍色支柱。',
  accuracy:
    '依公開照片、官方平面與既有輪廓重建。主屋頂約7.6m、中央約10m、空側弧頂約4.2m；柱距、設備及聯通橋斷面為外觀估計，登機門與停機位固定對應未確認。',
};

const parkingLayoutNote = '車格與車輛為配置示意；停車資訊請以現場公告為準。';

const MULTI_STOREY_ID = 'PARKING-OSM-119613280';

/** Returns the note on the model's accuracy for the info card of a car park or of the garage under construction. */
export function parkingVisualDescription({ kind, id, type }: KaohsiungFeature): VisualDescription | null {
  // Any other construction site falls through to the next check and gets null.
  if (kind === 'construction' && id === GARAGE_WORKSITE_ID) {
    return { accuracy: '立體停車場施工外觀模型。施工進度請參閱機場公告。' };
  }
  if (kind !== 'parking') return null;
  // Must come before the check of the type, or this building would get a note meant for sheds or
  // open car parks.
  if (id === MULTI_STOREY_ID) return { accuracy: '立體停車場外觀模型，尺寸為估計。' };
  return { accuracy: type === 'covered' ? '停車棚平面示意。' : parkingLayoutNote };
}
