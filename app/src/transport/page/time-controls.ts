import { setText } from '../../runtime/page/page-utilities';
import { attachCalendarPicker } from '../inputs/calendar-picker';
import { attachTimePicker } from '../inputs/time-picker';
import { elementFromMarkup, optionsMarkup, setHidden } from './elements';
import { BUFFER_LABELS, type PlanningTime, type TimeChange } from './planning-time';

const MARKUP = `<section class="app-transport-time-controls" aria-label="交通日期與時間">
<label class="app-transport-field"><span>交通日期</span><span class="app-transport-time-field"><span data-trip-date-display aria-hidden="true"></span><input type="date" data-trip-date aria-label="交通日期"></span></label>
<label class="app-transport-field"><span data-trip-time-caption>希望抵達</span><span class="app-transport-time-field"><span data-trip-time-display aria-hidden="true"></span><input type="time" data-trip-time aria-label="交通時間"></span></label>
<label class="app-transport-field" data-trip-buffer-label><span>航班預留</span><select data-trip-buffer aria-label="航班預留時間">${optionsMarkup(BUFFER_LABELS)}</select></label>
<p class="app-setting-note" data-trip-time-note></p></section>`;

/** Controls for the date and time of the trip, and for the buffer time between trip and flight. */
export function createTimeControls(onTime: (kind: TimeChange, value: string) => void) {
  const element = elementFromMarkup(MARKUP);
  const findPart = (name: string) => element.querySelector<HTMLInputElement>(`[data-trip-${name}]`)!;
  const fields = { date: findPart('date'), time: findPart('time'), buffer: findPart('buffer') };
  const pickers = [
    attachCalendarPicker(fields.date, { title: '選擇交通日期', label: '交通日期' }),
    attachTimePicker(fields.time, { title: '選擇交通時間' }),
  ];
  for (const [kind, field] of Object.entries(fields))
    field.addEventListener('change', () => onTime(kind as TimeChange, field.value));

  function showTime(planningTime: PlanningTime, { hasFlight }: { hasFlight: boolean }): void {
    const { date, clock, bufferMinutes, timeMode, note } = planningTime;
    const values = { date, time: clock, buffer: String(bufferMinutes) };
    for (const [kind, field] of Object.entries(fields))
      if (field !== document.activeElement) field.value = values[kind as TimeChange];
    const caption = timeMode === 'depart' ? '希望出發' : '希望抵達';
    fields.time.setAttribute('aria-label', `${caption}時間`);
    for (const picker of pickers) picker.sync();
    setText(findPart('date-display'), date.replaceAll('-', ' / '));
    setText(findPart('time-display'), clock);
    setText(findPart('time-caption'), caption);
    setText(findPart('time-note'), note);
    setHidden(findPart('buffer-label'), !hasFlight);
  }

  return {
    element,
    showTime,
    dispose(): void {
      for (const picker of pickers) picker.dispose();
    },
  };
}
