import type { Camera, LOD, Mesh, Object3D } from 'three';
import { isMovingPart, partChangeCount } from '../../contracts/frozen-matrices';
import type { Member } from './members';
import type { StillPart } from './pool';

/** Frames after which a mesh in a static part is checked again, and after which a whole part is read again. */
const FRAMES = { mesh: 16, part: 120 };

/** A static part of the scene as it was last read. */
type Reading = StillPart & {
  readIn: number;
  changes: number;
  /** All objects of the part, and whether each one was visible. */
  seen: Object3D[];
  shown: boolean[];
  pooled: Member[];
  lights: Object3D[];
  levels: LOD[];
  /** Objects in the part that move nevertheless. */
  movers: Object3D[];
  left: Object3D[];
  done: Object3D[];
  covered: Object3D[];
};

export type SceneReaderOptions = {
  /**
   * Returns the mesh's record if a pool draws the mesh in this frame. Within a static part, the pool then draws it in
   * all frames in which the part is visible.
   */
  takeMesh(mesh: Mesh, part?: StillPart): Member | undefined;
  /** Returns true if a pool draws these lamps in this frame. */
  takeLights(lamps: Object3D): boolean;
  /** Number of meshes that have had to wait for a pool in this frame. */
  waiting(): number;
};

/**
 * Separates what pools draw in a scene from what three.js must draw. Static parts are read once. Later frames only
 * check whether the same objects are visible.
 */
export function createSceneReader({ takeMesh, takeLights, waiting }: SceneReaderOptions) {
  const readings = new WeakMap<Object3D, Reading>();
  /** The static part that is being read. */
  let reading: Reading | undefined;
  let frame = 0;
  /** At most one unchanged part is read again in each frame. */
  let mayRead = false;
  let readAllIn = 0;
  let eye: Camera;

  // Rewritten in every frame
  const left = createList();
  /** Objects that pools draw. Needed if three.js turns out to draw one of their parents. */
  const done = createList();
  const covered = createList();

  function visit(object: Object3D): void {
    const changes = reading ? undefined : partChangeCount(object);
    if (changes === undefined) sort(object);
    else visitStill(object, changes);
  }

  const moverCount = () => (reading ? reading.movers.length : 0);

  function sort(object: Object3D): void {
    // checked first, because most objects are groups, and testing for missing properties is slow
    const { type } = object;
    const leftBefore = left.count;
    const doneBefore = done.count;
    const moversBefore = moverCount();
    let isLeft = type === 'Group' && object.renderOrder !== 0; // its renderOrder applies to everything below it
    if (!isLeft) {
      if (type === 'LOD' && (object as LOD).autoUpdate) {
        (object as LOD).update(eye);
        reading?.levels.push(object as LOD);
      }
      for (const child of object.children) {
        reading?.seen.push(child);
        reading?.shown.push(child.visible);
        if (!child.visible) continue;
        if (reading && isMovingPart(child)) reading.movers.push(child);
        else visit(child);
      }
      if (type !== 'Group' && isDrawn(object) && object.layers.test(eye.layers))
        isLeft = left.count > leftBefore || moverCount() > moversBefore || !isPooled(object);
    }
    if (isLeft) {
      left.count = leftBefore; // three.js draws them as descendants of this object
      left.add(object);
      for (let at = doneBefore; at < done.count; at++) covered.add(done.items[at]);
      done.count = doneBefore;
      if (reading) reading.movers.length = moversBefore;
    } else if (left.count === leftBefore && moverCount() === moversBefore) {
      done.count = doneBefore;
      done.add(object);
    }
  }

  function isPooled(object: Object3D): boolean {
    if ((object as Mesh).isMesh) {
      const member = takeMesh(object as Mesh, reading);
      if (member) reading?.pooled.push(member);
      return member !== undefined;
    }
    const isTaken = 'isPoints' in object && takeLights(object);
    if (isTaken) reading?.lights.push(object);
    return isTaken;
  }

  function visitStill(object: Object3D, changes: number): void {
    let known = readings.get(object);
    if (!known) {
      known = createReading();
      readings.set(object, known);
    }
    const isOld = mayRead && frame - known.readIn >= FRAMES.part;
    if (isOld) mayRead = false;
    const isOutdated = isOld || known.isWaiting || known.changes !== changes || known.readIn < readAllIn;
    if (isOutdated || !repeat(known)) read(object, known, changes);
    for (const mover of known.movers) visit(mover);
  }

  function read(object: Object3D, into: Reading, changes: number): void {
    const { seen, shown, pooled, lights, levels, movers } = into;
    for (const member of pooled) if (member.part === into) member.part = undefined;
    for (const list of [seen, shown, pooled, lights, levels, movers]) list.length = 0;
    const waitingBefore = waiting();
    const [leftBefore, doneBefore, coveredBefore] = [left.count, done.count, covered.count];
    reading = into;
    try {
      sort(object);
    } finally {
      reading = undefined;
    }
    left.copy(leftBefore, into.left);
    done.copy(doneBefore, into.done);
    covered.copy(coveredBefore, into.covered);
    into.isWaiting = waiting() > waitingBefore;
    into.changes = changes;
    into.readIn = into.shownIn = frame;
  }

  /** Uses the results of the last read again. Returns false if the part has changed and must be read. */
  function repeat(known: Reading): boolean {
    const { seen, shown, pooled } = known;
    for (const level of known.levels) level.update(eye);
    for (let at = 0; at < seen.length; at++) if (seen[at].visible !== shown[at]) return false;
    for (let at = frame % FRAMES.mesh; at < pooled.length; at += FRAMES.mesh)
      if (takeMesh(pooled[at].mesh, known) !== pooled[at]) return false;
    known.shownIn = frame;
    for (const lamps of known.lights) takeLights(lamps);
    for (const object of known.left) left.add(object);
    for (const object of known.done) done.add(object);
    for (const object of known.covered) covered.add(object);
    return true;
  }

  return {
    /** Objects that three.js must draw, with everything below them. */
    left,
    /** Objects below those that pools draw. They must be hidden while three.js renders. */
    covered,
    begin(camera: Camera, next: number): void {
      eye = camera;
      frame = next;
      mayRead = true;
      left.count = covered.count = 0;
    },
    /**
     * Makes the next frame read all parts again, because meshes that were drawn individually may now fit into a pool.
     */
    readAllNext(): void {
      readAllIn = frame + 1;
    },
    read(object: Object3D): void {
      done.count = 0;
      visit(object);
    },
  };
}

const isDrawn = (object: Object3D): boolean =>
  'isMesh' in object || 'isPoints' in object || 'isLine' in object || 'isSprite' in object || 'isLight' in object;

const createReading = (): Reading => ({
  shownIn: 0,
  readIn: 0,
  changes: -1,
  isWaiting: false,
  seen: [],
  shown: [],
  pooled: [],
  lights: [],
  levels: [],
  movers: [],
  left: [],
  done: [],
  covered: [],
});

/** A list that is reused in every frame. Only its first `count` items are valid. */
function createList() {
  const list = {
    items: [] as Object3D[],
    count: 0,
    add(object: Object3D): void {
      list.items[list.count++] = object;
    },
    copy(from: number, into: Object3D[]): void {
      into.length = 0;
      for (let at = from; at < list.count; at++) into.push(list.items[at]);
    },
  };
  return list;
}
