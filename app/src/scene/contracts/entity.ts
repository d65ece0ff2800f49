import type { Intersection, Object3D, Vector3 } from 'three';

export type EntityKind =
  | 'flight' // can be selected by its aircraft, by its row in the schedule, or by the apron bus of its passengers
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
/** Selects an entity: opens its card and moves the camera to it. */
export type SelectEntity = (kind: EntityKind, id: string) => void;

export type EntityCard = {
  /**
   * HTML of the card's content, without the close button. Its buttons made by `followButton` and `locateButton` work by
   * themselves. All others need an entry in `actions`.
   */
  markup: string;
  /** Click handlers of the buttons in `markup`, by element id. */
  actions?: Readonly<Record<string, () => void>>;
  className?: string;
  /** Updates the content. Called when the markup is on the page, and then every second. */
  refresh?(card: HTMLElement): void;
};

/**
 * Something in the scene that the user can select and the camera can follow: an aircraft, train, coach, station or
 * building. Its methods may still be called after it has left the scene.
 */
export type SceneEntity = FollowTarget & {
  /** Name in the bar that says what the camera follows. */
  followName(): string;
  /** Name in the page's top bar, if it differs from `followName`. */
  title?(): string;
  /** Scene position, or null while the entity is not drawn. The vector is only valid until the next call. */
  position(): Vector3 | null;
  /** False if the camera only moves to the entity and does not follow it. */
  readonly canBeFollowed?: false;
  /**
   * Whether the entity has left the scene for good. The camera then stops following it, and its card says so or closes.
   */
  isGone(): boolean;
  /** Content of the detail card, or null if there is none (any more). */
  card(): EntityCard | null;
  /** Distance of the camera when the entity is selected or followed, metres. */
  readonly viewDistanceM: number;
  /** Distance of the camera after a press on the card's `locateButton`, metres. By default `viewDistanceM`. */
  readonly locateDistanceM?: number;
  /** Direction from the entity to the camera. By default the camera keeps its bearing. */
  readonly viewDirection?: readonly [number, number, number] | undefined;
  /**
   * Only for aircraft: returns the 3D model. The camera moves so close that it fills half of the view's shorter side.
   */
  aircraft?(): Object3D | null;
  /** Called when the entity is selected and when it no longer is. Updates its label, its sound or its route. */
  onSelectionChange?(isSelected: boolean): void;
  /** Called every second while the entity is selected. */
  refresh?(): void;
  /** Called when the entity is selected again while its card is open. True keeps the card as it is. */
  keepsCard?(): boolean;
  /** Entity that the card shows once this one has left the scene. */
  readonly replacementWhenGone?: FollowTarget;
};

/** Which instance of an `InstancedMesh`, or which of several points, a tap has hit. */
export type HitPart = Pick<Intersection, 'instanceId' | 'index'>;

/** The entities of one kind in a layer. */
export type EntitySource = {
  readonly kind: EntityKind;
  /** May return another entity that has replaced the one with this id. */
  find(id: string): SceneEntity | undefined;
  /** Returns the id of the entity that an object belongs to. Called for the object that a tap hit, and its parents. */
  idOf?(object: Object3D, hit: HitPart): string | undefined;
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

/** Returns an `idOf` function for meshes that have the entity's id in their userData under `key`. */
export const readUserData =
  (key: string) =>
  ({ userData }: Object3D): string | undefined =>
    userData[key] ?? undefined;
