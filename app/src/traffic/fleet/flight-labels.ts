import { type Camera, type Object3D, Vector3 } from 'three';
import { viewportSize } from '../../runtime/page/viewport-size';
import './flight-labels.css';

const LIFT_M = 26;

type Labelled = { object: Object3D; label: HTMLElement };

/** What was last written to a label. */
type LabelState = { shown: boolean; x: number; y: number; opacity: number };

export type FlightLabels = ReturnType<typeof createFlightLabels>;

/** Creates functions that keep labels above their aircraft. They run in every frame, so they only write changes. */
export function createFlightLabels({
  camera,
  group,
  liftM = LIFT_M,
  viewport = () => viewportSize,
}: {
  camera: Camera;
  group: Object3D;
  liftM?: number;
  viewport?(): { width: number; height: number };
}) {
  const anchor = new Vector3();
  const labelStates = new WeakMap<HTMLElement, LabelState>();

  function stateOf(label: HTMLElement): LabelState {
    let last = labelStates.get(label);
    if (!last) {
      last = { shown: false, x: Number.NaN, y: Number.NaN, opacity: 1 };
      labelStates.set(label, last);
    }
    return last;
  }

  function hide(label: HTMLElement): void {
    const last = stateOf(label);
    if (!last.shown) return;
    last.shown = false;
    label.style.display = 'none';
  }

  function placeOver(label: HTMLElement, position: Vector3): void {
    anchor.copy(position);
    anchor.y += liftM;
    anchor.project(camera);
    const { width, height } = viewport();
    // rounded to half pixels, so that fewer frames change the label; the motion still looks smooth
    const x = Math.round((anchor.x * 0.5 + 0.5) * width * 2) / 2;
    const y = Math.round((-anchor.y * 0.5 + 0.5) * height * 2) / 2;
    const isInView = Math.abs(anchor.z) < 1 && x > 0 && x < width && y > 0 && y < height;
    if (!isInView) {
      hide(label);
      return;
    }
    const last = stateOf(label);
    if (!last.shown) {
      last.shown = true;
      label.style.display = 'flex';
    }
    if (x === last.x && y === last.y) return;
    last.x = x;
    last.y = y;
    label.style.transform = `translate(${x}px, ${y}px)`; // a transform does not force the browser to lay out the page
  }

  return {
    hide,
    placeOver,
    fade(label: HTMLElement, opacity: number): void {
      const last = stateOf(label);
      const rounded = Math.round(opacity * 50) / 50;
      if (rounded === last.opacity) return;
      last.opacity = rounded;
      label.style.opacity = String(rounded);
    },
    update(flights: Iterable<Labelled>, show: boolean): void {
      for (const aircraft of flights) {
        if (show && aircraft.object.visible && group.visible) placeOver(aircraft.label, aircraft.object.position);
        else hide(aircraft.label);
      }
    },
  };
}
