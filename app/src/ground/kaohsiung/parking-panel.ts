import { escapeHtml } from '../../core/text';
import { setText } from '../../runtime/page/page-utilities';
import './controls.css';
import { observedGroundModels } from './hand-over/observed-ground';

export type ParkingPlay = 'play' | 'taxi' | 'depart';
export type ParkingAction = ParkingPlay | 'focus' | 'clear';
/** Which movements a stand offers for the chosen aircraft type. */
export type StandOffer = { ref: string } & Record<ParkingPlay, boolean>;

const FIRST_TYPE = 'A320';
const BUTTONS: Record<ParkingAction, string> = {
  play: '播放最後進位',
  taxi: '滑行至停妥',
  depart: '推出至等待點',
  focus: '定位',
  clear: '移除示意',
};

const MARKUP = `<h3>地面移動示意（模型估算）</h3>
  <p class="note">沿用松機、桃機的模型進位方式。位置與朝向為估算，沒有指定實際航班或登機門。</p>
  <label class="khh-choice">模型機型 <select data-role="model" aria-label="停妥示意機型">${observedGroundModels
    .map((model) => `<option value="${model}">${model}</option>`)
    .join('')}</select></label>
  <label class="khh-choice">機位 <select data-role="stand" aria-label="停妥示意機位"></select></label>
  <div class="khh-buttons">${Object.entries(BUTTONS)
    .map(([action, text]) => `<button type="button" class="button" data-action="${action}">${text}</button>`)
    .join('')}</div>
  <p class="note" data-role="approach-note">藍線為模型估算路徑；可用組合依目前模型空間檢查提供。</p>
  <p class="note" data-role="status" role="status" aria-live="polite"></p>`;

function arrivalText({ play: canRollIn, taxi: canTaxiIn }: StandOffer): string {
  if (!canRollIn) return '空間待調整';
  return canTaxiIn ? '完整滑行' : '最後進位';
}

function optionMarkup(offer: StandOffer): string {
  const { ref, play: canRollIn, depart: canDepart } = offer;
  const text = [ref, arrivalText(offer), ...(canDepart ? ['可推出'] : [])].join(' · ');
  return `<option value="${escapeHtml(ref)}"${canRollIn ? '' : ' disabled'}>${escapeHtml(text)}</option>`;
}

/** The parking tool's section of the environment panel. */
export function bindParkingPanel(
  container: HTMLElement,
  on: { type(): void; stand(): void; action(action: ParkingAction): void },
) {
  const section = document.createElement('section');
  section.className = 'night-preview-controls khh-parking-preview';
  section.innerHTML = MARKUP;
  container.append(section);
  const part = <Part extends HTMLElement>(role: string) => section.querySelector<Part>(`[data-role="${role}"]`)!;
  const button = (action: ParkingAction) => section.querySelector<HTMLButtonElement>(`[data-action="${action}"]`)!;
  const types = part<HTMLSelectElement>('model');
  const stands = part<HTMLSelectElement>('stand');
  const status = part('status');
  types.value = FIRST_TYPE;
  types.addEventListener('change', on.type);
  stands.addEventListener('change', on.stand);
  for (const action of Object.keys(BUTTONS) as ParkingAction[]) {
    button(action).addEventListener('click', () => on.action(action));
  }

  return {
    section,
    model: () => types.value,
    standRef: () => stands.value,
    say: (text: string) => setText(status, text),
    listStands(offers: readonly StandOffer[], selectedRef: string | undefined): void {
      stands.innerHTML = offers.map(optionMarkup).join('');
      stands.value = selectedRef ?? '';
    },
    showOffer(offers: readonly StandOffer[]): void {
      const chosen = offers.find(({ ref }) => ref === stands.value);
      for (const play of ['play', 'taxi', 'depart'] as const) button(play).disabled = !chosen?.[play];
      const countStandsWith = (movement: ParkingPlay) => offers.filter((offer) => offer[movement]).length;
      const runInOnlyNote = chosen && !chosen.taxi ? ' 此機位目前僅提供最後進位，完整路徑保留空間限制。' : '';
      setText(
        part('approach-note'),
        `此模型有 ${countStandsWith('taxi')}／${offers.length} 個機位可播放完整滑行。藍線為模型估算路徑。${runInOnlyNote} 推出示意目前 ${countStandsWith('depart')} 個機位；等待點為模型估算。`,
      );
    },
  };
}
