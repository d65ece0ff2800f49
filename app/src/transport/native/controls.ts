import type { TransportAction } from './records';

const ACTION_ATTRIBUTES = ['data-rail-action', 'data-transport-action', 'data-guidance-action', 'data-mixed-action'];
const MAX_VALUE_LENGTH = 200;

function pathSegmentOf(element: Element): string {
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

/**
 * Identifies a control by its position in the page, so that the key stays the same when a redraw replaces the element.
 */
function pathKeyOf(control: Element, page: Element): string {
  const segments: string[] = [];
  for (let element: Element | null = control; element && element !== page; element = element.parentElement) {
    segments.unshift(element.id ? `#${element.id}` : pathSegmentOf(element));
    if (element.id) break;
  }
  return segments.join('/');
}

export type ControlRegistry = ReturnType<typeof createControlRegistry>;

/** Assigns the ids by which the native side refers to the page's controls. */
export function createControlRegistry(page: Element) {
  const idsByKey = new Map<string, string>();
  const elements = new Map<string, Element>();

  const isKeyOfOtherControl = (key: string, control: Element): boolean => {
    const owner = elements.get(idsByKey.get(key) ?? '');
    return owner !== undefined && owner !== control;
  };

  /** Siblings may have the same action, such as the buttons of several car parks, but need different keys. */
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

/** Applies a user's action on a native row to the web control, unless that is hidden or disabled. */
export function replayAction(control: Element | undefined, action: TransportAction): void {
  if (!control?.isConnected || isDisabled(control)) return;
  // The date and time pickers keep their values in hidden inputs, which must accept actions.
  if (control.closest('[hidden]') && !control.matches('input[type="hidden"]')) return;
  if (action.kind === 'value') enterValue(control as HTMLInputElement, action);
  else if (action.kind === 'toggle') control.toggleAttribute('open');
  else if (action.kind === 'close-dialog' && control instanceof HTMLDialogElement) control.close();
  else if (action.kind === 'click') clickOrSubmit(control as HTMLButtonElement);
}
