import { setText } from '../../runtime/page/page-utilities';
import { addSceneTool } from '../panels/scene-tool';
import { AIRCRAFT_VIEW_PRESETS, type AircraftViewMode } from './view-angles';
import './aircraft-view-panel.css';

const PANEL_ICON =
  '<svg class="cta-icon" viewBox="0 0 24 24" fill="none" stroke="currentColor" stroke-width="2" stroke-linecap="round" stroke-linejoin="round" aria-hidden="true" focusable="false"><path d="M4 8V4h4M16 4h4v4M20 16v4h-4M8 20H4v-4M12 16V8M9 11l3-3 3 3"/></svg>';
const NAME = '航機視角';
const NARROW_VIEWPORT = '(max-width:720px)';

const CONTENT = `<div class="aircraft-view-presets" role="group" aria-label="航機觀看方向">${AIRCRAFT_VIEW_PRESETS.map(
  ({ id, label, description }) =>
    `<button type="button" data-aircraft-view="${id}" aria-pressed="false"><strong>${label}</strong><small>${description}</small></button>`,
).join('')}</div>
  <p class="aircraft-view-status note" role="status"></p>
  <p class="note">預設大小為畫面短邊的 50%。自動模式在換機時選擇角度，追蹤途中保持連續。</p>
  <p class="note">手動旋轉、平移或縮放會切換為自由視角；點選任一預設視角即可恢復。</p>
  <p class="aircraft-view-storage note"></p>`;

type AircraftViewState = { mode: AircraftViewMode; following: boolean; stored: boolean };

type AircraftViewPanel = {
  show(state: AircraftViewState): void;
  /** On a phone, the open panel would cover the aircraft. */
  closeIfNarrow(): void;
  dispose(): void;
};

export function addAircraftViewPanel({
  onChoose,
  onOpen,
}: {
  onChoose(mode: AircraftViewMode): void;
  onOpen(): void;
}): AircraftViewPanel {
  const tool = addSceneTool({
    panelId: 'aircraft-view-panel',
    buttonId: 'aircraft-view-button',
    after: ['flight-carousel-button', 'flights-button'],
    name: NAME,
    heading: NAME,
    panelName: '航機視角設定',
    icon: PANEL_ICON,
    content: CONTENT,
    onOpen,
  });
  if (!tool) return { show() {}, closeIfNarrow() {}, dispose() {} };
  const { panel, button } = tool;
  const statusElement = panel.querySelector('.aircraft-view-status');
  const storageElement = panel.querySelector('.aircraft-view-storage');
  const choices = [...panel.querySelectorAll<HTMLElement>('[data-aircraft-view]')];
  for (const choice of choices) choice.onclick = () => onChoose(choice.dataset['aircraftView'] as AircraftViewMode);

  return {
    show({ mode, following, stored }) {
      const label = AIRCRAFT_VIEW_PRESETS.find(({ id }) => id === mode)?.label;
      const inUse = mode === 'free' ? '自由視角 · 已保留目前角度' : `使用中 · ${label}`;
      setText(statusElement, following ? inUse : `目前未追蹤航機，下次追蹤套用「${label}」`);
      button.title = `${NAME} · ${label}`;
      for (const choice of choices) {
        choice.setAttribute('aria-pressed', String(choice.dataset['aircraftView'] === mode));
      }
      setText(storageElement, stored ? '視角偏好儲存於本裝置' : '目前無法儲存，偏好僅保留於本次使用');
    },
    closeIfNarrow() {
      if (tool.isOpen && matchMedia(NARROW_VIEWPORT).matches) tool.close();
    },
    dispose: tool.dispose,
  };
}
