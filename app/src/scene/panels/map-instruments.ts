import { MathUtils } from 'three';
import type { SceneContext } from '../start/scene-context';

const BAR_PX = 70; // about as long as it shall be
const STEPS = [1, 2, 5, 10];

/** The round number of metres for a scale bar that is to stand for about so many. */
export function scaleBarLength(wantedM: number): number {
  const power = 10 ** Math.floor(Math.log10(wantedM));
  let best = power;
  for (const step of STEPS) {
    const length = step * power;
    if (Math.abs(length - wantedM) <= Math.abs(best - wantedM)) best = length;
  }
  return best;
}

/** Turns the compass and sizes the scale bar for the view at that distance from its target. */
export function createMapInstruments({
  data,
  camera,
  controls,
  viewport,
}: Pick<SceneContext, 'data' | 'camera' | 'controls' | 'viewport'>): (distanceM: number) => void {
  const needle = document.querySelector<SVGElement>('#compass svg');
  const scaleText = document.getElementById('scale-label');
  const bar = document.querySelector<HTMLElement>('.scale i');
  let lastTurn = Number.NaN;
  let lastLength = 0;
  let lastWidth = Number.NaN;

  return (distanceM) => {
    const turn = 90 - data.meta.bearing + MathUtils.radToDeg(controls.getAzimuthalAngle());
    if (needle && turn !== lastTurn) needle.style.transform = `rotate(${(lastTurn = turn)}deg)`;

    const metresPerPixel = (2 * distanceM * Math.tan(MathUtils.degToRad(camera.fov) / 2)) / viewport.height;
    if (!(metresPerPixel > 0)) return;
    const length = scaleBarLength(BAR_PX * metresPerPixel);
    const width = length / metresPerPixel;
    if (scaleText && length !== lastLength) {
      scaleText.textContent = length >= 1000 ? `${length / 1000} km` : `${length} m`;
    }
    if (bar && width !== lastWidth) bar.style.width = `${width}px`;
    lastLength = length;
    lastWidth = width;
  };
}
