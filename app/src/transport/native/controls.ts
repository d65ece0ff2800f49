import type { TransportAction } from './records';

const ACTION_ATTRIBUTES = ['data-rail-action', 'data-transport-action', 'data-guidance-action', 'data-mixed-action'];
const MAX_VALUE_LENGTH = 200;

function describeAmongSiblings(element: Element): string {
  const { tagName, parentElement } = element;
  const action = ACTION_ATTRIBUTES.find((name) => element.hasAttribute(name));
  if (action) {
    const attributeValues = [action, 'data-index', 'data-item', 'data-value'].map(
      (name) => element.getAttribute(name) ?? '',
    );
    return [tagName, ...attributeValues].join(':');
  }
  const sameTagSiblings = [...(parentElement?.children ?? [])].filter((sibling) => sibling.tagName === tagName);
  return `${tagName}:${sameTagSiblings.indexOf(element)}`;
}

/** Identifies a control by its place in the page. The key stays the same when the control is redrawn. */
function pathKeyOf(control: Element, page: Element): string {
  const segments: string[] = [];
  for (let element: Element | null = control; element && element !== page; element = element.parentElement) {
    segments.unshift(element.id ? `#${element.id}` : describeAmongSiblings(element));
    if (element.id) break;
  }
  return segments.join('/');
}

export type ControlRegistry = ReturnType<typeof createControlRegistry>;

/** Gives each control of the page an id. The native app uses these ids in its messages. */
export function createControlRegistry(page: Element) {
  const idsByKey = new Map<string, string>();
  const elements = new Map<string, Element>();

  const isKeyOfOtherControl = (key: string, control: Element): boolean => {
    const owner = elements.get(idsByKey.get(key) ?? '');
    return owner !== undefined && owner !== control;
  };

  /** Returns a key for the control that no other control has. */
  function findFreeKey(control: Element): string {
    let key = pathKeyOf(control, page);
    while (isKeyOfOtherControl(key, control)) key += '+';
    return key;
  }

  return {
    idOf(control: Element): string {
      const key = findFreeKey(control);
      const id = idsByKey.get(key) ?? `control-${idsByKey.size + 1}`;
      idsByKey.set(key, id);
      elements.set(id, control);
      return id;
    },
    elementOf: (id: string) => elements.get(id),
    forgetElements: () => elements.clear(),
  };
}

export const isDisabled = (element: Element): boolean =>
  (element as HTMLButtonElement).disabled === true || element.getAttribute('aria-disabled') === 'true';
export const isSubmitButton = (element: Element): boolean => (element as HTMLButtonElement).type === 'submit';

function enterValue(control: HTMLInputElement | HTMLSelectElement, { value, checked, commit }: TransportAction): void {
  const text = String(value ?? '');
  if (control instanceof HTMLSelectElement) {
    if (![...control.options].some((option) => !option.disabled && option.value === text)) return;
    control.value = text;
  } else if (control.type === 'checkbox') control.checked = checked === true;
  else control.value = text.slice(0, control.maxLength > 0 ? control.maxLength : MAX_VALUE_LENGTH);
  control.dispatchEvent(new Event('input', { bubbles: true }));
  if (commit !== false) control.dispatchEvent(new Event('change', { bubbles: true }));
}

function clickOrSubmit(control: HTMLButtonElement): void {
  const form = isSubmitButton(control) ? control.form : null;
  if (!form) control.click();
  else if (form.requestSubmit) form.requestSubmit(control);
  else form.dispatchEvent(new Event('submit', { bubbles: true, cancelable: true }));
}

/**
 * Repeats a user's action from the native page on the control of the web page. Ignores hidden and disabled controls.
 */
export function replayAction(control: Element | undefined, action: TransportAction): void {
  if (!control?.isConnected || isDisabled(control)) return;
  // Date and time pickers use hidden inputs, so these are not ignored.
  if (control.closest('[hidden]') && !control.matches('input[type="hidden"]')) return;
  if (action.kind === 'value') enterValue(control as HTMLInputElement, action);
  else if (action.kind === 'toggle') control.toggleAttribute('open');
  else if (action.kind === 'close-dialog' && control instanceof HTMLDialogElement) control.close();
  else if (action.kind === 'click') clickOrSubmit(control as HTMLButtonElement);
}
