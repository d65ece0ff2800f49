// Not built yet: ties a running guidance to the trips and their notifications. It adds nothing to the page.

export const createGuidanceBridge = (): { dispose(): void } => ({ dispose() {} });
