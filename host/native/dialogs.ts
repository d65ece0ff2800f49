import css from './dialogs.css?inline';

export type Dialogs = ReturnType<typeof createDialogs>;
export type DialogAction<Result> = {
  label: string;
  /** Whether this is the dialog's default action, which also runs when the user presses Enter in a field. */
  main?: boolean;
  /**
   * Runs when the button is pressed. If it returns a value, the dialog closes with that result. If it throws an error,
   * the dialog shows the message and stays open.
   */
  run: () => Result | undefined | Promise<Result | undefined>;
};

type DialogContent<Result> = {
  title: string;
  text?: string;
  /** Fields or pictures between the text and the buttons. */
  parts?: readonly HTMLElement[];
  actions: readonly DialogAction<Result>[];
};

function addLayer(document: Document): ShadowRoot {
  const host = document.createElement('quillbay-host');
  const root = host.attachShadow({ mode: 'open' });
  const style = document.createElement('style');
  style.textContent = css;
  root.append(style);
  document.documentElement.append(host);
  return root;
}

/**
 * Closes a dialog when the user clicks the backdrop. The click must also begin there, so that selecting text and
 * releasing the mouse outside does not close the dialog.
 */
function closeOnBackdropClick(dialog: HTMLDialogElement): void {
  // the form fills the whole dialog, so an event whose target is the dialog itself comes from the backdrop
  const isOnBackdrop = ({ target }: Event) => target === dialog;
  let hasPressBegunOnBackdrop = false;
  dialog.addEventListener('pointerdown', (event) => {
    hasPressBegunOnBackdrop = isOnBackdrop(event);
  });
  dialog.addEventListener('click', (event) => {
    if (hasPressBegunOnBackdrop && isOnBackdrop(event)) dialog.close();
  });
}

/**
 * Creates dialogs like a phone's native ones. They are in a shadow root, so that the page's styles do not affect them.
 */
export function createDialogs(document: Document) {
  let root: ShadowRoot | undefined;

  /** Returns the layer over the page that contains the dialogs. Adds it again if the page has removed it. */
  function getLayer(): ShadowRoot {
    if (root?.host.isConnected) return root;
    root = addLayer(document);
    return root;
  }

  function createElement<Name extends keyof HTMLElementTagNameMap>(name: Name, text = ''): HTMLElementTagNameMap[Name] {
    const created = document.createElement(name);
    created.textContent = text;
    return created;
  }

  const isDark = () => document.documentElement.classList.contains('night');

  function createCloseButton(dialog: HTMLDialogElement): HTMLButtonElement {
    const button = createElement('button', '✕');
    button.className = 'close';
    button.setAttribute('aria-label', '關閉');
    button.addEventListener('click', () => dialog.close());
    return button;
  }

  /**
   * Creates a dialog that the user can close, and returns its parts. The caller adds buttons to `buttonRow`, and shows
   * errors in `status`.
   */
  function createDialog({ title, text, parts = [] }: Omit<DialogContent<unknown>, 'actions'>) {
    const dialog = createElement('dialog');
    dialog.classList.toggle('dark', isDark());
    dialog.setAttribute('aria-label', title);
    const form = createElement('form');
    const status = createElement('p');
    status.setAttribute('role', 'status');
    const buttonRow = createElement('div');
    buttonRow.className = 'actions';

    form.append(createElement('h2', title));
    if (text) form.append(createElement('p', text));
    form.append(...parts, status, buttonRow);
    dialog.append(form, createCloseButton(dialog));
    closeOnBackdropClick(dialog);
    return { dialog, form, status, buttonRow };
  }

  /** Opens a dialog, and resolves with the result of the pressed action, or with undefined if the user closes it. */
  function open<Result>({ actions, ...content }: DialogContent<Result>): Promise<Result | undefined> {
    const { dialog, form, status, buttonRow } = createDialog(content);
    return new Promise((resolve) => {
      let result: Result | undefined;

      async function runAction(run: DialogAction<Result>['run']): Promise<void> {
        status.textContent = '';
        for (const button of buttons) button.disabled = true;
        try {
          result = await run();
          if (result !== undefined) dialog.close();
        } catch (error) {
          status.textContent = error instanceof Error ? error.message : String(error);
        }
        for (const button of buttons) button.disabled = false;
      }

      const buttons = actions.map(({ label, main = false, run }) => {
        const button = createElement('button', label);
        button.type = main ? 'submit' : 'button';
        button.classList.toggle('main', main);
        if (!main) button.addEventListener('click', () => runAction(run));
        return button;
      });
      const mainAction = actions.find(({ main }) => main);
      form.addEventListener('submit', (event) => {
        event.preventDefault();
        if (mainAction) void runAction(mainAction.run);
      });
      buttonRow.append(...buttons);
      dialog.addEventListener('close', () => {
        dialog.remove();
        resolve(result);
      });
      getLayer().append(dialog);
      dialog.showModal();
    });
  }

  /** Asks a yes-or-no question. Closing the dialog means no. */
  async function ask(question: { title: string; text: string; accept: string; refuse?: string }): Promise<boolean> {
    const answer = await open({
      title: question.title,
      text: question.text,
      actions: [
        { label: question.refuse ?? '取消', run: () => false },
        { label: question.accept, main: true, run: () => true },
      ],
    });
    return answer === true;
  }

  const isOpen = () => Boolean(root?.querySelector('dialog[open]'));

  /** Closes the topmost dialog when the user presses the back button. Returns false if no dialog is open. */
  function closeTopmost(): boolean {
    // the loading screen for an airport has no close button, and is not closed here
    const openDialogs = root?.querySelectorAll<HTMLDialogElement>('dialog[open]:has(> .close)') ?? [];
    const topmost = [...openDialogs].at(-1);
    topmost?.close();
    return topmost !== undefined;
  }

  return { open, ask, isOpen, closeTopmost, getLayer, createElement, isDark };
}
