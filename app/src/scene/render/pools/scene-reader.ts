import type { Camera, LOD, Mesh, Object3D } from 'three';
import { isMovingPart, partChangeCount } from '../../contracts/frozen-matrices';
import type { Member } from './members';
import type { StillPart } from './pool';

/** Of what stands still, each mesh is looked at again after so many frames, and each whole part after so many. */
const FRAMES = { mesh: 16, part: 120 };

/** A part of the scene that stands still, as it was last read. */
type Reading = StillPart & {
  readIn: number;
  changes: number;
  /** All that was looked at, and whether it showed. */
  seen: Object3D[];
  shown: boolean[];
  pooled: Member[];
  lights: Object3D[];
  levels: LOD[];
  /** The few in it that move all the same. */
  movers: Object3D[];
  left: Object3D[];
  done: Object3D[];
  covered: Object3D[];
};

export type SceneReaderOptions = {
  /** The mesh's record when a pool draws it in this frame, and as long as the still part shows in which it stands. */
  takeMesh(mesh: Mesh, part?: StillPart): Member | undefined;
  /** True when a pool draws these lamps in this frame. */
  takeLights(lamps: Object3D): boolean;
  /** So many meshes have had to wait in this frame. */
  waiting(): number;
};

/**
 * Sorts what a scene shows into what pools draw and what is left to the renderer. What stands still is read as a whole:
 * later frames only compare whether each of its objects shows.
 */
export function createSceneReader({ takeMesh, takeLights, waiting }: SceneReaderOptions) {
  const readings = new WeakMap<Object3D, Reading>();
  /** The one that is being written. */
  let reading: Reading | undefined;
  let frame = 0;
  /** One part that has not changed is read again in a frame. */
  let mayRead = false;
  let readAllIn = 0;
  let eye: Camera;

  // Written over in every frame
  const left = createList();
  /** What pools draw, in case something that holds it is left to the renderer. */
  const done = createList();
  const covered = createList();

  function visit(object: Object3D): void {
    const changes = reading ? undefined : partChangeCount(object);
    if (changes === undefined) sort(object);
    else visitStill(object, changes);
  }

  const moverCount = () => (reading ? reading.movers.length : 0);

  function sort(object: Object3D): void {
    const { type } = object; // asked first: most objects are groups, and a property that one lacks takes long to miss
    const leftBefore = left.count;
    const doneBefore = done.count;
    const moversBefore = moverCount();
    let isLeft = type === 'Group' && object.renderOrder !== 0; // it orders all that it holds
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
      left.count = leftBefore; // the renderer finds them below this one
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

  /** False when the part has changed and must be read. */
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
    /** What is left to the renderer, which finds the rest at or below these. */
    left,
    /** What pools draw although the renderer comes by. */
    covered,
    begin(camera: Camera, next: number): void {
      eye = camera;
      frame = next;
      mayRead = true;
      left.count = covered.count = 0;
    },
    /** The next frame looks at everything: what was left to the renderer may be pooled now. */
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

/** A list that is written over in every frame; `count` of its items count. */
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
