import { watchWhetherPageIsCovered } from '../runtime/native/launch';
import { registerPlugin } from '../runtime/native/native-bridge';
import { reloadWhenRestored, rememberReturnFromHistory } from '../runtime/page/navigation-memory';
import { patchDialogFocus, removeFocusAfterTouch } from '../runtime/page/page-utilities';
import { bindPageZoom } from '../runtime/page/page-zoom';
import { detectPlaceSearchSupport } from './shell/place-search';
import { startHome } from './start-home';

registerPlugin('AppHaptics');
void detectPlaceSearchSupport();
registerPlugin('AppHeading');
registerPlugin('NativeTransportMap');

reloadWhenRestored({
  reload() {
    rememberReturnFromHistory(() => window.sessionStorage);
    location.reload();
  },
});
patchDialogFocus();
removeFocusAfterTouch();
bindPageZoom();
watchWhetherPageIsCovered();

// If a step fails, the page remains as it was at that moment.
startHome().catch((cause) => console.error('The home page could not be started', cause));
