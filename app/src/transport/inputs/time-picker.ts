/*
 * Turns a time field into a trigger button and a dialog with one wheel for hours and one for
 * minutes. Clicks, keys and scrolling all lead to `setPendingTimePart`, which keeps the pending
 * time, the displayed text and the marked rows in step. The field itself is read when the dialog
 * is prepared, and a new value is handed over only through `choose` on confirmation. The markup
 * must exist before a part is set, and the wheels are scrolled once the dialog is shown.
 */
import { isClockText } from '../../core/taipei-time';
import { setText } from '../../runtime/page/page-utilities';
import { sheetHeadingMarkup } from '../../runtime/sheets/panel-dialog';
import { createPicker, type Picker } from './picker';

const ROW_PX = 44; // height of a row in the wheels; must match pickers.css
/**
 * The keys also become part of the data attributes in the markup, and their order is the order of
 * the wheels. `count` is one more than the highest value.
 */
const WHEELS = { hour: { name: '時', count: 24 }, minute: { name: '分', count: 60 } };
type TimePart = keyof typeof WHEELS;
const PARTS = Object.keys(WHEELS) as TimePart[];

const twoDigits = (value: number): string => String(value).padStart(2, '0');

function wheelMarkup(part: TimePart): string {
  const { name, count } = WHEELS[part];
  // A row's index equals its value. `setPendingTimePart` and the scroll calculations depend on
  // this.
  const rows = Array.from({ length: count }, (_, value) => twoDigits(value)).map(
    (text) => `<button type="button" role="option" tabindex="-1" data-time-${part}="${text}">${text}</button>`,
  );
  return `<section><h3>${name}</h3><div class="app-time-wheel" role="listbox" tabindex="0" aria-label="${name}" data-time-wheel="${part}">${rows.join('')}</div></section>`;
}

/**
 * Replaces a time field with two lists for hours and minutes. The field's value only changes when the user confirms.
 */
export function attachTimePicker(input: HTMLInputElement, { title = '選擇時間' } = {}): Picker {
  const pendingTime = { hour: 0, minute: 0 };
  const pendingTimeText = () => `${twoDigits(pendingTime.hour)}:${twoDigits(pendingTime.minute)}`;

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
      // Text such as 24:00 gives an empty list, so both parts fall back to 0, while 07:23 gives 7
      // and 23.
      const [hour = 0, minute = 0] = isClockText(input.value) ? input.value.split(':').map(Number) : [];
      setPendingTimePart('hour', hour);
      setPendingTimePart('minute', minute);
    },
    onShown() {
      scrollWheels();
      dialog.focus({ preventScroll: true });
    },
  });
  // Lets `onShown` focus the dialog itself without adding it to the Tab order.
  dialog.tabIndex = -1;

  const wheelOf = (part: TimePart) => panel.querySelector<HTMLElement>(`[data-time-wheel="${part}"]`)!;
  const timePartOf = (event: Event) =>
    (event.target as Element).closest<HTMLElement>('[data-time-wheel]')?.dataset.timeWheel as TimePart | undefined;

  function setPendingTimePart(part: TimePart, value: number): void {
    // Values stop at the ends instead of wrapping: ArrowDown at minute 59 asks for 60 and stays at
    // 59.
    pendingTime[part] = Math.min(Math.max(value, 0), WHEELS[part].count - 1);
    setText(panel.querySelector('output'), pendingTimeText());
    for (const [index, row] of [...wheelOf(part).children].entries()) {
      const selectedText = String(index === pendingTime[part]);
      // Scrolling calls this often, so rows whose state is unchanged are left alone.
      if (row.getAttribute('aria-selected') === selectedText) continue;
      row.setAttribute('aria-selected', selectedText);
      row.setAttribute('aria-pressed', selectedText);
    }
  }

  function scrollWheels(): void {
    // This can trigger `onScroll`, which rounds the position back to the same value, so the two
    // don't chase each other.
    for (const part of PARTS) wheelOf(part).scrollTop = pendingTime[part] * ROW_PX;
  }

  function onScroll(event: Event): void {
    const part = timePartOf(event);
    // Rounds to the nearest row: 1030 px / 44 is about 23.4, which gives 23. Scroll events of a
    // closed or closing dialog must not change the pending time.
    if (part && dialog.open && !isClosing()) setPendingTimePart(part, Math.round(wheelOf(part).scrollTop / ROW_PX));
  }

  function onKey(event: KeyboardEvent): void {
    const part = timePartOf(event);
    if (!part) return;
    const valuesByKey: Readonly<Record<string, number>> = {
      ArrowUp: pendingTime[part] - 1,
      ArrowDown: pendingTime[part] + 1,
      Home: 0,
      End: WHEELS[part].count - 1,
    };
    const value = valuesByKey[event.key];
    // Compares with undefined because Home gives 0. Other keys, such as Tab, keep their normal
    // effect.
    if (value === undefined) return;
    event.preventDefault();
    setPendingTimePart(part, value);
    scrollWheels();
  }

  function onClick(event: MouseEvent): void {
    const button = (event.target as Element).closest('button');
    const part = timePartOf(event);
    if (button?.dataset.timeAction === 'close') close();
    else if (button?.dataset.timeAction === 'confirm') choose(pendingTimeText());
    else if (button && part) {
      setPendingTimePart(part, Number(button.getAttribute(`data-time-${part}`)));
      scrollWheels();
    }
  }

  // Scroll events of an element don't bubble, so the panel can only catch those of its wheels in
  // the capture phase. The listeners are on the panel, so they survive when `prepare` replaces its
  // content.
  panel.addEventListener('scroll', onScroll, { signal, capture: true, passive: true });
  panel.addEventListener('keydown', onKey, { signal });
  panel.addEventListener('click', onClick, { signal });
  return picker;
}
