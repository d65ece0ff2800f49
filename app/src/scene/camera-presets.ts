// Not built yet: views that the user saves. The panel stays empty.

import type { CameraView } from './camera-motion';
import type { AirportCode } from './capabilities';

export function bindCameraPresets(_options: {
  airport: AirportCode;
  read(): Pick<CameraView, 'position' | 'target' | 'fov'>;
  apply(view: CameraView): void;
  toast(text: string): void;
  onOpen(): void;
}): void {}
