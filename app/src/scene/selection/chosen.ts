import {
  type FollowTarget,
  findThing,
  isSameThing,
  type SceneThing,
  type ThingCard,
  type ThingSource,
} from '../contracts/thing';
import { showToast } from '../panels/toast';
import type { DetailCard } from './detail-card';

type Point = readonly [number, number, number];

/** What the camera does for whatever is chosen. */
export type ChosenMotion = {
  readonly followed: SceneThing | null;
  /** Without a thing, it only ends what it did by itself. */
  beginFollow(thing?: SceneThing): void;
  stopFollow(): void;
  moveCamera(point: Point, distance?: number, keepFollow?: boolean, keepLocationFollow?: boolean, from?: Point): void;
  /** In the page's top bar; without a name, the airport's. */
  nameView(name?: string): void;
  leaveEmptySky(): void;
  /** Unlike the user's own, such a change lets the flight tour go on. */
  asRuntimeChange(action: () => void): void;
};

export type Chosen = {
  choose(kind: FollowTarget['kind'], id: string): void;
  /** Nothing is chosen any more. Card and camera stay as they are. */
  clearSelection(): void;
  /** Every frame; milliseconds. */
  update(now: number): void;
};

type ChosenOptions = {
  /** Grows while layers are created. */
  sources: readonly ThingSource[];
  motion: ChosenMotion;
  card: DetailCard;
  session: { selection: FollowTarget | null };
  onClose(): void;
};

const REFRESH_MS = 1000;

/** The one thing that the user has chosen: its card, and the camera that goes there and stays with it until it is gone. */
export function createChosen({ sources, motion, card, session, onClose }: ChosenOptions): Chosen {
  let chosen: SceneThing | null = null;
  let actions: Readonly<Record<string, () => void>> = {};
  let refreshedAt = -Infinity;

  const isFollowed = () => isSameThing(motion.followed, chosen);

  function goTo(thing: SceneThing, distance = thing.viewM): void {
    const place = thing.position();
    if (place) motion.moveCamera(place.toArray(), distance, false, false, thing.seenFrom);
  }

  function clearSelection(): void {
    const left = chosen;
    chosen = null;
    session.selection = null;
    left?.onChosen?.(false);
  }

  function take(thing: SceneThing): void {
    clearSelection();
    chosen = thing;
    session.selection = { kind: thing.kind, id: thing.id };
    thing.onChosen?.(true);
    const content = thing.card();
    if (!content) return;
    card.open(`${thing.kind}:${thing.id}`, press);
    write(content);
  }

  function write(content: ThingCard): void {
    actions = content.actions ?? {};
    card.write(content);
    syncFollow();
  }

  function syncFollow(): void {
    if (chosen) card.syncFollow(isFollowed(), chosen.position() !== null);
  }

  function press({ id, dataset }: HTMLElement): void {
    if (id === 'close-detail') onClose();
    else if (!chosen) return;
    else if (dataset['locate'] !== undefined) goTo(chosen, chosen.locateM);
    else if (dataset['follow'] === undefined) actions[id]?.();
    else if (isFollowed()) motion.stopFollow();
    else {
      motion.beginFollow(chosen);
      goTo(chosen);
    }
    syncFollow();
  }

  function choose(kind: FollowTarget['kind'], id: string): void {
    const thing = findThing(sources, { kind, id });
    if (!thing) return;
    motion.beginFollow(thing.isFollowed !== false && thing.position() ? thing : undefined);
    const isAgain = isSameThing(chosen, thing) && card.isKept;
    if (isAgain) card.show();
    if (!isAgain || !chosen?.goesOn?.()) take(thing);
    if (thing.position()) motion.nameView(thing.title?.() ?? thing.followName()); // or the camera stays with what it shows
    goTo(thing);
    syncFollow();
  }

  /**
   * Who stands for a thing that is gone: the reported aircraft for the one that the schedule had put at its gate. Taichung's
   * next simulated flight only bears the same id.
   */
  function heirOf(gone: SceneThing): SceneThing | undefined {
    const heir = findThing(sources, gone);
    return heir && !isSameThing(heir, gone) ? heir : undefined;
  }

  function sayGone(gone: SceneThing): void {
    motion.nameView();
    showToast(`${gone.followName()} 已無畫面位置`);
  }

  function followHeir(gone: SceneThing): void {
    const heir = heirOf(gone);
    if (heir?.position()) return void motion.beginFollow(heir);
    motion.stopFollow();
    sayGone(gone);
    motion.leaveEmptySky();
  }

  /** What it showed is gone, and has no more to tell. */
  function onUnavailable(gone: SceneThing): void {
    const next = gone.successor ? findThing(sources, gone.successor) : heirOf(gone);
    if (next) return void take(next);
    clearSelection();
    onClose();
    sayGone(gone);
  }

  function refresh(thing: SceneThing): void {
    if (!card.isOpen) {
      if (thing.isGone()) clearSelection();
      return;
    }
    const content = thing.card();
    if (content) write(content);
    else onUnavailable(thing);
  }

  return {
    choose,
    clearSelection,
    update(now) {
      const { followed } = motion;
      if (followed?.isGone()) motion.asRuntimeChange(() => followHeir(followed));
      if (!chosen) return;
      if (Math.abs(now - refreshedAt) < REFRESH_MS) {
        if (card.isOpen) syncFollow();
        return;
      }
      refreshedAt = now;
      chosen.refresh?.();
      refresh(chosen);
    },
  };
}
