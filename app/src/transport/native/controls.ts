import type { TransportAction } from './records';

const ACTION_ATTRIBUTES = ['data-rail-action', 'data-transport-action', 'data-guidance-action', 'data-mixed-action'];
const DEFAULT_MAX_LENGTH = 200;

/** Identifies the element among its siblings: by its id, else by its action, else by its position. */
function pathSegmentOf(element: Element): string {
  const { id, tagName, parentElement } = element;
  if (id) return `#${id}`;
  const actionAttribute = ACTION_ATTRIBUTES.find((name) => element.hasAttribute(name));
  if (actionAttribute) {
    const attributes = [actionAttribute, 'data-index', 'data-item', 'data-value'];
    return [tagName, ...attributes.map((name) => element.getAttribute(name) ?? '')].join(':');
  }
  const sameTagSiblings = [...(parentElement?.children ?? [])].filter((sibling) => sibling.tagName === tagName);
  return `${tagName}:${sameTagSiblings.indexOf(element)}`;
}

/** Identifies a control by its place in the page. The key stays the same when the control is redrawn. */
function pathKeyOf(control: Element, page: Element): string {
  const segments: string[] = [];
  for (let element: Element | null = control; element && element !== page; element = element.parentElement) {
    segments.unshift(pathSegmentOf(element));
    if (element.id) break; // ids are unique in the document, so the path can begin here
  }
  return segments.join('/');
}

export type ControlRegistry = ReturnType<typeof createControlRegistry>;

/** Gives each control of the page an id. The native app uses these ids in its messages. */
export function createControlRegistry(page: Element) {
  const idsByKey = new Map<string, string>();
  const elements = new Map<string, Element>();

  /** Returns a unique key for the control. */
  function findFreeKey(control: Element): string {
    const isTaken = (key: string): boolean => {
      const id = idsByKey.get(key);
      const owner = id === undefined ? undefined : elements.get(id);
      return owner !== undefined && owner !== control;
    };
    let key = pathKeyOf(control, page);
    while (isTaken(key)) key += '+';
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
    /**
     * Forgets the elements, but not their ids. Call this before `idOf` is called for all controls of a redrawn page.
     * Then removed controls can't be found any more, and the remaining ones keep their ids.
     */
    forgetElements: () => elements.clear(),
  };
}

export const isDisabled = (element: Element): boolean =>
  (element as HTMLButtonElement).disabled === true || element.getAttribute('aria-disabled') === 'true';
export const isSubmitButton = (element: Element): boolean => (element as HTMLButtonElement).type === 'submit';

function enterValue(control: HTMLInputElement | HTMLSelectElement, { value, checked, commit }: TransportAction): void {
  const text = String(value ?? '');
  if (control instanceof HTMLSelectElement) {
    const isOffered = [...control.options].some((option) => !option.disabled && option.value === text);
    if (!isOffered) return;
    control.value = text;
  } else if (control.type === 'checkbox') {
    control.checked = checked === true;
  } else {
    const maxLength = control.maxLength > 0 ? control.maxLength : DEFAULT_MAX_LENGTH;
    control.value = text.slice(0, maxLength);
  }
  control.dispatchEvent(new Event('input', { bubbles: true }));
  const isStillTyping = commit === false;
  if (!isStillTyping) control.dispatchEvent(new Event('change', { bubbles: true }));
}

function clickOrSubmit(control: HTMLButtonElement): void {
  const form = isSubmitButton(control) ? control.form : null;
  if (!form) control.click();
  else if (form.requestSubmit) form.requestSubmit(control);
  else form.dispatchEvent(new Event('submit', { bubbles: true, cancelable: true }));
}

/** Whether the user can use this control of the web page through the native page. */
function canApplyNativeActionTo(control: Element): boolean {
  if (!control.isConnected || isDisabled(control)) return false;
  // Date and time pickers store their values in hidden inputs. The native page changes these directly.
  const isHiddenPickerInput = control.matches('input[type="hidden"]');
  const isInHiddenPart = control.closest('[hidden]') !== null;
  return isHiddenPickerInput || !isInHiddenPart;
}

/** Repeats on a control of the web page what the user has done with its copy in the native page. */
export function applyNativeAction(control: Element | undefined, action: TransportAction): void {
  if (!control || !canApplyNativeActionTo(control)) return;
  switch (action.kind) {
    case 'value':
      enterValue(control as HTMLInputElement, action);
      break;
    case 'toggle':
      control.toggleAttribute('open');
      break;
    case 'close-dialog':
      if (control instanceof HTMLDialogElement) control.close();
      break;
    case 'click':
      clickOrSubmit(control as HTMLButtonElement);
  }
}
