import { isClockText } from '../../core/taipei-time';
import { setText } from '../../runtime/page/page-utilities';
import { sheetHeadingMarkup } from '../../runtime/sheets/panel-dialog';
import { createPicker, type Picker } from './picker';

const ROW_PX = 44; // height of a row in the wheels; must match pickers.css
const WHEELS = { hour: { name: '時', count: 24 }, minute: { name: '分', count: 60 } };
type Part = keyof typeof WHEELS;
const PARTS = Object.keys(WHEELS) as Part[];

const twoDigits = (value: number): string => String(value).padStart(2, '0');

function wheelMarkup(part: Part): string {
  const { name, count } = WHEELS[part];
  const rows = Array.from({ length: count }, (_, value) => twoDigits(value)).map(
    (text) => `<button type="button" role="option" tabindex="-1" data-time-${part}="${text}">${text}</button>`,
  );
  return `<section><h3>${name}</h3><div class="app-time-wheel" role="listbox" tabindex="0" aria-label="${name}" data-time-wheel="${part}">${rows.join('')}</div></section>`;
}

/**
 * Replaces a time field with two lists for hours and minutes. The field's value only changes when the user confirms.
 */
export function attachTimePicker(input: HTMLInputElement, { title = '選擇時間' } = {}): Picker {
  const pending = { hour: 0, minute: 0 };
  const pendingText = () => `${twoDigits(pending.hour)}:${twoDigits(pending.minute)}`;

  const { dialog, panel, signal, close, choose, isClosing, picker } = createPicker(input, {
    kind: 'time',
    drawTrigger(trigger) {
      const text = isClockText(input.value) ? input.value : '選擇時間';
      setText(trigger, text);
      trigger.setAttribute('aria-label', `${input.getAttribute('aria-label') || title}：${text}`);
    },
    prepare() {
      panel.innerHTML = `${sheetHeadingMarkup(`${dialog.id}-title`, title, 'data-time-action="close" aria-label="關閉時間選擇"')}
<div class="app-time-content"><output aria-live="polite"></output><div class="app-time-wheels">${PARTS.map(wheelMarkup).join('')}</div></div>
<button type="button" class="primary app-time-confirm" data-time-action="confirm">確定</button>`;
      const [hour = 0, minute = 0] = isClockText(input.value) ? input.value.split(':').map(Number) : [];
      setPendingPart('hour', hour);
      setPendingPart('minute', minute);
    },
    onShown() {
      turnWheels();
      dialog.focus({ preventScroll: true });
    },
  });
  dialog.tabIndex = -1;

  const wheelOf = (part: Part) => panel.querySelector<HTMLElement>(`[data-time-wheel="${part}"]`)!;
  const partAt = (event: Event) =>
    (event.target as Element).closest<HTMLElement>('[data-time-wheel]')?.dataset.timeWheel as Part | undefined;

  function setPendingPart(part: Part, value: number): void {
    pending[part] = Math.min(Math.max(value, 0), WHEELS[part].count - 1);
    setText(panel.querySelector('output'), pendingText());
    for (const [index, row] of [...wheelOf(part).children].entries()) {
      const chosen = String(index === pending[part]);
      if (row.getAttribute('aria-selected') === chosen) continue;
      row.setAttribute('aria-selected', chosen);
      row.setAttribute('aria-pressed', chosen);
    }
  }

  function turnWheels(): void {
    for (const part of PARTS) wheelOf(part).scrollTop = pending[part] * ROW_PX;
  }

  function onScroll(event: Event): void {
    const part = partAt(event);
    if (part && dialog.open && !isClosing()) setPendingPart(part, Math.round(wheelOf(part).scrollTop / ROW_PX));
  }

  function onKey(event: KeyboardEvent): void {
    const part = partAt(event);
    if (!part) return;
    const valuesByKey: Readonly<Record<string, number>> = {
      ArrowUp: pending[part] - 1,
      ArrowDown: pending[part] + 1,
      Home: 0,
      End: Infinity,
    };
    const value = valuesByKey[event.key];
    if (value === undefined) return;
    event.preventDefault();
    setPendingPart(part, value);
    turnWheels();
  }

  function onClick(event: MouseEvent): void {
    const button = (event.target as Element).closest('button');
    const part = partAt(event);
    if (button?.dataset.timeAction === 'close') close();
    else if (button?.dataset.timeAction === 'confirm') choose(pendingText());
    else if (button && part) {
      setPendingPart(part, Number(button.getAttribute(`data-time-${part}`)));
      turnWheels();
    }
  }

  panel.addEventListener('scroll', onScroll, { signal, capture: true, passive: true });
  panel.addEventListener('keydown', onKey, { signal });
  panel.addEventListener('click', onClick, { signal });
  return picker;
}
