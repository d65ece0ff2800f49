import { POSITION_SOURCES } from '../../core/sources';
import { createPanelDialog, sheetHeadingMarkup } from '../../runtime/sheets/panel-dialog';

/** Explains the route map and names the sources of its data. */
export function createRouteCardDialog(onClose: () => void) {
  const { dialog, panel, signal, close, dispose } = createPanelDialog({
    id: 'app-flight-route-info-dialog',
    className: 'app-explanation-dialog',
    placement: 'center',
  });
  dialog.setAttribute('aria-labelledby', 'app-flight-route-info-title');
  panel.innerHTML = `${sheetHeadingMarkup('app-flight-route-info-title', '航線與位置說明', 'aria-label="關閉"')}<div class="app-dropdown-options">
    <p id="app-flight-route-info-copy"></p>
    <p class="app-route-attribution">機場座標：OurAirports · 陸地：Natural Earth · 位置：${POSITION_SOURCES.aggregator.name}／OpenSky，桃園、高雄另含Ferrowind · 班號配對非航管確認</p>
  </div>`;
  panel.querySelector('button')!.addEventListener('click', close);
  dialog.addEventListener('close', onClose, { signal });

  return {
    open({ isDemo, isStill }: { isDemo: boolean; isStill: boolean }): void {
      if (dialog.open) return;
      dialog.querySelector('p')!.textContent = [
        isDemo ? '' : '圖示會平滑銜接至最新觀測點；圓圈為觀測座標，平滑動畫並非實際航跡。',
        '虛線為起訖航線示意，實線只連來源近兩分鐘的觀測座標。位置目前涵蓋台灣周邊，沒有觀測時不推算全球位置。',
        isStill ? ' 已依裝置偏好停用動畫。' : '',
      ].join('');
      dialog.showModal();
    },
    dispose,
  };
}
