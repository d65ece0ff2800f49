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

/** What the camera does for whatever is chosen. */
export type SelectionMotion = {
  readonly followed: SceneEntity | null;
  /** Without a thing, it only ends what it did by itself. */
  beginFollow(entity?: SceneEntity): void;
  stopFollow(): void;
  moveCamera(point: Point, distance?: number, keepFollow?: boolean, keepLocationFollow?: boolean, from?: Point): void;
  /** In the page's top bar; without a name, the airport's. */
  nameView(name?: string): void;
  leaveEmptySky(): void;
  /** Unlike the user's own, such a change lets the flight tour go on. */
  asRuntimeChange(action: () => void): void;
};

export type EntitySelection = {
  selectEntity(kind: FollowTarget['kind'], id: string): void;
  /** Nothing is chosen any more. Card and camera stay as they are. */
  clearSelection(): void;
  /** Every frame; milliseconds. */
  update(now: number): void;
};

type EntitySelectionOptions = {
  /** Grows while layers are created. */
  sources: readonly EntitySource[];
  motion: SelectionMotion;
  card: DetailCard;
  session: { selection: FollowTarget | null };
  onClose(): void;
};

const REFRESH_MS = 1000;

/** The one thing that the user has chosen: its card, and the camera that goes there and stays with it until it is gone. */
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
    if (entity.position()) motion.nameView(entity.title?.() ?? entity.followName()); // or the camera stays with what it shows
    goTo(entity);
    syncFollow();
  }

  /**
   * Who stands for a thing that is gone: the reported aircraft for the one that the schedule had put at its gate. Taichung's
   * next simulated flight only bears the same id.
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

  /** What it showed is gone, and has no more to tell. */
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
