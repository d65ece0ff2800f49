import type { FollowedScene } from '../start/scene-context';

/**
 * Returns a function that updates the bar with the name of what the camera follows, and the bar's attributes. It runs
 * in every frame, so it changes the page only where something differs.
 */
export function createFollowStatus(context: FollowedScene): () => void {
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
