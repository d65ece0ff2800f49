import type { RoutePreviewResponse } from '../../../app/src/journeys/routes/road-responses';
import type {
  DocumentStamp,
  NativeTransportPage,
  TransportMapPosition,
} from '../../../app/src/transport/native/records';
import { createPluginEvents, type NativePlugin } from '../plugin';
import { createTransportScreen, type ScreenAction, type TravellerPosition } from './screen';

type TransportMapOptions = { page: Window; fetcher: typeof fetch; isAndroid: boolean };

const UNKNOWN_POSITION: TravellerPosition = { position: null, heading: null, status: '' };

/**
 * Draws the transport page natively, as the Android app does. On other platforms, the web page draws its own content.
 */
export function createNativeTransportMap({ page, fetcher, isAndroid }: TransportMapOptions): NativePlugin {
  const events = createPluginEvents();
  let traveller = UNKNOWN_POSITION;
  /** The content of the native screen: what the web page has sent last. Undefined while the screen is closed. */
  let shownPage: NativeTransportPage | undefined;
  let screen: ReturnType<typeof createTransportScreen> | undefined;
  let latestMessageId: DocumentStamp | undefined;

  const emit = (action: ScreenAction) => events.emit('transportAction', { ...action, session: shownPage?.session });

  function draw(): void {
    if (!shownPage) return;
    screen ??= createTransportScreen({
      document: page.document,
      report: emit,
      onMeasureWalk: () => void measureWalk(),
    });
    screen.show(shownPage, traveller);
  }

  function updateTraveller(change: Partial<TravellerPosition>): void {
    traveller = { ...traveller, ...change };
    draw();
  }

  /**
   * Requests the walk along the streets from the traveller's position to the target, and reports it to the web page.
   */
  async function measureWalk(): Promise<void> {
    const target = shownPage?.map.target;
    if (!target) return; // the screen offers this only with a target
    const response = await fetcher('/api/transit/route-preview', {
      method: 'POST',
      headers: { 'Content-Type': 'application/json' },
      body: JSON.stringify({ mode: 'walking', origin: traveller.position, destination: target }),
    }).catch(() => undefined);
    if (!response?.ok) {
      updateTraveller({ status: '找不到步行路線' });
      return;
    }
    const { distance_m: distance, duration_seconds: duration }: RoutePreviewResponse = await response.json();
    emit({ kind: 'route-summary', summary: { mode: 'walking', distance, duration, target, computedAt: Date.now() } });
  }

  /**
   * Returns false for a message that arrives after a newer one of the same web page. Otherwise remembers the message as
   * the latest.
   */
  function acceptUnlessOutdated({ document: webPageId, sequence }: DocumentStamp): boolean {
    const isFromSamePage = latestMessageId?.document === webPageId;
    if (isFromSamePage && sequence <= latestMessageId!.sequence) return false;
    latestMessageId = { document: webPageId, sequence };
    return true;
  }

  return {
    name: 'NativeTransportMap',
    events,
    methods: {
      renderTransportPage(options) {
        const newPage = options as NativeTransportPage;
        if (isAndroid && acceptUnlessOutdated(newPage)) {
          shownPage = newPage;
          draw();
        }
        return { presented: shownPage !== undefined };
      },
      closeTransportPage(options) {
        if (!acceptUnlessOutdated(options as DocumentStamp)) return;
        shownPage = undefined;
        traveller = UNKNOWN_POSITION;
        screen?.hide();
      },
      positionTransportMap(options) {
        const { status, clear, position } = options as TransportMapPosition;
        const newPosition = position ?? traveller.position;
        updateTraveller({ status, position: clear ? null : newPosition });
      },
      headingTransportMap({ heading }) {
        updateTraveller({ heading: typeof heading === 'number' ? heading : null });
      },
    },
  };
}
