import { adaptSceneSoundSettings } from '../../audio/sound-settings-controls';
import { ctaIcon } from '../../runtime/page/page-utilities';
import { detailOperatorBadges } from '../labels/operator-badges';

export type DetailShellOptions = { document?: Document; Observer?: typeof MutationObserver };

/**
 * Puts the detail card into a frame. The frame's heading stays in place while the card scrolls, and copies the card's
 * own heading. Above it, the frame names the railway of the selected station or train. Other code still fills the card.
 */
export function wrapDetailShell({
  document = globalThis.document,
  Observer = MutationObserver,
}: DetailShellOptions = {}): { shell: HTMLElement; header: HTMLElement; dispose(): void } | undefined {
  const detail = document.getElementById('detail');
  if (!detail || !document.body.dataset['airport']) return undefined;

  const shell = document.createElement('section');
  shell.className = 'detail glass app-map-detail-shell';
  shell.setAttribute('aria-label', '機場詳細資訊');
  shell.hidden = detail.hidden;
  shell.innerHTML = `<header class="app-map-detail-header"><div class="app-map-detail-title"></div><button type="button" class="app-map-detail-dismiss" aria-label="關閉資訊">${ctaIcon('close')}</button></header>`;
  const header = shell.firstElementChild as HTMLElement;
  const [title, dismiss] = header.children as unknown as [HTMLElement, HTMLElement];
  detail.replaceWith(shell);
  shell.append(detail);

  const findCardChild = (className: string) => detail.querySelector<HTMLElement>(`:scope > .${className}`);
  dismiss.addEventListener('click', () => findCardChild('detail-close')?.click());

  let lastHeadingMarkup = '';
  let lastOperator: string | undefined;

  function updateHeading(): void {
    const heading = findCardChild('detail-heading');
    shell.classList.toggle('has-heading', heading !== null);
    header.hidden = heading === null;
    const markup = heading?.innerHTML ?? '';
    if (markup === lastHeadingMarkup) return;
    lastHeadingMarkup = markup;
    const headingCopy = heading?.cloneNode(true) as HTMLElement | undefined;
    for (const element of headingCopy?.querySelectorAll('[id]') ?? []) element.removeAttribute('id');
    title.replaceChildren(...(headingCopy?.childNodes ?? []));
  }

  function updateOperator(): void {
    const eyebrow = findCardChild('eyebrow')?.textContent ?? '';
    const badge = detailOperatorBadges.find(({ phrases }) => phrases.test(eyebrow));
    if (badge?.code === lastOperator) return;
    lastOperator = badge?.code;
    if (badge) {
      shell.dataset['appDetailOperator'] = badge.code;
      shell.setAttribute('aria-description', badge.name);
    } else {
      delete shell.dataset['appDetailOperator'];
      shell.removeAttribute('aria-description');
    }
  }

  function updateShell(): void {
    const isOpening = shell.hidden && !detail!.hidden;
    if (shell.hidden !== detail!.hidden) shell.hidden = detail!.hidden;
    updateHeading();
    updateOperator();
    if (isOpening) detail!.scrollTop = 0;
  }

  updateShell();
  const cardObserver = new Observer(updateShell);
  cardObserver.observe(detail, { childList: true, characterData: true, subtree: true, attributeFilter: ['hidden'] });

  return {
    shell,
    header,
    dispose() {
      cardObserver.disconnect();
      shell.replaceWith(detail);
    },
  };
}

/**
 * Adapts the settings to the app: their button moves into the tool bar, and the dialog becomes a page with a back
 * button.
 */
export function placeSettingsButton({
  document = globalThis.document,
}: {
  document?: Document;
} = {}): { trigger: HTMLElement; page: HTMLElement } | undefined {
  const tools = document.querySelector('.scene-tools');
  const trigger = document.getElementById('open-settings');
  const page = document.getElementById('display-settings');
  if (!tools || !trigger || !page) return undefined;

  moveToToolBar(trigger, tools);
  page.classList.add('app-scene-settings-page');
  adaptSceneSoundSettings(page.querySelector('.settings-scroll'));
  const closeButton = document.getElementById('close-settings');
  if (closeButton) {
    setButtonName(closeButton, '返回機場地圖');
    closeButton.innerHTML = ctaIcon('back');
  }
  return { trigger, page };
}

function moveToToolBar(settingsButton: HTMLElement, tools: Element): void {
  settingsButton.classList.remove('settings-trigger', 'glass');
  settingsButton.classList.add('app-scene-settings-trigger');
  setButtonName(settingsButton, '設定');
  settingsButton.setAttribute('aria-haspopup', 'dialog');
  settingsButton.setAttribute('aria-controls', 'display-settings');
  tools.append(settingsButton);
}

function setButtonName(button: HTMLElement, name: string): void {
  button.title = name;
  button.setAttribute('aria-label', name);
}
