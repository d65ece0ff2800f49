import type { Object3D } from 'three';
import type { Footprint } from '../../../aircraft/placement/footprints';
import { setText } from '../../../runtime/page/page-utilities';
import type { SceneEntity } from '../../../scene/contracts/entity';
import { createKaohsiungGroundWorkflow, type KaohsiungGroundWorkflow, TURNAROUND_DEMO } from '../cycle/ground-workflow';
import { flightCardWithFollowButton, turnaroundCard } from './context-cards';
import type { ApronScene } from './context-options';
import type { SimulationPanel } from './context-section';

export const TURNAROUND_NAME = 'A320 · 地面作業模擬';
const CAMERA_DISTANCE_M = 180;

/** Whether the turnaround's aircraft is shown. It is hidden between turnarounds, and while its place is taken. */
export const isTurnaroundVisible = ({ root, object }: KaohsiungGroundWorkflow): boolean =>
  root.visible && object.visible;

/**
 * Adds the demonstration of a turnaround, which runs in a loop, and connects its controls. In the result, `demo` is
 * null if the data is missing.
 */
export function addTurnaroundDemo(
  scene: ApronScene,
  root: Object3D,
  panel: SimulationPanel,
  getFootprintsOfOtherAircraft: () => readonly Footprint[],
) {
  const { controls, checkbox: demoCheckbox, speedSelect, showButton, status } = panel.turnaround;
  const selectAircraft = () => scene.selectEntity('context-aircraft', TURNAROUND_DEMO);
  const showStatus = (text: string) => setText(status, text);
  const demo = createKaohsiungGroundWorkflow({
    data: scene.data,
    layout: scene.layout,
    approaches: scene.approaches,
    departures: scene.departures,
    cycle: scene.groundCycle,
    group: root,
    getOccupied: getFootprintsOfOtherAircraft,
    onSelect: selectAircraft,
    onPhase: showStatus,
    isNight: scene.isNight,
    isLightingEnabled: scene.isLightingEnabled,
    clock: scene.clock,
  });
  let isSimulationOn = true;

  function applyDemoSettings(): void {
    const isEnabled = isSimulationOn && demoCheckbox.checked;
    showButton.disabled = !demoCheckbox.checked;
    demo?.setEnabled(isEnabled);
    if (!isEnabled) showStatus('地面作業模擬已關閉');
  }

  controls.hidden = !demo;
  demoCheckbox.addEventListener('change', applyDemoSettings);
  speedSelect.addEventListener('change', () => demo?.setSpeed(speedSelect.value));
  showButton.addEventListener('click', selectAircraft);

  return {
    demo,
    /** Returns the turnaround's aircraft as an object that the user can select. Undefined while it is hidden. */
    find(): SceneEntity | undefined {
      if (!demo || !isTurnaroundVisible(demo)) return undefined;
      const { object } = demo;
      return {
        kind: 'context-aircraft',
        id: TURNAROUND_DEMO,
        viewDistanceM: CAMERA_DISTANCE_M,
        followName: () => TURNAROUND_NAME,
        position: () => (isTurnaroundVisible(demo) && scene.group.visible ? object.position : null),
        isGone: () => !demo.enabled,
        aircraft: () => object,
        card: () => (demo.enabled ? flightCardWithFollowButton(turnaroundCard(demo)) : null),
      };
    },
    /** Call when the user switches all simulated aircraft on or off. The turnaround is then switched, too. */
    setSimulationOn(on: boolean): void {
      isSimulationOn = on;
      applyDemoSettings();
    },
  };
}
