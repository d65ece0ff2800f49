import {
  type EntityCard,
  type EntitySource,
  type FollowTarget,
  findEntity,
  isSameEntity,
  type SceneEntity,
} from '../contracts/entity';
import { showToast } from '../panels/toast';
import type { DetailCard } from './detail-card';

type Point = readonly [number, number, number];

/** Functions that move the camera to a selected entity or follow it. */
export type SelectionMotion = {
  readonly followed: SceneEntity | null;
  beginFollow(entity: SceneEntity): void;
  stopFollow(): void;
  /** Ends all automatic camera movements, including following. */
  stopAllMovements(): void;
  /** `direction` leads from the point to the camera. */
  moveCamera(point: Point, distance?: number, options?: { direction?: Point | undefined }): void;
  /** Writes a name into the page's top bar, by default the airport's. */
  setViewName(name?: string): void;
  returnToAirport(): void;
  /** Runs an action without stopping the automatic tour. The same change by the user would stop it. */
  asRuntimeChange(action: () => void): void;
};

export type EntitySelection = {
  selectEntity(kind: FollowTarget['kind'], id: string): void;
  /** Deselects the entity. Card and camera stay as they are. */
  clearSelection(): void;
  /** Called in every frame, with the time in milliseconds. */
  update(now: number): void;
};

type EntitySelectionOptions = {
  /** The sources that entities are looked up in. Each layer adds its own when it is created. */
  sources: readonly EntitySource[];
  motion: SelectionMotion;
  card: DetailCard;
  session: { selection: FollowTarget | null };
  onClose(): void;
};

const REFRESH_MS = 1000;

/**
 * Opens the card of the entity that the user has selected, moves the camera to the entity, and follows it until it
 * leaves the scene.
 */
export function createEntitySelection({
  sources,
  motion,
  card,
  session,
  onClose,
}: EntitySelectionOptions): EntitySelection {
  let selected: SceneEntity | null = null;
  let cardActions: Readonly<Record<string, () => void>> = {};
  let refreshedAt = -Infinity;

  const isFollowed = () => isSameEntity(motion.followed, selected);

  function moveCameraTo(entity: SceneEntity, distance = entity.viewDistanceM): void {
    const position = entity.position();
    if (position) motion.moveCamera(position.toArray(), distance, { direction: entity.viewDirection });
  }

  function clearSelection(): void {
    const previous = selected;
    selected = null;
    session.selection = null;
    previous?.onSelectionChange?.(false);
  }

  function openEntity(entity: SceneEntity): void {
    clearSelection();
    selected = entity;
    session.selection = { kind: entity.kind, id: entity.id };
    entity.onSelectionChange?.(true);
    const content = entity.card();
    if (!content) return;
    card.open(`${entity.kind}:${entity.id}`, onButtonClick);
    updateCard(content);
  }

  /**
   * Shows the entity's card. Keeps the present card if it belongs to the entity and does not need to be rendered again.
   */
  function openOrKeepCard(entity: SceneEntity): void {
    const hasCardAlready = isSameEntity(selected, entity) && card.showsEntity;
    if (!hasCardAlready) {
      openEntity(entity);
      return;
    }
    card.show();
    if (!selected?.keepsCard?.()) openEntity(entity);
  }

  function updateCard(content: EntityCard): void {
    cardActions = content.actions ?? {};
    card.updateContent(content);
    updateFollowButton();
  }

  function updateFollowButton(): void {
    if (selected) card.syncFollow(isFollowed(), selected.position() !== null);
  }

  function onButtonClick({ id, dataset }: HTMLElement): void {
    if (id === 'close-detail') onClose();
    else if (!selected) return;
    else if (dataset['locate'] !== undefined) moveCameraTo(selected, selected.locateDistanceM);
    else if (dataset['follow'] === undefined) cardActions[id]?.();
    else if (isFollowed()) motion.stopFollow();
    else {
      motion.beginFollow(selected);
      moveCameraTo(selected);
    }
    updateFollowButton();
  }

  function selectEntity(kind: FollowTarget['kind'], id: string): void {
    const entity = findEntity(sources, { kind, id });
    if (!entity) return;
    const canBeFollowed = entity.canBeFollowed !== false && entity.position() !== null;
    if (canBeFollowed) motion.beginFollow(entity);
    else motion.stopAllMovements();

    openOrKeepCard(entity);
    // If the entity has no position, the camera and the name of the view stay as they are.
    if (entity.position()) motion.setViewName(entity.title?.() ?? entity.followName());
    moveCameraTo(entity);
    updateFollowButton();
  }

  /**
   * Returns the entity that has replaced one that is gone. For example, a reported aircraft replaces the one that the
   * schedule had put at its gate. An entity with the same kind and id is not a replacement: at Taichung, the next
   * simulated flight gets the id of the previous one.
   */
  function findReplacement(gone: SceneEntity): SceneEntity | undefined {
    const replacement = findEntity(sources, gone);
    return replacement && !isSameEntity(replacement, gone) ? replacement : undefined;
  }

  function showGoneMessage(gone: SceneEntity): void {
    motion.setViewName();
    showToast(`${gone.followName()} 已無畫面位置`);
  }

  function followReplacement(gone: SceneEntity): void {
    const replacement = findReplacement(gone);
    if (replacement?.position()) {
      motion.beginFollow(replacement);
      return;
    }
    motion.stopFollow();
    showGoneMessage(gone);
    motion.returnToAirport();
  }

  /**
   * Called when the selected entity has no content for its card any more. Opens the card of the entity that takes its
   * place, or closes the card if there is none.
   */
  function onUnavailable(gone: SceneEntity): void {
    // A train that ends at its terminus names that station as its `replacementWhenGone`.
    const next = gone.replacementWhenGone ? findEntity(sources, gone.replacementWhenGone) : findReplacement(gone);
    if (next) {
      openEntity(next);
      return;
    }
    clearSelection();
    onClose();
    showGoneMessage(gone);
  }

  function refreshCard(entity: SceneEntity): void {
    if (!card.isOpen) {
      if (entity.isGone()) clearSelection();
      return;
    }
    const content = entity.card();
    if (content) updateCard(content);
    else onUnavailable(entity);
  }

  return {
    selectEntity,
    clearSelection,
    update(now) {
      const { followed } = motion;
      if (followed?.isGone()) motion.asRuntimeChange(() => followReplacement(followed));
      if (!selected) return;
      if (Math.abs(now - refreshedAt) < REFRESH_MS) {
        if (card.isOpen) updateFollowButton();
        return;
      }
      refreshedAt = now;
      selected.refresh?.();
      refreshCard(selected);
    },
  };
}
