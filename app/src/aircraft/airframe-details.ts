// Not built yet: models have no fairings, struts, sponsons, tanks or seam rings.
import type { AirframeBuild } from './airframe-build';

export function addWingBodyFairing(_build: AirframeBuild): void {}

export function addWingStruts(_build: AirframeBuild): void {}

/** The seam ring of the oversize freighters, the ATR 72's sponsons, the C-130's tanks and gear pods. */
export function addBodyDetails(_build: AirframeBuild): void {}
