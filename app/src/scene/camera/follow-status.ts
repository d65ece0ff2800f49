/*
 * Keeps a status bar in step with what the camera follows, or else with what the flight carousel
 * shows in its overview. The elements are looked up once, and the returned function then reads the
 * followed entity, the carousel and the traffic layer anew at each call.
 */
import type { SceneBeforeMotion } from '../start/scene-context';

/**
 * Returns a function that updates the bar with the name of what the camera follows, and the bar's attributes. It runs
 * in every frame, so it changes the page only where something differs.
 */
export function createFollowStatus(context: SceneBeforeMotion): () => void {
  const { follow, layers } = context;
  const bar = document.getElementById('follow-status');
  const nameLine = document.getElementById('follow-target');
  const stopButton = document.getElementById('stop-follow');
  // Last text written. It starts undefined, so the first text is written whatever the page holds.
  let shownText: string | undefined;

  function setBarAttribute(attribute: string, value = ''): void {
    if (bar && bar.getAttribute(attribute) !== value) bar.setAttribute(attribute, value);
  }

  function showText(text: string): void {
    if (!nameLine || text === shownText) return;
    shownText = text;
    nameLine.textContent = text;
  }

  return function updateFollowStatus() {
    const { target } = follow;
    const overview = layers.flightCarousel?.overviewTarget ?? null;
    const shownTarget = target ?? overview;
    const presentation = shownTarget && layers.traffic?.presentationForTarget(shownTarget);
    setBarAttribute('data-follow-active', String(shownTarget !== null));
    // Without a target the value is undefined, so the parameter's default empties the attribute
    // and no old kind or id stays behind.
    setBarAttribute('data-follow-kind', shownTarget?.kind);
    setBarAttribute('data-follow-id', shownTarget?.id);
    setBarAttribute('data-presentation-kind', presentation?.kind);
    setBarAttribute('data-presentation-phase', presentation?.phase);

    if (bar && bar.hidden !== !shownTarget) bar.hidden = !shownTarget;
    if (stopButton && stopButton.hidden !== !shownTarget) stopButton.hidden = !shownTarget;
    // A followed entity takes precedence over the overview. With neither, the old text stays in
    // the hidden bar.
    if (!target) {
      if (overview) showText(`輪播中 · ${overview.label}`);
      return;
    }
    const mode = layers.flightCarousel?.owns(target) ? '輪播中' : '跟隨中';
    const name = `${mode} · ${target.followName()}`;
    showText(target.position() ? name : `${name} · 暫無畫面位置`);
  };
}
