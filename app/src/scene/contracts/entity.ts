import type { Intersection, Object3D, Vector3 } from 'three';

export type EntityKind =
  | 'flight' // an aircraft, its row in the schedule, or the bus that takes its passengers to it
  | 'parked'
  | 'scheduled-apron'
  | 'observation'
  | 'taichung-simulation'
  | 'runway-demo'
  | 'context-aircraft'
  | 'bus'
  | 'feature'
  | 'metroStation'
  | 'metroEntrance'
  | 'apmStation'
  | 'apm'
  | 'metro'
  | 'nationalTrain';

export type FollowTarget = { readonly kind: EntityKind; readonly id: string };
/** Opens a thing's card, and takes the camera there. */
export type SelectEntity = (kind: EntityKind, id: string) => void;

export type EntityCard = {
  /** All but the close button. Whoever shows the card serves its `followButton` and its `locateButton`. */
  markup: string;
  /** What its other buttons do, by their ids. */
  actions?: Readonly<Record<string, () => void>>;
  className?: string;
  /** Writes what changes within the markup: once that is on the page, and then every second. */
  refresh?(card: HTMLElement): void;
};

/** What can be chosen and followed. It may be gone one day; then it still answers. */
export type SceneEntity = FollowTarget & {
  /** In the bar that says what the camera follows. */
  followName(): string;
  /** In the page's top bar, if it is called otherwise there. */
  title?(): string;
  /** Valid until the next question; null while it is not drawn. */
  position(): Vector3 | null;
  /** False: the camera goes there, and does not stay with it. */
  readonly isFollowed?: false;
  /** For good. The camera lets go of it, and its card says so or closes. */
  isGone(): boolean;
  /** Null if there is nothing to tell, or nothing any more. */
  card(): EntityCard | null;
  /** Metres between it and the camera: when it is chosen or followed, and for its card's `locateButton`. */
  readonly viewDistanceM: number;
  readonly locateDistanceM?: number;
  /** From it towards the camera, which else keeps its bearing. */
  readonly viewDirection?: readonly [number, number, number] | undefined;
  /** Its model, if it is an aircraft: that is seen as large as it fits. */
  aircraft?(): Object3D | null;
  /** Told when it is chosen and when it no longer is; for its label, its sound, its line on the road. */
  onSelectionChange?(isSelected: boolean): void;
  /** Every second while it is chosen. */
  refresh?(): void;
  /** Chosen again while its card is still there: true if that goes on as it is. */
  keepsCard?(): boolean;
  /** What its card tells of when it is gone. */
  readonly successor?: FollowTarget;
};

/** A layer's things of one kind. */
export type EntitySource = {
  readonly kind: EntityKind;
  /** May answer with another thing that stands for it. */
  find(id: string): SceneEntity | undefined;
  /** The id of the thing that an object draws, asked for what a tap has hit and for all that hold it. */
  idOf?(object: Object3D, hit: Intersection): string | undefined;
};

export function findEntity(sources: readonly EntitySource[], { kind, id }: FollowTarget): SceneEntity | undefined {
  for (const source of sources) {
    const entity = source.kind === kind ? source.find(id) : undefined;
    if (entity) return entity;
  }
  return undefined;
}

export const isSameEntity = (one: FollowTarget | null, other: FollowTarget | null): boolean =>
  one !== null && one.kind === other?.kind && one.id === other.id;

/** For things whose meshes carry their id in the user data, under this name. */
export const readUserData =
  (mark: string) =>
  ({ userData }: Object3D): string | undefined =>
    userData[mark] ?? undefined;
