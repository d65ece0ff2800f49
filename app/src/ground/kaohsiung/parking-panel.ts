/*
 * Builds the controls for choosing an aircraft type and a stand and for starting a parking
 * movement, and reports each choice through callbacks. The panel stores no routes: the caller
 * passes them to `listStands` and `showAvailableRoutes`, and reads the choice back with `model`
 * and `standRef`. Call `listStands` before `showAvailableRoutes`, which looks up the routes by the
 * value that the stand list has at that moment.
 */
import { escapeHtml } from '../../core/text';
import { setText } from '../../runtime/page/page-utilities';
import './controls.css';
import { observedGroundModels } from './hand-over/observed-ground';

/** To roll the last metres into a stand, to taxi there, or to be pushed back from it. */
export type ParkingMovement = 'play' | 'taxi' | 'depart';
/**
 * `focus` and `clear` need no route, so `showAvailableRoutes` leaves their buttons alone.
 */
export type ParkingAction = ParkingMovement | 'focus' | 'clear';
/**
 * Which routes a stand has for the chosen aircraft type: the last straight metres into the stand (the run-in), the
 * whole taxi route to it, and a departure.
 */
export type StandRoutes = { ref: string; hasRunIn: boolean; hasTaxiRoute: boolean; hasDepartureRoute: boolean };

/**
 * Has to be one of `observedGroundModels`, since a select without a matching option would become
 * empty.
 */
const FIRST_TYPE = 'A320';
/**
 * The order of the keys is the order of the buttons. Each key also becomes the `data-action` by
 * which its button is found again.
 */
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

/**
 * The run-in is tested first, so a stand without one gets the first text even if it has a taxi
 * route.
 */
function arrivalText({ hasRunIn, hasTaxiRoute }: StandRoutes): string {
  if (!hasRunIn) return '空間待調整';
  return hasTaxiRoute ? '完整滑行' : '最後進位';
}

/**
 * A stand '25' with all three routes reads "25 · 完整滑行 · 可推出". Without a run-in, the option stays
 * visible but cannot be picked.
 */
function optionMarkup(routes: StandRoutes): string {
  const { ref, hasRunIn, hasDepartureRoute } = routes;
  const departureText = hasDepartureRoute ? ' · 可推出' : '';
  const text = `${ref} · ${arrivalText(routes)}${departureText}`;
  return `<option value="${escapeHtml(ref)}"${hasRunIn ? '' : ' disabled'}>${escapeHtml(text)}</option>`;
}

type ParkingPanelOptions = { onTypeChange(): void; onStandChange(): void; onAction(action: ParkingAction): void };

/** Adds the controls of the parking preview to the environment panel. */
export function bindParkingPanel(
  container: HTMLElement,
  { onTypeChange, onStandChange, onAction }: ParkingPanelOptions,
) {
  const section = document.createElement('section');
  section.className = 'night-preview-controls khh-parking-preview';
  section.innerHTML = MARKUP;
  container.append(section);
  const findByRole = <Found extends HTMLElement>(role: string) =>
    section.querySelector<Found>(`[data-role="${role}"]`)!;
  const buttonFor = (action: ParkingAction) => section.querySelector<HTMLButtonElement>(`[data-action="${action}"]`)!;
  const typeSelect = findByRole<HTMLSelectElement>('model');
  const standSelect = findByRole<HTMLSelectElement>('stand');
  const routeNote = findByRole('approach-note');
  const status = findByRole('status');
  // Setting the value in code fires no `change` event, so the caller has to fill the stand list
  // for this first type itself.
  typeSelect.value = FIRST_TYPE;
  typeSelect.addEventListener('change', onTypeChange);
  standSelect.addEventListener('change', onStandChange);
  for (const action of Object.keys(BUTTONS) as ParkingAction[]) {
    buttonFor(action).addEventListener('click', () => onAction(action));
  }

  return {
    section,
    model: () => typeSelect.value,
    standRef: () => standSelect.value,
    showStatus: (text: string) => setText(status, text),
    listStands(standRoutes: readonly StandRoutes[], selectedRef: string | undefined): void {
      standSelect.innerHTML = standRoutes.map(optionMarkup).join('');
      // Replacing the options loses the earlier selection, and the browser may then pick one
      // itself. This line restores the caller's choice, or selects nothing if the ref is undefined
      // or not listed. `onStandChange` does not run.
      standSelect.value = selectedRef ?? '';
    },
    /**
     * Enables the buttons for the routes that the selected stand has. Shows how many stands have each kind of route.
     */
    showAvailableRoutes(standRoutes: readonly StandRoutes[]): void {
      // Undefined if no stand is selected, which disables all three movement buttons below.
      const selectedStand = standRoutes.find(({ ref }) => ref === standSelect.value);
      buttonFor('play').disabled = !selectedStand?.hasRunIn;
      buttonFor('taxi').disabled = !selectedStand?.hasTaxiRoute;
      buttonFor('depart').disabled = !selectedStand?.hasDepartureRoute;
      // Both counts cover the whole list, whatever is selected: 12 of 40 stands with a taxi route
      // gives "12／40".
      const taxiInCount = standRoutes.filter(({ hasTaxiRoute }) => hasTaxiRoute).length;
      const departureCount = standRoutes.filter(({ hasDepartureRoute }) => hasDepartureRoute).length;
      const hasNoTaxiRoute = selectedStand !== undefined && !selectedStand.hasTaxiRoute;
      const noTaxiRouteNote = hasNoTaxiRoute ? ' 此機位目前僅提供最後進位，完整路徑保留空間限制。' : '';
      setText(
        routeNote,
        `此模型有 ${taxiInCount}／${standRoutes.length} 個機位可播放完整滑行。藍線為模型估算路徑。${noTaxiRouteNote} 推出示意目前 ${departureCount} 個機位；等待點為模型估算。`,
      );
    },
  };
}
