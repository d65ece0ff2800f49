import type { StageView } from './page';

type Point = StageView['position'];

/**
 * Returns the views that the settings choose: `--set at=x,y,z,targetX,targetY,targetZ` places the camera, and
 * `--set view=NAME,NAME` picks some of `views`, or `all`. By default the stage shows `defaultNames`.
 */
export function chooseViews(
  query: URLSearchParams,
  views: Readonly<Record<string, Omit<StageView, 'name'>>>,
  defaultNames: readonly string[] = Object.keys(views),
): StageView[] {
  const camera = query.get('at')?.split(',').map(Number);
  if (camera) return [{ name: 'own', position: camera.slice(0, 3) as Point, target: camera.slice(3) as Point }];
  const requested = query.get('view');
  const names = requested === 'all' ? Object.keys(views) : (requested?.split(',') ?? defaultNames);
  return names.map((name) => ({ name, ...views[name] }));
}
