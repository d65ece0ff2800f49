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

  let copiedMarkup = '';
  let shownOperatorCode: string | undefined;

  function copyCardHeading(): void {
    const cardHeading = findCardChild('detail-heading');
    shell.classList.toggle('has-heading', cardHeading !== null);
    header.hidden = cardHeading === null;
    const markup = cardHeading?.innerHTML ?? '';
    if (markup === copiedMarkup) return;
    copiedMarkup = markup;
    const headingCopy = cardHeading?.cloneNode(true) as HTMLElement | undefined;
    for (const element of headingCopy?.querySelectorAll('[id]') ?? []) element.removeAttribute('id');
    title.replaceChildren(...(headingCopy?.childNodes ?? []));
  }

  /** Shows the operator of the railway that the card belongs to, if it belongs to one. */
  function showRailwayOperator(): void {
    const textAboveHeading = findCardChild('eyebrow')?.textContent ?? '';
    const badge = detailOperatorBadges.find(({ phrases }) => phrases.test(textAboveHeading));
    if (badge?.code === shownOperatorCode) return;
    shownOperatorCode = badge?.code;
    if (badge) {
      shell.dataset['appDetailOperator'] = badge.code;
      shell.setAttribute('aria-description', badge.name);
    } else {
      delete shell.dataset['appDetailOperator'];
      shell.removeAttribute('aria-description');
    }
  }

  /** Shows or hides the frame around the detail card together with the card, and copies the card's heading into it. */
  function updateShellFromCard(): void {
    const isOpening = shell.hidden && !detail!.hidden;
    if (shell.hidden !== detail!.hidden) shell.hidden = detail!.hidden;
    copyCardHeading();
    showRailwayOperator();
    if (isOpening) detail!.scrollTop = 0;
  }

  updateShellFromCard();
  const cardObserver = new Observer(updateShellFromCard);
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
 * Adapts the settings dialog to the 3D scene: moves its button into the scene's tool bar, and turns the dialog into a
 * page with a back button.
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
