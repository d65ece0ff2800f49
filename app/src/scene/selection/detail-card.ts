import { escapeHtml, safeExternalOrAppLink } from '../../core/text';
import { morphHTML } from '../../runtime/page/morph-html';
import { ctaIcon, setText } from '../../runtime/page/page-utilities';
import { showDetail } from '../../runtime/page/panel-registry';
import type { EntityCard } from '../contracts/entity';
import type { SceneFeature } from '../contracts/scene-data';
import type { VisualDescription } from '../contracts/scene-model';
import type { Fact } from './feature-facts';
import './detail-card.css';

type TextRule = [applies: (feature: SceneFeature) => unknown, text: string];

const isKind = (kind: string) => (feature: SceneFeature) => feature.kind === kind;
const isStreetscape = ({ road_context }: SceneFeature) => road_context;
const isCityLandmark = ({ city_landmark }: SceneFeature) => city_landmark;
const always = () => true;

/** Texts above a card's heading that name the kind of feature. The first rule that applies to the feature is used. */
const KIND_TEXTS: readonly TextRule[] = [
  [({ rail_system }) => rail_system === 'THSR', '高鐵'],
  [({ rail_system }) => rail_system, '臺鐵'],
  [isKind('place'), 'PLACE'],
  [isKind('bus'), 'BUS & COACH'],
  [isKind('stand'), 'AIRCRAFT STAND'],
  [isKind('gate'), 'BOARDING GATE'],
  [isKind('runway'), 'RUNWAY'],
  [isKind('river'), 'RIVER LANDSCAPE'],
  [isStreetscape, 'STREETSCAPE'],
  [isCityLandmark, 'CITY LANDMARK'],
  [always, 'AIRPORT ARCHITECTURE'],
];
/** Texts in the small tag after a card's heading, chosen in the same way. */
const TAG_TEXTS: readonly TextRule[] = [
  [({ rail_system }) => rail_system, '車站'],
  [isKind('place'), '地點標示'],
  [({ kind, position_quality }) => kind === 'bus' && position_quality === 'schematic_area', '候車區示意'],
  [isKind('bus'), '官方站點'],
  [isCityLandmark, '城市地標'],
  [isStreetscape, '道路模型'],
  [({ status }) => status === 'planned', '完工規劃'],
  [({ operational_status }) => operational_status === 'unverified', '外觀模型'],
  [always, '營運設施'],
];

const findText = (rules: readonly TextRule[], feature: SceneFeature) =>
  escapeHtml(rules.find(([applies]) => applies(feature))![1]);

/** Renders the close button. Every card begins with it. */
export const detailCloseButton = (): string =>
  `<button type="button" id="close-detail" class="detail-close small-icon" aria-label="關閉資訊">${ctaIcon('close')}</button>`;

export const detailGrid = (facts: readonly Fact[]): string => {
  const cells = facts.map(
    ([label, value]) => `<div><small>${escapeHtml(label)}</small><strong>${escapeHtml(value)}</strong></div>`,
  );
  return `<div class="detail-grid">${cells.join('')}</div>`;
};

const featureDetailHeader = (feature: SceneFeature, name: string): string =>
  `<p class="eyebrow">${findText(KIND_TEXTS, feature)}</p>
  <h2 class="detail-heading">${escapeHtml(name)} <span class="tag">${findText(TAG_TEXTS, feature)}</span></h2>`;

const paragraph = (text: string | undefined) => (text ? `<p>${escapeHtml(text)}</p>` : '');
const focusButton = (text: string) => locateButton('focus-feature', text, { className: 'primary' });

export function renderPlaceCard(feature: SceneFeature, name: string): string {
  const source = safeExternalOrAppLink(feature.source_url);
  const link = `<a href="${escapeHtml(source)}" target="_blank" rel="noopener noreferrer">資料來源 ↗</a>`;
  return `${featureDetailHeader(feature, name)}${paragraph(feature.accuracy)}${source && link}`;
}

export const renderBusStopCard = (feature: SceneFeature, name: string, stopMarkup: string): string =>
  `${featureDetailHeader(feature, name)}${stopMarkup}<div class="actions">${focusButton('移至候車區 ↗')}</div>`;

export type FeatureCard = {
  feature: SceneFeature;
  name: string;
  modelDescription: VisualDescription | undefined;
  facts: readonly Fact[];
  /** Markup of the control tower's live sound. Empty for all other features. */
  towerMarkup: string;
};

export function renderFeatureCard({ feature, name, modelDescription, facts, towerMarkup }: FeatureCard): string {
  const modelNote = modelDescription?.accuracy ?? feature.accuracy;
  return `${featureDetailHeader(feature, name)}${towerMarkup}
  ${detailGrid(facts)}
  ${paragraph(modelDescription?.architecture ?? feature.architecture)}
  ${modelNote ? `<details class="explanation"><summary>模型說明</summary>${paragraph(modelNote)}</details>` : ''}
  ${feature.id === 'T3' ? paragraph('現況模式以結構線框呈現施工主體，規劃模式顯示完成後外觀。') : ''}
  <div class="actions">${focusButton('移至此處 ↗')}
  <button type="button" id="detail-source" class="button">資料來源</button></div>`;
}

type ButtonOptions = {
  icon?: string;
  className?: string;
  /** HTML attribute by which other code finds the button, in addition to the id. */
  attribute?: string;
};

/** Renders a button that starts or stops following the entity of the card. `createDetailCard` updates its text. */
export const followButton = (
  id: string,
  followText: string,
  {
    icon = '',
    className = 'primary',
    attribute = '',
    whileUnseen = followText,
  }: ButtonOptions & {
    /** Replaces `followText` while the entity is not in the scene. */
    whileUnseen?: string;
  } = {},
): string =>
  `<button type="button" id="${id}" class="${className}" ${attribute} data-follow="${followText}" data-while-unseen="${whileUnseen}" aria-pressed="false">${icon && ctaIcon(icon)}<span>${followText}</span></button>`;

/** Renders a button that moves the camera to the card's entity. */
export const locateButton = (
  id: string,
  text: string,
  { icon = '', className = 'button', attribute = '' }: ButtonOptions = {},
): string =>
  `<button type="button" id="${id}" class="${className}" ${attribute} data-locate>${icon && ctaIcon(icon)}<span>${text}</span></button>`;

export type DetailCard = ReturnType<typeof createDetailCard>;

/**
 * Shows the selected entity in the page's detail card. If other code has replaced the card's content, `showsEntity` is
 * false.
 */
export function createDetailCard() {
  let detail: HTMLElement | null = null;
  let lastMarkup: string | undefined;
  /** The state that the buttons show. `isCurrent` is false if the card was rendered again since, with new buttons. */
  let buttonState = { isFollowed: false, isVisible: false, isCurrent: false };

  const showsEntity = () => detail?.hasAttribute('data-entity') === true;

  return {
    /** Whether the card still has the content of the selected entity. The card may be hidden. */
    get showsEntity() {
      return showsEntity();
    },
    get isOpen() {
      return detail?.hidden === false && showsEntity();
    },
    open(entityKey: string, onButtonClick: (button: HTMLElement) => void): void {
      detail = resetDetailCard();
      lastMarkup = undefined;
      showDetail();
      if (!detail) return;
      detail.dataset['entity'] = entityKey;
      detail.onclick = ({ target }) => {
        const button = (target as Element).closest('button');
        if (button && showsEntity() && detail?.contains(button)) onButtonClick(button);
      };
    },
    show: showDetail,
    /** Updates the card's content. The focus, the scroll position and expanded details stay as they are. */
    updateContent({ markup, className, refresh }: EntityCard): void {
      if (!detail) return;
      if (markup !== lastMarkup) {
        const expandedStates = [...detail.querySelectorAll('details')].map(({ open }) => open);
        const restoredMarkup = markup.replaceAll('<details', (tag) => (expandedStates.shift() ? `${tag} open` : tag));
        morphHTML(detail, detailCloseButton() + restoredMarkup);
        if (className) detail.classList.add(className);
        lastMarkup = markup;
        buttonState.isCurrent = false;
      }
      refresh?.(detail);
    },
    /**
     * Updates the buttons that follow and locate the entity. Called in every frame, so it changes them only if
     * necessary.
     */
    syncFollow(isFollowed: boolean, isVisible: boolean): void {
      const hasChanged = buttonState.isFollowed !== isFollowed || buttonState.isVisible !== isVisible;
      if (!detail || (buttonState.isCurrent && !hasChanged)) return;
      buttonState = { isFollowed, isVisible, isCurrent: true };
      for (const button of detail.querySelectorAll<HTMLButtonElement>('[data-locate]')) button.disabled = !isVisible;
      const button = detail.querySelector<HTMLButtonElement>('[data-follow]');
      if (!button) return;
      const { follow = '', whileUnseen = '' } = button.dataset;
      const followText = isVisible ? follow : whileUnseen;
      setText(button.querySelector('span'), isFollowed ? '停止跟隨' : followText);
      button.setAttribute('aria-pressed', String(isFollowed));
      button.disabled = !isFollowed && !isVisible;
    },
  };
}

export const isCardShown = (): boolean => document.getElementById('detail')?.hidden === false;

/** Empties the page's detail card and returns its element. */
function resetDetailCard(): HTMLElement | null {
  const detail = document.getElementById('detail');
  if (!detail) return null;
  detail.classList.remove('flight-detail', 'is-collapsed'); // only the cards of flights can be collapsed
  delete detail.dataset['entity'];
  detail.replaceChildren();
  detail.scrollTop = 0;
  return detail;
}

/**
 * Fills the page's detail card. `buttons` contains click handlers by element id. Ids that the card does not have are
 * ignored.
 */
export function fillDetail(markup: string, buttons: Readonly<Record<string, () => void>>): void {
  const detail = resetDetailCard();
  if (!detail) return;
  detail.innerHTML = markup;
  for (const [id, onClick] of Object.entries(buttons))
    detail.querySelector(`#${id}`)?.addEventListener('click', onClick);
}
