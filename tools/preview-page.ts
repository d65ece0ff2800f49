import type { SceneCapabilities } from '../app/src/core/capabilities';

/** The record of a preview page: it has no ground model, and shows the model's own movements instead. */
export const asPreview = <Record extends Pick<SceneCapabilities, 'preview' | 'ready'>>(shipped: Record): Record => ({
  ...shipped,
  preview: true,
  ready: shipped.ready.filter((tag) => tag !== 'ground'),
});
