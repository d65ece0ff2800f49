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

/** What the selection needs of the camera. */
export type SelectionMotion = {
  readonly followed: SceneEntity | null;
  /** Follows an entity. Without one, only ends the camera's automatic movements. */
  beginFollow(entity?: SceneEntity): void;
  stopFollow(): void;
  moveCamera(point: Point, distance?: number, keepFollow?: boolean, keepLocationFollow?: boolean, from?: Point): void;
  /** Writes a name into the page's top bar, by default the airport's. */
  nameView(name?: string): void;
  leaveEmptySky(): void;
  /** Marks changes that the program makes. Unlike the user's own, they do not stop the flight tour. */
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
  /** Layers add theirs while they are created. */
  sources: readonly EntitySource[];
  motion: SelectionMotion;
  card: DetailCard;
  session: { selection: FollowTarget | null };
  onClose(): void;
};

const REFRESH_MS = 1000;

/**
 * Keeps the entity that the user has selected: opens its card, moves the camera to it, and follows it until it leaves the
 * scene.
 */
export function createEntitySelection({
  sources,
  motion,
  card,
  session,
  onClose,
}: EntitySelectionOptions): EntitySelection {
  let selected: SceneEntity | null = null;
  let actions: Readonly<Record<string, () => void>> = {};
  let refreshedAt = -Infinity;

  const isFollowed = () => isSameEntity(motion.followed, selected);

  function goTo(entity: SceneEntity, distance = entity.viewDistanceM): void {
    const place = entity.position();
    if (place) motion.moveCamera(place.toArray(), distance, false, false, entity.viewDirection);
  }

  function clearSelection(): void {
    const left = selected;
    selected = null;
    session.selection = null;
    left?.onSelectionChange?.(false);
  }

  function take(entity: SceneEntity): void {
    clearSelection();
    selected = entity;
    session.selection = { kind: entity.kind, id: entity.id };
    entity.onSelectionChange?.(true);
    const content = entity.card();
    if (!content) return;
    card.open(`${entity.kind}:${entity.id}`, press);
    write(content);
  }

  function write(content: EntityCard): void {
    actions = content.actions ?? {};
    card.write(content);
    syncFollow();
  }

  function syncFollow(): void {
    if (selected) card.syncFollow(isFollowed(), selected.position() !== null);
  }

  function press({ id, dataset }: HTMLElement): void {
    if (id === 'close-detail') onClose();
    else if (!selected) return;
    else if (dataset['locate'] !== undefined) goTo(selected, selected.locateDistanceM);
    else if (dataset['follow'] === undefined) actions[id]?.();
    else if (isFollowed()) motion.stopFollow();
    else {
      motion.beginFollow(selected);
      goTo(selected);
    }
    syncFollow();
  }

  function selectEntity(kind: FollowTarget['kind'], id: string): void {
    const entity = findEntity(sources, { kind, id });
    if (!entity) return;
    motion.beginFollow(entity.isFollowed !== false && entity.position() ? entity : undefined);
    const isAgain = isSameEntity(selected, entity) && card.isKept;
    if (isAgain) card.show();
    if (!isAgain || !selected?.keepsCard?.()) take(entity);
    // without a position, the camera does not move there
    if (entity.position()) motion.nameView(entity.title?.() ?? entity.followName());
    goTo(entity);
    syncFollow();
  }

  /**
   * Returns the entity that has replaced one that is gone, as a reported aircraft replaces the one that the schedule had put
   * at its gate. Not the next simulated flight at Taichung, which only has the same id.
   */
  function heirOf(gone: SceneEntity): SceneEntity | undefined {
    const heir = findEntity(sources, gone);
    return heir && !isSameEntity(heir, gone) ? heir : undefined;
  }

  function sayGone(gone: SceneEntity): void {
    motion.nameView();
    showToast(`${gone.followName()} 已無畫面位置`);
  }

  function followHeir(gone: SceneEntity): void {
    const heir = heirOf(gone);
    if (heir?.position()) return void motion.beginFollow(heir);
    motion.stopFollow();
    sayGone(gone);
    motion.leaveEmptySky();
  }

  /** Handles an open card whose entity is gone and has no content any more. */
  function onUnavailable(gone: SceneEntity): void {
    const next = gone.successor ? findEntity(sources, gone.successor) : heirOf(gone);
    if (next) return void take(next);
    clearSelection();
    onClose();
    sayGone(gone);
  }

  function refresh(entity: SceneEntity): void {
    if (!card.isOpen) {
      if (entity.isGone()) clearSelection();
      return;
    }
    const content = entity.card();
    if (content) write(content);
    else onUnavailable(entity);
  }

  return {
    selectEntity,
    clearSelection,
    update(now) {
      const { followed } = motion;
      if (followed?.isGone()) motion.asRuntimeChange(() => followHeir(followed));
      if (!selected) return;
      if (Math.abs(now - refreshedAt) < REFRESH_MS) {
        if (card.isOpen) syncFollow();
        return;
      }
      refreshedAt = now;
      selected.refresh?.();
      refresh(selected);
    },
  };
}
