import type { SceneBeforeMotion } from '../start/scene-context';

/**
 * Returns `updateFollowStatus`: the bar that names what the camera follows, and the follow buttons of all layers.
 * It runs every frame and writes to the page only what has changed.
 */
export function createFollowStatus(context: SceneBeforeMotion): () => void {
  const { follow, layers } = context;
  const bar = document.getElementById('follow-status');
  const line = document.getElementById('follow-target');
  const stop = document.getElementById('stop-follow');
  let shownText: string | undefined;

  function write(attribute: string, value = ''): void {
    if (bar && bar.getAttribute(attribute) !== value) bar.setAttribute(attribute, value);
  }

  function show(text: string): void {
    if (!line || text === shownText) return;
    shownText = text;
    line.textContent = text;
  }

  return function updateFollowStatus() {
    const { target } = follow;
    const overview = layers.flightCarousel?.overviewTarget ?? null;
    const shown = target ?? overview;
    const presentation = shown && layers.traffic?.presentationForTarget(shown);
    write('data-follow-active', String(shown !== null));
    write('data-follow-kind', shown?.kind);
    write('data-follow-id', shown?.id);
    write('data-presentation-kind', presentation?.kind);
    write('data-presentation-phase', presentation?.phase);

    if (bar && bar.hidden !== !shown) bar.hidden = !shown;
    if (stop && stop.hidden !== !shown) stop.hidden = !shown;
    if (!target) {
      if (overview) show(`輪播中 · ${overview.label}`);
      return;
    }
    const mode = layers.flightCarousel?.owns(target) ? '輪播中' : '跟隨中';
    const name = `${mode} · ${target.followName()}`;
    show(target.position() ? name : `${name} · 暫無畫面位置`);
  };
}
