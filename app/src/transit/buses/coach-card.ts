import { escapeHtml } from '../../core/text';
import { detailGrid, followButton, locateButton } from '../../scene/selection/detail-card';
import { cardHeading, dataNote } from '../kit/cards/train-card';
import { busTimeText, endpointsMarkup, operatorText } from './arrivals';
import { COACH_STATES, type CoachPose, type PreparedCoach } from './coaches';

const ON_ROUTE = '青綠線依 TDX 官方路線對齊場景道路；車輛按最後 GPS 與車速沿連通路面模擬，無法確認路面時停止顯示。';
const WITHOUT_ROUTE = '此車尚無可對應的連通路線，僅將最後 GPS 對齊可確認的場景路面，不延伸行駛。';
const EXPLANATION =
  'TDX 資料由後端共用快取提供；模型沿路線推估並限制速度與加速度，新回報逐步校正，非即時 GPS。起訖站與業者依相同支線、方向的官方站序對應；無法唯一對應時標示未提供。最後回報超過 3 分鐘後減速停等，超出機場周圍 1 公里或回報超過 10 分鐘便隱藏；轉彎與高差依場景路面，整車範圍須有路面支撐；未配對或道路中斷不跨越草地、建物或跳換高架層。停止回報不推定發車，缺少路線時不延伸行駛。';

/** Returns the card of a coach. `pose` is undefined once the coach is no longer drawn. */
export function coachCard(coach: PreparedCoach, pose: CoachPose | undefined): string {
  const { route, path, observed_at, speed_kmh } = coach;
  return `${cardHeading('公路客運', route, path ? '路線模擬' : 'GPS 回報')}
  <p class="bus-operator">${escapeHtml(operatorText(coach))}</p>${endpointsMarkup(coach)}
  <p data-bus-state>${pose ? COACH_STATES[pose.state] : '已離開顯示範圍或資料待更新'}</p>
  ${detailGrid([
    ['GPS 回報', busTimeText(observed_at)],
    ['回報車速', Number.isNaN(speed_kmh) ? '未提供' : `${speed_kmh} km/h`],
  ])}
  <p class="bus-accuracy">${path ? ON_ROUTE : WITHOUT_ROUTE}</p>
  <div class="actions">${locateButton('bus-locate', '定位公車', { icon: 'plus', className: 'primary' })}
  ${followButton('bus-follow', '跟隨公車', { icon: 'orbit', className: 'button' })}</div>
  ${dataNote(EXPLANATION)}`;
}
