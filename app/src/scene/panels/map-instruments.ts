import { MathUtils } from 'three';
import { setTopView } from '../camera/motion';
import type { SceneContext } from '../start/scene-context';

const PREFERRED_BAR_PX = 70; // preferred length of the scale bar
const ROUND_NUMBERS = [1, 2, 5, 10];
/**
 * The view counts as a top view if it is at most 2 degrees off the vertical. The camera's height above its target is
 * then at least this share of the distance between them.
 */
const MIN_HEIGHT_FROM_ABOVE = Math.cos(MathUtils.degToRad(2));

/** Returns the round number of metres that is closest to `wantedM`. */
export function scaleBarLength(wantedM: number): number {
  const powerOfTen = 10 ** Math.floor(Math.log10(wantedM));
  let closestLength = powerOfTen;
  for (const roundNumber of ROUND_NUMBERS) {
    const length = roundNumber * powerOfTen;
    if (Math.abs(length - wantedM) <= Math.abs(closestLength - wantedM)) closestLength = length;
  }
  return closestLength;
}

/**
 * Returns a function that updates the compass, the scale bar and the top-view button. It takes the camera's distance
 * from the point that it orbits.
 */
export function createMapInstruments({
  data,
  camera,
  controls,
  viewport,
  session,
  intro,
  overview,
}: SceneContext): (distanceM: number) => void {
  const needle = document.querySelector<SVGElement>('#compass svg');
  const scaleText = document.getElementById('scale-label');
  const bar = document.querySelector<HTMLElement>('.scale i');
  let lastCompassDeg = Number.NaN;
  let lastLength = 0;
  let lastWidth = Number.NaN;

  /**
   * Detects when the user tilts the camera into the top view or out of it. Does nothing during an automatic
   * movement, because `topView` then already has the value for the end of the movement.
   */
  function detectTopView(distanceM: number): void {
    const movesAutomatically = session.cameraTween || intro.active || overview.transitioning;
    if (movesAutomatically) return;
    const isFromAbove = camera.position.y - controls.target.y > distanceM * MIN_HEIGHT_FROM_ABOVE;
    if (isFromAbove !== session.topView) setTopView(session, isFromAbove);
  }

  return (distanceM) => {
    detectTopView(distanceM);
    const compassDeg = 90 - data.meta.bearing + MathUtils.radToDeg(controls.getAzimuthalAngle());
    if (needle && compassDeg !== lastCompassDeg) needle.style.transform = `rotate(${compassDeg}deg)`;
    lastCompassDeg = compassDeg;

    const metresPerPixel = (2 * distanceM * Math.tan(MathUtils.degToRad(camera.fov) / 2)) / viewport.height;
    if (!(metresPerPixel > 0)) return;
    const length = scaleBarLength(PREFERRED_BAR_PX * metresPerPixel);
    const width = length / metresPerPixel;
    if (scaleText && length !== lastLength) {
      scaleText.textContent = length >= 1000 ? `${length / 1000} km` : `${length} m`;
    }
    if (bar && width !== lastWidth) bar.style.width = `${width}px`;
    lastLength = length;
    lastWidth = width;
  };
}
